#include "engine/sql/query/key_groups.h"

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
    groups->parts_.push_back({key, column});
  }
  return groups;
}

std::optional<Direction> KeyGroups::DirectionOf(std::span<const OrderKey> order) const {
  return DirectionOfOrder(*GetIndexInfo(table_, index_), order);
}

void KeyGroups::ForEach(Direction direction, Rows counting,
                        FunctionRef<bool(uint64_t rows)> visit) {
  SelectIndex(table_, index_);
  const auto visit_group = [&](const std::byte* key, uint64_t rows) {
    StandOn(key);
    return visit(rows);
  };
  table_.Cursor().stcVisitGroups(direction == Direction::kForward,
                                 static_cast<uint32_t>(parts_.size()), counting == Rows::kCounted,
                                 visit_group);
}

// Makes the key's values the current ones of the columns.
void KeyGroups::StandOn(const std::byte* key) {
  table_.InitRecord();
  for (const Part& part : parts_) CopyValue(part.key, key, part.column->Slot(), table_.Buffer());
}

}  // namespace nx
