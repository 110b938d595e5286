// What operators on generated kernels propose to a host that cuts their tensors into tiles.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "framework/call_log.h"
#include "zelk/records.h"

namespace brivon::zelk::ops {

// Axes are those of a four-dimensional tensor with the channels first; axis 1 moves to the end
// where the data format puts them last.
struct TileProposal {
  DataFormat data_format = kChannelsLast;
  int32_t axis = 2;  // to cut along
  // The largest tile along each dimension, aligned to the last; all 1 when the inputs broadcast.
  // Axes 0 and 1 stay whole where a tensor has more than two dimensions.
  std::array<int32_t, 4> largest = {1, 1, 1, 1};
  bool aligns_to_first = false;
  bool cuts_every_axis = false;  // into single elements, which suit any type
  bool plain_when_broadcast = false;
};

// Adds the proposal for each input to the operator's tile information.
void ProposeTiles(const TileProposal& proposal, const std::vector<Tensor_V2_0>& inputs,
                  bool broadcasts, const CallLog& log, TileInfo_V2_0& tile_info);

}  // namespace brivon::zelk::ops
