#include "zelk/op_api_v2.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <unordered_map>
#include <utility>

#include "framework/registration.h"
#include "zelk/op_api.h"

using namespace brivon::zelk::ops;

namespace brivon::zelk::ops {

class ZelkContext {
 public:
  // Each operator leaves the table before it goes, since the host's deleter of its delegate may ask
  // about the others.
  ~ZelkContext() {
    while (!ops.empty()) ops.extract(ops.begin());
  }

  // Owns the option objects that the operators point to, so it outlives them.
  flatbuf::ZelkOpSerializer serializer;
  std::unordered_map<uint32_t, OperatorHandle> ops;
  TileJob_V2_0 tile_job;  // reused, since its lists cost more than reading a buffer
};

}  // namespace brivon::zelk::ops

namespace {

struct HostArgument {
  const char* name;
  const void* value;
};
#define ARGUMENT(pointer) \
  HostArgument { #pointer, pointer }

// Reports the first null argument.
bool AllGiven(const char* entry_point, std::initializer_list<HostArgument> arguments) {
  for (const HostArgument& argument : arguments) {
    if (argument.value != nullptr) continue;
    ZELK_LOG(ERROR) << entry_point << " fail. " << argument.name << " is nullptr.";
    return false;
  }
  return true;
}

// The operator of a call that has its context and all other arguments; null after a report
// otherwise.
ZelkOpBase* FindOperator(const char* entry_point, ZelkContext* zelkContextPtr, uint32_t op_id,
                         std::initializer_list<HostArgument> others = {}) {
  if (!AllGiven(entry_point, {ARGUMENT(zelkContextPtr)}) || !AllGiven(entry_point, others)) {
    return nullptr;
  }
  const auto found = zelkContextPtr->ops.find(op_id);
  if (found != zelkContextPtr->ops.end()) return found->second.get();
  ZELK_LOG(ERROR) << entry_point << " fail. The context has no op " << op_id << ".";
  return nullptr;
}

// What `call` answers to the job of a buffer. The context's job is away meanwhile: a host may call
// back into the library while the operator maps its memory.
template <class Call>
auto WithTileJob(ZelkContext& context, unsigned char* buffer, Call call) {
  TileJob_V2_0 job = std::move(context.tile_job);
  context.serializer.DeserializeTileJob(buffer, job);
  const auto answer = call(job);
  context.tile_job = std::move(job);
  return answer;
}

// The answer of the registration that serves the description.
template <class Check>
bool AskRegistration(unsigned char* description, Check check) {
  flatbuf::ZelkOpSerializer serializer;
  const ZelkOpInfo_V2_0 info = serializer.DeserializeZelkOpInfo(description);
  const OpContent* entry = RegisterationTable::Find(info.opcode, info.custom_opname);
  const bool answer = entry != nullptr && check(*entry, info);
  info.Clear();
  return answer;
}

void CopyReason(const std::string& reason, char* text, uint32_t size) {
  if (size == 0) return;
  const size_t length = std::min<size_t>(reason.size(), size - 1);
  std::memcpy(text, reason.data(), length);
  text[length] = '\0';
}

}  // namespace

const char* version_string = "VERSION_YYWWDDVV";

void OpApiV2_getVersion(uint32_t* version) {
  if (AllGiven(__func__, {ARGUMENT(version)})) *version = 251205;
}

bool OpApiV2_isSupportedOpFn(unsigned char* bufZelkOpInfo, char* errMsg, uint32_t errMsgLen) {
  if (!AllGiven(__func__, {ARGUMENT(bufZelkOpInfo), ARGUMENT(errMsg)})) return false;
  std::string reason;
  return AskRegistration(bufZelkOpInfo, [&](const OpContent& entry, const ZelkOpInfo_V2_0& info) {
    const bool supported = entry.is_supported(info, reason);
    CopyReason(reason, errMsg, errMsgLen);
    return supported;
  });
}

bool OpApiV2_isActivationSupportedFn(unsigned char* bufZelkOpInfo, uint32_t activation) {
  if (!AllGiven(__func__, {ARGUMENT(bufZelkOpInfo)})) return false;
  return AskRegistration(bufZelkOpInfo, [&](const OpContent& entry, const ZelkOpInfo_V2_0&) {
    return entry.is_activation_supported(static_cast<ActivationFunctionType>(activation));
  });
}

bool OpApiV2_isDynamicShapeSupportedFn(unsigned char* bufZelkOpInfo) {
  if (!AllGiven(__func__, {ARGUMENT(bufZelkOpInfo)})) return false;
  return AskRegistration(bufZelkOpInfo, [](const OpContent& entry, const ZelkOpInfo_V2_0& info) {
    return entry.is_dynamic_shape_supported(info);
  });
}

bool OpApiV2_isHighAddrSupportedFn(unsigned char* bufZelkOpInfo) {
  if (!AllGiven(__func__, {ARGUMENT(bufZelkOpInfo)})) return false;
  return AskRegistration(bufZelkOpInfo, [](const OpContent& entry, const ZelkOpInfo_V2_0& info) {
    return entry.is_high_addr_supported(info);
  });
}

bool OpApiV2_createOpSerializer(flatbuf::ZelkOpSerializer** opSerializerHdl) {
  if (!AllGiven(__func__, {ARGUMENT(opSerializerHdl)})) return false;
  *opSerializerHdl = new flatbuf::ZelkOpSerializer;
  return true;
}

bool OpApiV2_destroyOpSerializer(flatbuf::ZelkOpSerializer* opSerializerHdl) {
  if (!AllGiven(__func__, {ARGUMENT(opSerializerHdl)})) return false;
  delete opSerializerHdl;
  return true;
}

bool OpApiV2_getZelkOpList(flatbuf::ZelkOpSerializer* opSerializerHdl, unsigned char** bufOpList) {
  if (!AllGiven(__func__, {ARGUMENT(opSerializerHdl), ARGUMENT(bufOpList)})) return false;
  std::vector<std::tuple<int, std::string, std::string>> list;
  GetZelkOpList(&list);
  *bufOpList = opSerializerHdl->SerializeOpList(std::move(list));
  return true;
}

bool OpApiV2_createZelkOp(uint32_t opcode, const char* name, unsigned char* bufZelkOpInfo,
                          MemDelegateHandle* delegate, ZelkContext** zelkContextHdl, uint32_t opId,
                          OperatorAllocator* allocator) {
  if (!AllGiven(__func__, {ARGUMENT(name), ARGUMENT(bufZelkOpInfo), ARGUMENT(zelkContextHdl),
                           ARGUMENT(allocator)})) {
    return false;
  }
  // The host has a new context at once: its allocator may create another operator there.
  const bool is_new = *zelkContextHdl == nullptr;
  if (is_new) *zelkContextHdl = new ZelkContext;
  ZelkContext& context = **zelkContextHdl;
  const ZelkOpInfo_V2_0 info = context.serializer.DeserializeZelkOpInfo(bufZelkOpInfo);

  const OpContent* entry = RegisterationTable::Find(static_cast<int32_t>(opcode), name);
  if (entry == nullptr) {
    info.Clear();  // no operator answers for the option vectors
    ZELK_LOG(ERROR) << __func__ << ": no operator serves opcode " << opcode << " " << name;
    return true;
  }
  MemDelegateHandle none(nullptr, nullptr);
  OperatorHandle op =
      entry->Create(info, std::move(delegate == nullptr ? none : *delegate), *allocator);
  if (op == nullptr) {
    info.Clear();
    if (is_new && context.ops.empty()) delete std::exchange(*zelkContextHdl, nullptr);
    return false;
  }
  if (!context.ops.try_emplace(opId, std::move(op)).second) {
    ZELK_LOG(ERROR) << __func__ << ": id " << opId << " is taken and keeps its operator";
  }
  return true;
}

bool OpApiV2_destroyContext(ZelkContext* zelkContextPtr) {
  if (!AllGiven(__func__, {ARGUMENT(zelkContextPtr)})) return false;
  delete zelkContextPtr;
  return true;
}

bool OpApiV2_initialize(ZelkContext* zelkContextPtr, uint32_t opId) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId);
  if (op == nullptr) return false;
  op->Initialize();
  return true;
}

bool OpApiV2_getFusionInfo(ZelkContext* zelkContextPtr, uint32_t opId,
                           unsigned char** bufFusionInfo) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId, {ARGUMENT(bufFusionInfo)});
  if (op == nullptr) return false;
  *bufFusionInfo = zelkContextPtr->serializer.SerializeFusionInfo(op->GetFusionInfo());
  return true;
}

bool OpApiV2_getTileInfo(ZelkContext* zelkContextPtr, uint32_t opId, unsigned char** bufTileInfo) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId, {ARGUMENT(bufTileInfo)});
  if (op == nullptr) return false;
  *bufTileInfo = zelkContextPtr->serializer.SerializeTileInfo(op->GetTileInfo());
  return true;
}

bool OpApiV2_getInputShapePreferPitch(ZelkContext* zelkContextPtr, uint32_t opId,
                                      unsigned char* bufShapes, unsigned char** bufPreferPitch) {
  ZelkOpBase* op =
      FindOperator(__func__, zelkContextPtr, opId, {ARGUMENT(bufShapes), ARGUMENT(bufPreferPitch)});
  if (op == nullptr) return false;
  flatbuf::ZelkOpSerializer& serializer = zelkContextPtr->serializer;
  *bufPreferPitch = serializer.SerializeShapes(
      op->GetInputShapePreferPitch(serializer.DeserializeShapes(bufShapes)));
  return true;
}

bool OpApiV2_getOutputShapeOffset(ZelkContext* zelkContextPtr, uint32_t opId,
                                  unsigned char* bufInputShapeOffset,
                                  unsigned char** bufOutputShapeOffset) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId,
                                {ARGUMENT(bufInputShapeOffset), ARGUMENT(bufOutputShapeOffset)});
  if (op == nullptr) return false;
  flatbuf::ZelkOpSerializer& serializer = zelkContextPtr->serializer;
  *bufOutputShapeOffset = serializer.SerializeShapeOffsets(
      op->GetOutputShapeOffset(serializer.DeserializeShapeOffsets(bufInputShapeOffset)));
  return true;
}

bool OpApiV2_getOutputShapePreferPitch(ZelkContext* zelkContextPtr, uint32_t opId,
                                       unsigned char* bufShapes, unsigned char** bufPreferPitchs) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId,
                                {ARGUMENT(bufShapes), ARGUMENT(bufPreferPitchs)});
  if (op == nullptr) return false;
  flatbuf::ZelkOpSerializer& serializer = zelkContextPtr->serializer;
  *bufPreferPitchs = serializer.SerializeShapes(
      op->GetOutputShapePreferPitch(serializer.DeserializeShapes(bufShapes)));
  return true;
}

bool OpApiV2_requestInternalMemory(ZelkContext* zelkContextPtr, uint32_t opId,
                                   unsigned char* bufInputShape) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId, {ARGUMENT(bufInputShape)});
  if (op == nullptr) return false;
  std::vector<Shape_V2_0> shapes = zelkContextPtr->serializer.DeserializeShapes(bufInputShape);
  return op->RequestInternalMemory(shapes);
}

bool OpApiV2_genKernels(ZelkContext* zelkContextPtr, uint32_t opId, unsigned char* bufOpenclInfo,
                        BatchEvents* waitEventsHdl, BatchEvents* eventsHdl,
                        unsigned char* bufTileJob) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId,
                                {ARGUMENT(bufOpenclInfo), ARGUMENT(waitEventsHdl),
                                 ARGUMENT(eventsHdl), ARGUMENT(bufTileJob)});
  if (op == nullptr) return false;
  OpenCLInfo_V2_0 clinfo;
  if (!zelkContextPtr->serializer.DeserializeOpenCLInfo(bufOpenclInfo, clinfo)) return false;
  return WithTileJob(*zelkContextPtr, bufTileJob, [&](const TileJob_V2_0& job) {
    return op->GenKernels(clinfo, waitEventsHdl, eventsHdl, job);
  });
}

bool OpApiV2_getZelkOpInfo(ZelkContext* zelkContextPtr, uint32_t opId,
                           unsigned char** bufZelkOpInfo) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId, {ARGUMENT(bufZelkOpInfo)});
  if (op == nullptr) return false;
  *bufZelkOpInfo = zelkContextPtr->serializer.SerializeZelkOpInfo(op->GetGivenOpInfo());
  return true;
}

bool OpApiV2_setTileInfo(ZelkContext* zelkContextPtr, uint32_t opId, unsigned char* bufTileInfo) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId, {ARGUMENT(bufTileInfo)});
  if (op == nullptr) return false;
  op->SetTileInfo(zelkContextPtr->serializer.DeserializeTileInfo(bufTileInfo));
  return true;
}

bool OpApiV2_getInputShapeOffset(ZelkContext* zelkContextPtr, uint32_t opId,
                                 unsigned char* bufOutputShapeOffset,
                                 unsigned char** bufInputShapeOffset) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId,
                                {ARGUMENT(bufOutputShapeOffset), ARGUMENT(bufInputShapeOffset)});
  if (op == nullptr) return false;
  flatbuf::ZelkOpSerializer& serializer = zelkContextPtr->serializer;
  *bufInputShapeOffset = serializer.SerializeShapeOffsets(
      op->GetInputShapeOffset(serializer.DeserializeShapeOffsets(bufOutputShapeOffset)));
  return true;
}

bool OpApiV2_getTiledLayerInfo(ZelkContext* zelkContextPtr, uint32_t opId,
                               unsigned char* bufTileShapeOffset, bool flag,
                               unsigned char** bufTiledLayerInfo) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId,
                                {ARGUMENT(bufTileShapeOffset), ARGUMENT(bufTiledLayerInfo)});
  if (op == nullptr) return false;
  flatbuf::ZelkOpSerializer& serializer = zelkContextPtr->serializer;
  *bufTiledLayerInfo = serializer.SerializeTiledLayerInfos(
      op->GetTiledLayerInfo(serializer.DeserializeShapeOffsets(bufTileShapeOffset), flag));
  return true;
}

bool OpApiV2_getComputeCycle(ZelkContext* zelkContextPtr, uint32_t opId, unsigned char* bufTileJob,
                             uint32_t* computeCycle) {
  ZelkOpBase* op =
      FindOperator(__func__, zelkContextPtr, opId, {ARGUMENT(bufTileJob), ARGUMENT(computeCycle)});
  if (op == nullptr) return false;
  *computeCycle = WithTileJob(*zelkContextPtr, bufTileJob,
                              [&](const TileJob_V2_0& job) { return op->GetComputeCycle(job); });
  return true;
}

bool OpApiV2_setLayerList(ZelkContext* zelkContextPtr, uint32_t opId,
                          std::vector<uint32_t>* hdlLayerList) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId, {ARGUMENT(hdlLayerList)});
  if (op == nullptr) return false;
  op->SetLayerList(*hdlLayerList);
  return true;
}

bool OpApiV2_getOpBaseVersion(ZelkContext* zelkContextPtr, uint32_t opId,
                              const char** opBaseVersion) {
  ZelkOpBase* op = FindOperator(__func__, zelkContextPtr, opId, {ARGUMENT(opBaseVersion)});
  if (op == nullptr) return false;
  *opBaseVersion = "ZelkOpBase_2_0";
  return true;
}
