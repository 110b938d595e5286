#include "engines/tile_proposal.h"

#include <algorithm>
#include <utility>

#include "framework/record_extents.h"

namespace brivon::zelk::ops {

void ProposeTiles(const TileProposal& proposal, const std::vector<Tensor_V2_0>& inputs,
                  bool broadcasts, const CallLog& log, TileInfo_V2_0& tile_info) {
  tile_info.type = proposal.plain_when_broadcast && broadcasts ? kPlainTiles : kBasicTiles;
  tile_info.data_format = proposal.data_format;

  // A tensor with fewer dimensions has the last of these axes.
  const std::array<int32_t, 4> axes =
      proposal.data_format == kChannelsLast ? std::array{0, 2, 3, 1} : std::array{0, 1, 2, 3};
  for (size_t i = 0; i < inputs.size(); ++i) {
    Shape_V2_0 basic = inputs[i].shape;
    const size_t rank = basic.dims.size();
    const size_t missing = 4 - rank;
    if (i == 0) {
      const auto cut = std::find(axes.begin(), axes.end(), proposal.axis) - axes.begin();
      tile_info.tile_axis = std::max(static_cast<int32_t>(cut - static_cast<int>(missing)), -1);
    }
    for (size_t d = 0; d < rank; ++d) {
      if (rank > 2 && axes[d + missing] < 2 && !proposal.cuts_every_axis) continue;
      const int32_t largest =
          broadcasts ? 1 : proposal.largest[proposal.aligns_to_first ? d : d + missing];
      basic.dims[d] = AtMost(largest, basic.dims[d]);
    }
    log({{"Basic Shape of input ", [&] { return TextOf(i, " is ", basic); }}});
    tile_info.basic_tile_shape.push_back(std::move(basic));
  }
}

}  // namespace brivon::zelk::ops
