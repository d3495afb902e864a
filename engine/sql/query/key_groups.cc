#include "engine/sql/query/key_groups.h"

#include <cstring>

#include "engine/base/scope_exit.h"
#include "engine/dictionary/key/key_engine.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/plan/access/output_order.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/table_indices.h"

namespace nx {
namespace {

const TnxBaseKeyEngine& SelectIndex(TnxSqlTableProxy& table, std::string_view index) {
  table.SetIndex(index);
  return table.Cursor().IndexPath().IndexEngine()->KeyEngine();
}

}  // namespace

std::unique_ptr<KeyGroups> KeyGroups::Find(TnxSqlTableProxy& table,
                                           const std::vector<TnxSqlFieldProxy*>& columns) {
  std::vector<int32_t> fields;
  for (const TnxSqlFieldProxy* column : columns) fields.push_back(column->Number());
  const IndexInfo* index = FindIndexForFields(table, fields);
  if (index == nullptr) return nullptr;
  const std::vector<TnxSqlIndexSegmentInfo> segments = index->segments;
  auto groups = std::make_unique<KeyGroups>(table, index->name);
  const TnxBaseKeyEngine& keys = SelectIndex(table, groups->index_);
  table.SetIndex({});
  for (const TnxSqlFieldProxy* column : columns) {
    const FieldSlot key = keys.SlotAt(static_cast<int32_t>(groups->parts_.size()));
    if (key.shape.type != column->GetType() || key.shape.length != column->GetLength() ||
        !SortsAsColumn(segments[groups->parts_.size()], *column))
      return nullptr;
    groups->parts_.push_back({key, column});
  }
  return groups;
}

std::optional<Direction> KeyGroups::DirectionOf(std::span<const OrderKey> order) const {
  return DirectionOfOrder(*GetIndexInfo(table_, index_), order);
}

void KeyGroups::ForEach(Direction direction, Rows counting,
                        FunctionRef<bool(uint64_t rows)> visit) {
  const TnxBaseKeyEngine& keys = SelectIndex(table_, index_);
  const auto field_count = static_cast<uint32_t>(parts_.size());
  std::vector<std::byte> first(keys.KeyLength());  // of the group under way
  uint64_t rows = 0;
  const auto end_group = [&] {
    if (rows == 0) return true;
    StandOn(first.data());
    return visit(std::exchange(rows, 0));
  };
  bool passes_over = false;
  const auto count = [&](RefNr /*ref*/, const std::byte* key) {
    if (rows > 0 && keys.CompareKey(first.data(), key, field_count, 0) != 0 && !end_group())
      return false;
    if (rows++ == 0) std::memcpy(first.data(), key, first.size());
    // The group may have many more rows. A search finds the next one.
    passes_over = counting == Rows::kPassedOver && IsFarCheaper(kCostOfSearch, rows * kCostOfKey);
    return !passes_over;
  };
  const ScopeExit reset([&] { table_.ResetRange(); });
  while (!table_.Cursor().stcWalkKeys(direction == Direction::kForward, count)) {
    if (!passes_over || !end_group()) return;
    SetRangeBehind(first, direction);
  }
  end_group();
}

// Makes the key's values the current ones of the columns.
void KeyGroups::StandOn(const std::byte* key) {
  table_.InitRecord();
  for (const Part& part : parts_) CopyValue(part.key, key, part.column->Slot(), table_.Buffer());
}

// Leaves only the groups that come after that of the key.
void KeyGroups::SetRangeBehind(const std::vector<std::byte>& key, Direction direction) {
  const TnxRangeInfo behind{.riKey = key,
                            .riFieldCount = static_cast<uint32_t>(parts_.size()),
                            .riExclusive = true,
                            .riValid = true};
  const bool forward = direction == Direction::kForward;
  table_.Cursor().stcRangeSet(forward ? behind : TnxRangeInfo(), forward ? TnxRangeInfo() : behind);
}

}  // namespace nx
