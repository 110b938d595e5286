// The union of option tables inside an op-information buffer.
#pragma once

#include <memory>

#include "ZelkSchema_generated.h"
#include "zelk/builtin_options.h"

namespace brivon::zelk::ops::flatbuf {

struct EncodedOptions {
  ZelkSchema::BuiltinOptions tag = ZelkSchema::BuiltinOptions::NONE;
  flatbuffers::Offset<void> table;
};

// No options for a null pointer and for a type code that doesn't travel.
EncodedOptions EncodeOptions(flatbuffers::FlatBufferBuilder& builder,
                             const BuiltinOptionsBase* options);

// Null when the buffer holds no options or options without a class.
std::shared_ptr<BuiltinOptionsBase> DecodeOptions(const ZelkSchema::ZelkOpInfo& op_info);

}  // namespace brivon::zelk::ops::flatbuf
