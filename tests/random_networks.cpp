/*
 * Plays the compiler for one random operator and writes what it asks and gets to a transcript.
 * Descriptions are drawn until the host accepts one. Then a plan of tiles is made by cutting
 * inputs or outputs and asking the host for the other side, memory is requested for the first
 * tile, and a job is generated for each tile that isn't empty. The steps must run in this order,
 * because planning sets the proposal, the grid and the kinds of memory that later steps read.
 * Random draws, the log and the host are shared throughout.
 */
#include "tests/random_networks.h"

#include <algorithm>
#include <numeric>
#include <ostream>
#include <sstream>

#include "tests/kept_log.h"
#include "tests/rewording_host.h"

namespace brivon::zelk::ops::test {
namespace {

using Shapes = std::vector<Shape_V2_0>;
using Tiles = std::vector<ShapeOffset>;  // one for each operand of a side

// Joins the values with commas and no spaces. The overloads below build on it, and Complete
// compares tiles by their text.
template <class Value>
std::string Text(const std::vector<Value>& values) {
  std::ostringstream text;
  for (size_t i = 0; i < values.size(); ++i) text << (i == 0 ? "" : ",") << values[i];
  return text.str();
}

std::string Text(const Shapes& shapes) {
  std::string text;
  for (const Shape_V2_0& shape : shapes) text += " [" + Text(shape.dims) + "]";
  return text;
}

std::string Text(const Tiles& tiles) {
  std::string text;
  for (const ShapeOffset& t : tiles) text += Text(Shapes{t.first}) + "@" + Text(t.second.offsets);
  return text;
}

// "2[4,8]*0.5+3" for bytes of a scale and a zero point. Constants show their values.
std::string Text(const Tensors& tensors) {
  std::string text;
  for (const Tensor_V2_0& tensor : tensors) {
    text += " " + std::to_string(static_cast<int>(tensor.type)) + "[" + Text(tensor.shape.dims) +
            "]*" + Text(tensor.quant_params.scale) + "+" + Text(tensor.quant_params.zero_point);
    if (tensor.lifetime != kConstantLifetime) continue;
    // Constants are read as 32-bit signed numbers whatever their type, so an axis of ~0u shows as
    // -1.
    const auto* values = static_cast<const int32_t*>(tensor.data);
    // The parentheses matter: they copy the range, whereas braces would make a vector of the two
    // pointers.
    text += "=" + Text(std::vector(values, values + tensor.data_size / sizeof *values));
  }
  return text;
}

// "1[2,8]/4,8@2,0<2,0" for L1, a tile's shape and pitch, and its place in memory and in the tensor.
std::string Text(const std::vector<Operand>& operands) {
  std::string text;
  for (const Operand& operand : operands) {
    text += " " + std::to_string(operand.kind) + "[" + Text(operand.shape) + "]/" +
            Text(operand.pitch) + "@" + Text(operand.offset) + "<" + Text(operand.src_offset);
  }
  return text;
}

// The programs that a log names as missing.
std::vector<std::string> MissingPrograms(const std::string& log) {
  const std::string start = " No program ";
  std::vector<std::string> programs;
  // Each search starts behind the previous match, so the loop ends when no match is left. A
  // program that is named twice is listed twice.
  for (size_t at = 0; (at = log.find(start, at)) != log.npos;) {
    at += start.size();
    // The name reaches to the next space or line end. Without either the count is huge and substr
    // takes the rest of the log.
    programs.push_back(log.substr(at, log.find_first_of(" \n", at) - at));
  }
  return programs;
}

// One tile for each tensor, with its full shape and an offset of zero in each dimension.
Tiles Whole(const Tensors& tensors) {
  Tiles tiles;
  for (const Tensor_V2_0& tensor : tensors) {
    tiles.push_back({tensor.shape, {{Dims(tensor.shape.dims.size())}}});
  }
  return tiles;
}

Shapes ShapesOf(const Tiles& tiles) {
  Shapes shapes;
  for (const ShapeOffset& tile : tiles) shapes.push_back(tile.first);
  return shapes;
}

// Whether there is a tile for each tensor, and inside of it.
bool AreTilesOf(const Tensors& tensors, const Tiles& tiles) {
  const auto is_inside = [](const Tensor_V2_0& tensor, const ShapeOffset& tile) {
    const Dims &whole = tensor.shape.dims, &part = tile.first.dims, &start = tile.second.offsets;
    // The ranks are compared first, because the loop indexes all three by the dimensions of the
    // tensor.
    if (part.size() != whole.size() || start.size() != whole.size()) return false;
    for (size_t d = 0; d < whole.size(); ++d) {
      // Added in 64 bits, so that a large offset can't wrap round and seem to fit. For size 9, a
      // part of 3 at 6 fits and a part of 4 doesn't.
      if (uint64_t{start[d]} + part[d] > whole[d]) return false;
    }
    return true;
  };
  // With both ends given, a different number of tiles and tensors also yields false.
  return std::equal(tensors.begin(), tensors.end(), tiles.begin(), tiles.end(), is_inside);
}

// One step of the plan. Cut fills in the id and one side, and Complete asks the host for the other
// side.
struct PlannedTile {
  Dims id;
  Tiles inputs;
  Tiles outputs;

  // As a tile is between two windows of a pooling operator.
  bool is_empty() const {
    return std::any_of(outputs.begin(), outputs.end(), [](const ShapeOffset& tile) {
      return std::count(tile.first.dims.begin(), tile.first.dims.end(), 0u) > 0;
    });
  }
};
using Plan = std::vector<PlannedTile>;

// How a tensor is cut along each dimension.
struct Grid {
  Dims step;     // from one tile to the next
  Dims overlap;  // of neighbours
  Dims before;   // how far ahead of the tensor the first one begins, so that windows begin in each
  Dims counts;
};

// Serves a single run. It keeps references to the description, the random numbers, the transcript
// and the log, which must outlive it.
class Compiler {
 public:
  Compiler(const ZelkOpInfo_V2_0& info, Random& random, std::ostream& transcript,
           const NetworkOptions& options, KeptLog& log, uint32_t seed);

  NetworkResult Run();

 private:
  // How a tile lies in memory: packed to its own shape, with the pitch that the host prefers, or
  // at its offset within memory laid out like the whole tensor.
  enum Storage { kDense, kPreferredPitch, kWithinTensor };

  Plan PlanTiles();
  // In multiples of the basic tile.
  Grid MakeGrid(const Dims& whole, const Dims& basic, bool has_windows);
  // Cuts the tensors of one side.
  Plan Cut(const Tensors& tensors, const Shapes& basic, Tiles PlannedTile::*side);
  // Asks for the other side of each tile. False when the answers don't make tiles.
  bool Complete(Plan& plan);
  void RequestMemory(const Shapes& inputs);
  std::vector<Operand> Place(const Tensors& tensors, const Tiles& tiles, const Shapes& pitches,
                             Storage storage);
  TileJob_V2_0 MakeJob(const PlannedTile& planned);
  void Generate(const PlannedTile& planned);
  void Complain(const std::string& complaint);

  const ZelkOpInfo_V2_0& info_;
  Random& random_;
  std::ostream& transcript_;
  const NetworkOptions options_;
  NetworkResult result_;
  KeptLog& log_;
  RewordingHost host_;
  TileInfo_V2_0 proposal_;
  // Set by PlanTiles along with the plan. Its counts go into each job beside the tile's id, so the
  // two must belong together.
  Grid grid_;
  // Holds one kind for all operands, or several from which Place draws for each operand.
  std::vector<MemoryType> kinds_;  // of memory that operands lie in
  Storage input_storage_, output_storage_;
};

Compiler::Compiler(const ZelkOpInfo_V2_0& info, Random& random, std::ostream& transcript,
                   const NetworkOptions& options, KeptLog& log, uint32_t seed)
    : info_(info),
      random_(random),
      transcript_(transcript),
      options_(options),
      log_(log),
      host_(info, options.in_other_words ? std::optional(seed) : std::nullopt) {
  host_.Create(info);
  // If memory may not be shared, the packed layout takes the third place and becomes twice as
  // likely.
  const Storage shared = options.shares_memory ? kWithinTensor : kDense;
  input_storage_ = output_storage_ = random.Pick({kDense, kPreferredPitch, shared});
  // Half the time the outputs draw a layout of their own, which may be the same again.
  if (random.OneIn(2)) output_storage_ = random.Pick({kDense, kPreferredPitch, shared});
}

Plan Compiler::PlanTiles() {
  const FusionInfo_V2_0 fusion = host_.GetFusionInfo();
  const MemoryType usual_kind = fusion.io_to_l1 ? kL1 : kDram;
  // The usual kind fills three of six places and is also one of the other three, so it comes up in
  // four of six draws.
  kinds_ = {random_.Pick({usual_kind, usual_kind, usual_kind, kL1, kL2, kDram})};
  if (random_.OneIn(4)) kinds_ = {kL1, kL2, kDram};
  proposal_ = host_.GetTileInfo();
  const FilterOpConfig_V1_0& window = proposal_.filter_cfg;
  transcript_ << "fusion " << fusion.type << ", to L1 " << fusion.io_to_l1 << fusion.const_to_l1
              << "; tiles " << proposal_.type << ", format " << proposal_.data_format << ", axis "
              << proposal_.tile_axis << ", basic" << Text(proposal_.basic_tile_shape) << ", window "
              << window.filter_h << "x" << window.filter_w << "/" << window.stride_h << "x"
              << window.stride_w << ", padding " << proposal_.need_bepad << " "
              << proposal_.padinfo.constant << "\n";

  const Tiles whole = Whole(info_.inputs);
  Tiles basic = whole;
  // The proposal may have fewer shapes or dimensions than the inputs. What it leaves out stays
  // whole, and what is larger than the tensor is cut down to it.
  for (size_t i = 0; i < std::min(basic.size(), proposal_.basic_tile_shape.size()); ++i) {
    const Dims& proposed = proposal_.basic_tile_shape[i].dims;
    Dims& dims = basic[i].first.dims;
    for (size_t d = 0; d < std::min(proposed.size(), dims.size()); ++d) {
      dims[d] = std::min(dims[d], proposed[d]);
    }
  }
  Plan plan;
  // Tiles that may be cut are still left whole one time in four.
  if (proposal_.type != kPlainTiles && !random_.OneIn(4)) {
    if (random_.OneIn(2) || proposal_.need_bepad) {  // windows are told from the input alone
      plan = Cut(info_.inputs, ShapesOf(basic), &PlannedTile::inputs);
    } else if (const Tiles outputs = host_.GetOutputShapeOffset(basic);
               AreTilesOf(info_.outputs, outputs)) {
      plan = Cut(info_.outputs, ShapesOf(outputs), &PlannedTile::outputs);
    }
  }
  // A plan that fails has already left a complaint in the result, even if the single tile below
  // then works.
  if (!plan.empty() && Complete(plan)) return plan;
  plan = {{{0}, whole, {}}};
  // Cut may have left the counts of a failed plan, which wouldn't fit the single id.
  grid_.counts = {1};
  // An empty plan tells Run that nothing can be generated.
  return Complete(plan) ? plan : Plan();
}

Grid Compiler::MakeGrid(const Dims& whole, const Dims& basic, bool has_windows) {
  const size_t rank = whole.size();
  // Starts as one tile that covers the tensor.
  Grid grid{whole, Dims(rank), Dims(rank), Dims(rank, 1)};
  std::vector<size_t> axes;
  // Only dimensions in which the basic tile is smaller can be cut. If there are none, the single
  // tile is returned.
  for (size_t d = 0; d < rank; ++d) {
    if (basic[d] < whole[d]) axes.push_back(d);
  }
  if (axes.empty()) return grid;
  // Along the proposed axis or up to two of all.
  const auto proposed =
      std::find(axes.begin(), axes.end(), static_cast<size_t>(proposal_.tile_axis));
  const bool keeps_to_it = proposed != axes.end() && random_.OneIn(2);
  const auto any = [&] { return keeps_to_it ? *proposed : axes[random_.Below(axes.size())]; };
  // The same axis can come twice. Its step and count are then simply drawn anew, and only one
  // dimension is cut.
  for (const size_t d : {any(), any()}) {
    // A basic size of 0 is raised to 1, since the unit is a divisor below.
    uint32_t unit = std::max(basic[d], 1u);
    // Windows move along the last dimension but one, which is the width, and the one before it,
    // which is the height.
    if (has_windows && (d + 2 == rank || d + 3 == rank)) {
      const FilterOpConfig_V1_0& window = proposal_.filter_cfg;
      const auto [stride, filter] = d + 2 == rank ? std::pair(window.stride_w, window.filter_w)
                                                  : std::pair(window.stride_h, window.filter_h);
      // In the input a step has to be a multiple of the stride, or tiles wouldn't begin where
      // windows do.
      unit *= static_cast<uint32_t>(stride);
      // A filter of 3 with stride 2 reads one element beyond the step. A filter no larger than its
      // stride needs no overlap.
      grid.overlap[d] = static_cast<uint32_t>(std::max(filter - stride, 0));
      const auto& padding = proposal_.padinfo.pad_size;
      if (d < padding.size()) grid.before[d] = static_cast<uint32_t>(padding[d].first % stride);
    }
    const uint32_t extent = grid.before[d] + whole[d];
    // For size 100, unit 16 and 3 parts there are 7 units. The step is (7 + 2) / 3 * 16 = 48, and
    // the tiles take 48, 48 and 4 elements.
    const uint32_t units = (extent + unit - 1) / unit, parts = random_.Between(2, 3);
    grid.step[d] = (units + parts - 1) / parts * unit;
    grid.counts[d] = (extent + grid.step[d] - 1) / grid.step[d];
  }
  return grid;
}

Plan Compiler::Cut(const Tensors& tensors, const Shapes& basic, Tiles PlannedTile::*side) {
  // The tensor with most dimensions leads, or the largest of them. The others follow along
  // dimensions in which they have the same size, unless they have to stay whole there.
  size_t lead = 0;
  const auto extent = [&](size_t i) {
    const Dims& dims = tensors[i].shape.dims;
    // Pairs compare the rank first and the number of elements second. Equal tensors leave the lead
    // with the earlier one.
    return std::pair(dims.size(), std::accumulate(dims.begin(), dims.end(), 1u, std::multiplies()));
  };
  for (size_t i = 1; i < tensors.size(); ++i) {
    if (extent(i) > extent(lead)) lead = i;
  }
  const Dims& whole = tensors[lead].shape.dims;
  // Only a cut of the inputs has to care for windows. For outputs the host works out what each
  // tile reads.
  grid_ = MakeGrid(whole, basic[lead].dims,
                   side == &PlannedTile::inputs && proposal_.type == kWindowTiles);

  Plan plan;
  Dims id(whole.size());
  const auto move_on = [&] {  // to the next tile in row-major order
    // Counts like an odometer with the last dimension fastest. A dimension that reaches its count
    // returns to 0 and carries over, and when all have done so the tiles are finished.
    for (size_t d = id.size(); d-- > 0; id[d] = 0) {
      if (++id[d] < grid_.counts[d]) return true;
    }
    return false;
  };
  do {
    Tiles tiles = Whole(tensors);
    for (size_t i = 0; i < tiles.size(); ++i) {
      Dims &dims = tiles[i].first.dims, &offsets = tiles[i].second.offsets;
      // Dimensions are matched from the back, as in broadcasting, so an input of {8} follows the
      // last dimension of {4, 8}.
      for (size_t back = 1; back <= std::min(whole.size(), dims.size()); ++back) {
        const size_t d = dims.size() - back, at = whole.size() - back;
        // A broadcast dimension of size 1 differs from the lead and stays whole, as does one that
        // the basic tile covers completely.
        if (dims[d] != whole[at] || basic[i].dims[d] == whole[at]) continue;
        // With size 9, filter 3, stride 2, padding 1 and step 4, both before and overlap are 1.
        // The tiles are then 0 to 3, 3 to 7 and 7 to 8, and the windows at -1, 3 and 7 come first
        // in them.
        const uint32_t start = id[at] * grid_.step[at], before = grid_.before[at];
        const uint32_t end = start + grid_.step[at] + grid_.overlap[at] - before;
        // The maximum comes before the subtraction because the numbers are unsigned: the first
        // tile would begin below zero.
        offsets[d] = std::max(start, before) - before;
        dims[d] = std::min(end, whole[at]) - offsets[d];
      }
    }
    plan.push_back({id, {}, {}});
    plan.back().*side = std::move(tiles);
  } while (move_on());
  return plan;
}

// On failure the remaining tiles are left incomplete, so the caller must drop the plan.
bool Compiler::Complete(Plan& plan) {
  for (PlannedTile& tile : plan) {
    // A copy, as tile.outputs is overwritten with the host's answer and both are compared below.
    // It is empty if the plan was cut along the inputs.
    const Tiles wanted = tile.outputs;
    if (!wanted.empty()) tile.inputs = host_.GetInputShapeOffset(wanted);
    const bool has_inputs = AreTilesOf(info_.inputs, tile.inputs);
    // The outputs are asked for even if they were the start, so the two directions are checked
    // against each other. Inputs that don't fit aren't passed on to the host.
    if (has_inputs) tile.outputs = host_.GetOutputShapeOffset(tile.inputs);
    const std::string text =
        Text(wanted) + " from" + Text(tile.inputs) + " to" + Text(tile.outputs);
    transcript_ << "tile " << Text(tile.id) << ":" << text << "\n";
    const bool is_wanted = wanted.empty() || Text(wanted) == Text(tile.outputs);
    // An empty tile needn't lie inside the outputs, as it is skipped later.
    if (has_inputs && is_wanted && (tile.is_empty() || AreTilesOf(info_.outputs, tile.outputs))) {
      continue;
    }
    Complain("no tiles:" + text + "\n" + log_.Take());
    return false;
  }
  return true;
}

// As the first tile needs it, which is the largest.
void Compiler::RequestMemory(const Shapes& inputs) {
  Dims layers = {Host::kLayer, Host::kLayer + 2};
  OpApiV2_setLayerList(host_.context(), 0, &layers);
  // A refusal is recorded, but the run goes on to the tiles.
  if (!host_.RequestInternalMemory(inputs)) Complain(log_.Take());
  std::vector<std::string> names;
  std::istringstream requests(host_.requests);
  std::string name;
  // The requests are a text of name, type and size for each, and reading stops where no full
  // triple follows. Requests of size 0 can't be moved and are left out.
  for (uint32_t type = 0, size = 0; requests >> name >> type >> size;) {
    if (size > 0) names.push_back(name);
  }
  // The test for names comes first, since Below can't draw from nothing.
  if (!names.empty() && random_.OneIn(3)) {
    // A host without so much room on the chip moves some of it, and asks again.
    for (int i = 0; i < 2; ++i) {
      // Both draws may hit the same name, and the later kind then holds.
      host_.placed[names[random_.Below(names.size())]] = random_.Pick({kL1, kL2, kDram});
    }
    host_.RequestInternalMemory(inputs);
  }
  transcript_ << host_.requests << host_.constant_requests;
  for (const auto& [moved, kind] : host_.placed) transcript_ << moved << " in " << kind << "\n";
  transcript_ << "until layer " << host_.requested_layers.second << "\n";
}

// Needs a tile for each tensor, which Complete has checked. The pitches are only read for
// kPreferredPitch.
std::vector<Operand> Compiler::Place(const Tensors& tensors, const Tiles& tiles,
                                     const Shapes& pitches, Storage storage) {
  std::vector<Operand> operands;
  for (size_t i = 0; i < tensors.size(); ++i) {
    const auto& [shape, offset] = tiles[i];
    // The pitch starts out equal to the shape, which is already the packed layout.
    Operand operand{kinds_[random_.Below(kinds_.size())], shape.dims, shape.dims};
    if (storage == kWithinTensor) {
      operand.pitch = tensors[i].shape.dims;
      operand.offset = offset.offsets;
      for (size_t d = 0; options_.hands_over_more && d < operand.pitch.size(); ++d) {
        // Two draws in five add room beside the tensor. With 2 more elements the tile moves by 0
        // to 2, so it still ends within the enlarged pitch.
        const uint32_t others = random_.Pick({0, 0, 0, 1, 2});
        operand.pitch[d] += others;
        operand.offset[d] += random_.Below(others + 1);
      }
    } else if (storage == kPreferredPitch) {
      operand.pitch = pitches[i].dims;
    }
    // Some hosts only tell where a tile comes from when it has left its tensor.
    const bool lies_in_tensor = storage == kWithinTensor && operand.pitch == tensors[i].shape.dims;
    if (!lies_in_tensor || random_.OneIn(2)) operand.src_offset = offset.offsets;
    operands.push_back(operand);
  }
  return operands;
}

TileJob_V2_0 Compiler::MakeJob(const PlannedTile& planned) {
  const Shapes input_pitches = host_.GetInputShapePreferPitch(ShapesOf(planned.inputs));
  const Shapes output_pitches = host_.GetOutputShapePreferPitch(ShapesOf(planned.outputs));
  Tile tile{Place(info_.inputs, planned.inputs, input_pitches, input_storage_),
            Place(info_.outputs, planned.outputs, output_pitches, output_storage_), planned.id,
            grid_.counts};
  // The constants that the operator added come back as further inputs.
  std::istringstream constants(host_.constant_requests);
  std::string name;
  // Each request is a name and a size. It becomes an operand with one dimension, behind the
  // operator's own inputs, so their order here must stay that of the requests.
  for (uint32_t size = 0; constants >> name >> size;) tile.inputs.push_back({kinds_[0], {size}});
  transcript_ << "job " << Text(tile.id) << " of " << Text(tile.count) << ":" << Text(tile.inputs)
              << " to" << Text(tile.outputs) << ", preferred" << Text(input_pitches) << " to"
              << Text(output_pitches) << "\n";
  TileJob_V2_0 job = host_.MakeJob(tile);
  if (!proposal_.need_bepad) return job;
  const auto& [shape, offset] = planned.inputs[0];
  job.inputs[0].padding = proposal_.padinfo;
  auto& padding = job.inputs[0].padding.pad_size;  // of tiles at the border alone
  // Starts from the padding of the whole tensor. A tile that begins beyond 0 loses the part
  // before, and one that ends early loses the part behind, so a tile in the middle has none.
  for (size_t d = 0; d < std::min(padding.size(), shape.dims.size()); ++d) {
    if (offset.offsets[d] > 0) padding[d].first = 0;
    if (offset.offsets[d] + shape.dims[d] < info_.inputs[0].shape.dims[d]) padding[d].second = 0;
    if (info_.opcode == static_cast<int32_t>(BuiltinOperator::MAX_POOL_2D)) {  // kept in memory
      // Must follow the two lines above, because only the padding that is left takes up memory. A
      // pitch of 32 with 1 before and 0 behind becomes 33.
      job.inputs[0].pitch.dims[d] += padding[d].first + padding[d].second;
    }
  }
  return job;
}

void Compiler::Generate(const PlannedTile& planned) {
  const TileJob_V2_0 job = MakeJob(planned);
  // Half the time the job waits for the events that the host still holds from before, so this must
  // come before Generate.
  if (random_.OneIn(2)) host_.wait_events = host_.events;
  const std::string appended = host_.Generate(job);
  std::string errors = log_.Take();
  // This log also holds messages that aren't errors. Only the names of missing programs are kept
  // from it, and the rest doesn't count as a complaint.
  if (options_.logs_everything) {
    const std::vector<std::string> missing = MissingPrograms(errors);
    result_.missing_programs.insert(result_.missing_programs.end(), missing.begin(), missing.end());
    errors.clear();
  }
  transcript_ << appended << (appended.ends_with("\n") ? "" : "\n") << host_.events.size()
              << " events\n";
  ++result_.tiles;
  if (options_.sees_tile) {
    options_.sees_tile({info_, planned.inputs, planned.outputs, job, appended});
  }
  // If the placeholder binary stands in for a program, errors in the log are accepted. A refusal
  // is a complaint in either case.
  const bool has_program = appended.find("empty_test_bin") == std::string::npos;
  if (appended.starts_with("refused") || (has_program && !errors.empty())) Complain(errors);
}

// The result gets the complaint in each case, and the transcript only if the options ask for it.
void Compiler::Complain(const std::string& complaint) {
  result_.complaints.push_back(complaint);
  if (options_.shows_complaints) transcript_ << complaint << "\n";
}

NetworkResult Compiler::Run() {
  Plan plan = PlanTiles();
  // Comes before the loop, which may replace the planned inputs with whole tensors.
  if (!plan.empty()) RequestMemory(ShapesOf(plan[0].inputs));
  const Tiles whole = Whole(info_.inputs);
  for (PlannedTile& tile : plan) {
    // The host may get more of an input than the tile needs. The outputs stay as planned, so the
    // job must find its part.
    for (size_t i = 0; options_.hands_over_more && i < whole.size(); ++i) {
      if (random_.OneIn(2)) tile.inputs[i] = whole[i];
    }
    if (!tile.is_empty()) Generate(tile);
  }
  return result_;
}

// Only original_shape is opened, while the actual sizes stay known. A generator of its own leaves
// the main sequence alone, so a seed draws the same description with or without open sizes.
void OpenSizes(Tensors& tensors, uint32_t seed) {
  Random ranks(seed);
  for (Tensor_V2_0& tensor : tensors) {
    if (tensor.lifetime == kConstantLifetime) continue;
    // The model may know the tensor in another rank.
    tensor.original_shape.dims.assign(ranks.Between(1, 4), kDynamicDimension);
  }
}

}  // namespace

// The same operator, seed and options repeat the same draws, so a transcript can be made again
// from its first line.
NetworkResult RunRandomNetwork(const RandomOperator& op, uint32_t seed, std::ostream& transcript,
                               const NetworkOptions& options) {
  transcript << "== " << op.name << " " << seed << "\n";
  Random random(seed);
  KeptLog log(options.logs_everything ? 1 : 4);
  // Each attempt continues the sequence and thus draws another description. If all 30 are refused,
  // the result is empty.
  for (int attempt = 0; attempt < 30; ++attempt) {
    RandomDescription description(op, random);
    if (options.opens_sizes) {
      OpenSizes(description.info.inputs, seed);
      OpenSizes(description.info.outputs, seed);
    }
    const ZelkOpInfo_V2_0& info = description.info;
    transcript << Text(info.inputs) << " to" << Text(info.outputs);
    if (info.option != nullptr) transcript << " " << *info.option;
    if (info.custom_option != nullptr) transcript << " " << info.custom_option;
    const std::string refusal = Host::Refusal(info);
    transcript << (refusal.empty() ? "" : ": ") << refusal << "\n";
    if (!refusal.empty()) continue;
    flatbuf::ZelkOpSerializer serializer;
    // The queries below take the serialised description and not the structure itself.
    unsigned char* buffer = serializer.SerializeZelkOpInfo(info);
    transcript << "activations ";
    for (uint32_t i = 0; i < 6; ++i) transcript << OpApiV2_isActivationSupportedFn(buffer, i);
    transcript << ", dynamic shapes " << OpApiV2_isDynamicShapeSupportedFn(buffer)
               << ", high addresses " << OpApiV2_isHighAddrSupportedFn(buffer) << "\n";
    // The first accepted description ends the search. It lives until the loop's body is left, so
    // the compiler's reference to it holds for the whole run.
    return Compiler(info, random, transcript, options, log, seed).Run();
  }
  return {};
}

}  // namespace brivon::zelk::ops::test
