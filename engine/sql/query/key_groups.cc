#include "engine/sql/query/key_groups.h"

#include <cstring>

#include "engine/dictionary/key/key_engine.h"
#include "engine/server/cursor/table_cursor.h"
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
    groups->parts_.push_back({key, column->Slot()});
  }
  return groups;
}

std::optional<Direction> KeyGroups::DirectionOf(std::span<const OrderKey> order) const {
  return DirectionOfOrder(*GetIndexInfo(table_, index_), order);
}

void KeyGroups::ForEach(Direction direction, FunctionRef<bool(uint64_t rows)> visit) {
  const TnxBaseKeyEngine& keys = SelectIndex(table_, index_);
  const auto field_count = static_cast<uint32_t>(parts_.size());
  std::vector<std::byte> first(keys.KeyLength());  // of the group under way
  uint64_t rows = 0;
  const auto end_group = [&] {
    if (rows == 0) return true;
    table_.InitRecord();
    for (const auto& [key, record] : parts_) CopyValue(key, first.data(), record, table_.Buffer());
    return visit(std::exchange(rows, 0));
  };
  const auto count = [&](RefNr /*ref*/, const std::byte* key) {
    if (rows > 0 && keys.CompareKey(first.data(), key, field_count, 0) != 0 && !end_group())
      return false;
    if (rows++ == 0) std::memcpy(first.data(), key, first.size());
    return true;
  };
  if (table_.Cursor().stcWalkKeys(direction == Direction::kForward, count)) end_group();
}

}  // namespace nx
