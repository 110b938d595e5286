// The option objects that an operator description points to.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <utility>
#include <vector>

namespace brivon::zelk::ops {

// EnumNamesX() is indexed by value and ended by a null entry; EnumName() and the printer give the
// empty text for a value without a name.
#define ZELK_VALUE(value) value,
#define ZELK_ENUM(Name, ...)                 \
  enum class Name : int32_t { __VA_ARGS__ }; \
  const char* const* EnumNames##Name();      \
  const char* EnumName(Name value);          \
  std::ostream& operator<<(std::ostream&, Name);
#include "zelk/builtin_enumerations.def"

// The inputs of a builtin operator are those of the TensorFlow Lite schema, but for these:
//
//   L2_NORMALIZATION    data, axis
//   LSTM                input; the weights of input gate, forget gate, cell and output gate, first
//                       for the input, then for the previous output; their biases; previous cell
//                       state and output. It gives cell state and output. Its options aren't
//                       read: their activation is part of the cell, and nothing is clipped.
//   POW                 data, exponent: a single element of the data's type
//   RESHAPE             data
//   SELECT, SELECT_V2   both choices, condition
//   SPLIT               data, axis
//
// An axis is a constant: of UInt32 for ARG_MAX, ARG_MIN and SPLIT, of Int32 for the others. Begin,
// size, end and strides of a slice are constants of Int32, too. STRIDED_SLICE doesn't read the
// masks of its options: give it begin and end in full, counted from the start. A scalar is a tensor
// with one dimension of 1.
//
// ARG_MAX of Int8 or UInt8 may give twice the height and width of its data if that has 32 channels
// and a multiple of 32 columns. Any other output that is too large is only filled in part.

// The library's own operators, numbered apart from BuiltinOperator, with their inputs. Gamma is a
// factor for each channel, and beta is added. Scores have a column for the background, too.
enum class OwnOperator : int32_t {
  CHANNEL_SHUFFLE = 20000,        // data
  CROP_AND_RESIZE = 20006,        // images, boxes (Float32), the image of each box (Int32)
  DETECTION_POSTPROCESS = 20008,  // scores, boxes, anchors; gives scores, boxes, classes, count
  INSTANCE_NORM = 20009,          // images, gamma, beta
  LAYER_NORM = 20010,             // data, axis, gamma, beta
  GATHER_ELEMENTS = 20016,        // data, indices
};
const char* EnumName(OwnOperator value);

// Custom operators go by name. Most are one of the others under a second name and take its option
// object (but qzr_LogSoftmax has a beta of 1). These take their options as a JSON text, whose
// values stand under these keys. One of another kind counts as missing: write 1, not 1.0, and
// false, not 0.
//
//   CHANNEL_SHUFFLE                mNumGroups, mAxis
//   CropAndResize                  method: 0, the default, is bilinear, 1 takes the nearest pixel
//                                  (CROP_AND_RESIZE reads this text, too, and no option object)
//   TFLite_Detection_PostProcess   max_detections, num_classes, detections_per_class,
//                                  max_classes_per_detection, nms_score_threshold,
//                                  nms_iou_threshold, y_scale, x_scale, h_scale, w_scale,
//                                  use_regular_nms: true if there is none, and false is refused
//                                  (boxes, scores, anchors; gives boxes, classes, scores, count).
//                                  Thresholds and scales have no useful default, and more than 50
//                                  detections never come
//   VLXEXT_GATHER_ELEMENTS         axis
//   VLXEXT_PIXEL_SHUFFLE           upscale_factor: 1 to 4, 2 if there is none (gives up to 3
//                                  channels)
//   VLXEXT_PIXEL_UNSHUFFLE         downscale_factor, 2 if there is none

// Pairs of padding before and after, one for each dimension: batch, height, width and channels,
// also of tensors that have fewer.
struct Padding {
  std::vector<std::pair<int, int>> pad_size;

  void push_back(const std::pair<int, int>& pad) { pad_size.push_back(pad); }
  bool operator==(const Padding& other) const { return pad_size == other.pad_size; }
};

// The code tells the class of an object; nothing is virtual.
struct BuiltinOptionsBase {
  int32_t mOptionsType = 0;
};

#define ZELK_MEMBER(Type, name, ...) Type name{__VA_ARGS__};
#define ZELK_CODE(name, value, ...) int32_t name = value;
#define ZELK_OPTIONS(code, Class, ...)            \
  struct Class : BuiltinOptionsBase {             \
    static constexpr int32_t kOptionsType = code; \
    Class() : BuiltinOptionsBase{kOptionsType} {} \
    __VA_ARGS__                                   \
  };
#include "zelk/builtin_options.def"

std::ostream& operator<<(std::ostream&, const Padding&);

// Prints an object of any option class with its members, on one line.
std::ostream& operator<<(std::ostream&, const BuiltinOptionsBase&);

}  // namespace brivon::zelk::ops
