// The second-version interface: a host drives operators with buffers. Each buffer is a finished
// FlatBuffers buffer that the library's serializer writes and reads too. ZelkSchema.fbs holds its
// root table:
//
//   bufZelkOpInfo                                      ZelkOpInfo
//   bufOpList                                          OpList
//   bufFusionInfo                                      FusionInfo
//   bufTileInfo                                        TileInfo
//   bufShapes, bufInputShape, bufPreferPitch(s)        Shapes
//   bufInputShapeOffset, bufOutputShapeOffset,
//   bufTileShapeOffset                                 ShapeOffsets
//   bufTiledLayerInfo                                  TiledLayerInfos
//   bufTileJob                                         TileJob
//   bufOpenclInfo                                      OpenCLInfo
//
// Every call answers false after one ERROR line when an argument other than the delegate is null,
// or the context doesn't hold the op id. Buffers are trusted, not verified: one that is damaged or
// of another kind ends in undefined behaviour. What op_api.h says about tiles, threads and constant
// data holds here, too, but the option object is copied; OpApiV2_getZelkOpInfo hands back the
// addresses of the host's own text and constants, which may be gone, and of its tiled-layer
// objects, which it reads. A buffer handed out lives as long as the context or serializer that
// wrote it. One thread at a time uses a context with all of its operators, or a serializer.
#pragma once

#include <cstdint>
#include <vector>

#include "zelk/op_base.h"
#include "zelk/serializer.h"

namespace brivon::zelk::ops {
class ZelkContext;
}

extern "C" {

extern const char* version_string;

void OpApiV2_getVersion(uint32_t* version);

// What the registered operators answer about a description. At most errMsgLen - 1 characters of the
// reason and a NUL are written, and nothing when no operator has the opcode or the custom name. A
// fused activation is a question of its own, as op_api.h says.
bool OpApiV2_isSupportedOpFn(unsigned char* bufZelkOpInfo, char* errMsg, uint32_t errMsgLen);
bool OpApiV2_isActivationSupportedFn(unsigned char* bufZelkOpInfo, uint32_t activation);
bool OpApiV2_isDynamicShapeSupportedFn(unsigned char* bufZelkOpInfo);
bool OpApiV2_isHighAddrSupportedFn(unsigned char* bufZelkOpInfo);

bool OpApiV2_createOpSerializer(brivon::zelk::ops::flatbuf::ZelkOpSerializer** opSerializerHdl);
bool OpApiV2_destroyOpSerializer(brivon::zelk::ops::flatbuf::ZelkOpSerializer* opSerializerHdl);
bool OpApiV2_getZelkOpList(brivon::zelk::ops::flatbuf::ZelkOpSerializer* opSerializerHdl,
                           unsigned char** bufOpList);

// Creates a context where the handle is null. Answers true also when no operator serves the opcode,
// or when the id is taken, which keeps its operator: the new one goes, and the delegate with it. An
// ERROR line tells either. Answers false when the allocator gives no memory: the delegate stays the
// host's, and a handle that was null is null again.
bool OpApiV2_createZelkOp(uint32_t opcode, const char* name, unsigned char* bufZelkOpInfo,
                          brivon::zelk::ops::MemDelegateHandle* delegate,
                          brivon::zelk::ops::ZelkContext** zelkContextHdl, uint32_t opId,
                          brivon::zelk::ops::OperatorAllocator* allocator);
bool OpApiV2_destroyContext(brivon::zelk::ops::ZelkContext* zelkContextPtr);

// Planning.
bool OpApiV2_initialize(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId);
bool OpApiV2_getFusionInfo(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                           unsigned char** bufFusionInfo);
bool OpApiV2_getTileInfo(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                         unsigned char** bufTileInfo);
bool OpApiV2_getInputShapePreferPitch(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                                      unsigned char* bufShapes, unsigned char** bufPreferPitch);
bool OpApiV2_getOutputShapeOffset(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                                  unsigned char* bufInputShapeOffset,
                                  unsigned char** bufOutputShapeOffset);
bool OpApiV2_getOutputShapePreferPitch(brivon::zelk::ops::ZelkContext* zelkContextPtr,
                                       uint32_t opId, unsigned char* bufShapes,
                                       unsigned char** bufPreferPitchs);
bool OpApiV2_requestInternalMemory(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                                   unsigned char* bufInputShape);
bool OpApiV2_getZelkOpInfo(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                           unsigned char** bufZelkOpInfo);
bool OpApiV2_setTileInfo(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                         unsigned char* bufTileInfo);
bool OpApiV2_getInputShapeOffset(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                                 unsigned char* bufOutputShapeOffset,
                                 unsigned char** bufInputShapeOffset);
// The host owns the tiled-layer objects whose addresses the buffer carries.
bool OpApiV2_getTiledLayerInfo(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                               unsigned char* bufTileShapeOffset, bool flag,
                               unsigned char** bufTiledLayerInfo);
bool OpApiV2_setLayerList(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                          std::vector<uint32_t>* hdlLayerList);
bool OpApiV2_getOpBaseVersion(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                              const char** opBaseVersion);

// Generation, once for each tile: the device work goes to the batch of the OpenCL information after
// the wait events, and the events that tell when all of it is done to eventsHdl.
bool OpApiV2_getComputeCycle(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                             unsigned char* bufTileJob, uint32_t* computeCycle);
bool OpApiV2_genKernels(brivon::zelk::ops::ZelkContext* zelkContextPtr, uint32_t opId,
                        unsigned char* bufOpenclInfo, brivon::zelk::ops::BatchEvents* waitEventsHdl,
                        brivon::zelk::ops::BatchEvents* eventsHdl, unsigned char* bufTileJob);

}  // extern "C"
