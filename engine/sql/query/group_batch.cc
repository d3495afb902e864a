#include "engine/sql/query/group_batch.h"

#include <algorithm>

#include "engine/sql/result/result_operations.h"

namespace nx {
namespace {

// Long records come in smaller batches.
constexpr uint32_t kMostBytes = 64 << 10;
constexpr std::array<RefNr, kMostRows> kNoRefs{};

}  // namespace

GroupBatch::GroupBatch(const TnxSqlTableProxy& groups, std::span<TnxSqlFieldProxy* const> columns,
                       std::span<TnxSqlAggregate* const> aggregates)
    : groups_(groups), columns_(columns), reader_(RowStoreOf(groups)) {
  uint32_t most = std::min(RowStoreOf(groups).Count(), kMostRows);
  for (const TnxSqlFieldProxy* column : columns) {
    TnxSqlTableProxy* table = &column->Table();
    if (std::ranges::find(tables_, table, &Table::proxy) == tables_.end())
      tables_.push_back({table});
    most = std::min(most, kMostBytes / table->RecordLength() + 1);
  }
  keys_.resize(most);
  numbers_.resize(most);
  for (auto& [proxy, room, records] : tables_) {
    const size_t length = proxy->RecordLength();
    room.resize(most * length);
    records.resize(most);
    proxy->SetNullRow();
    for (size_t i = 0; i < most; ++i)
      records[i] = std::copy_n(proxy->record, length, &room[i * length]) - length;
    sources_.push_back({proxy, records.data(), kNoRefs.data()});
  }
  for (TnxSqlAggregate* aggregate : aggregates)
    sources_.push_back({&aggregate->ShownGroup(), keys_.data(), numbers_.data()});
}

GroupBatch::~GroupBatch() {
  for (const Table& table : tables_) table.proxy->SetNullRow();
}

RowBatch GroupBatch::Read(uint32_t first) {
  const uint32_t count = reader_.Read(first, true, keys_);
  const uint32_t number_offset = groups_.Fields().back().Slot().offset;
  for (size_t i = 0; i < count; ++i) numbers_[i] = Load<uint32_t>(keys_[i] + number_offset);
  for (size_t field = 0; field < columns_.size(); ++field) {
    const TnxSqlFieldProxy& column = *columns_[field];
    const FieldSlot from = groups_.Fields()[field].Slot();
    std::byte* record = std::ranges::find(tables_, &column.Table(), &Table::proxy)->room.data();
    for (size_t i = 0; i < count; ++i, record += column.Table().RecordLength())
      CopyValue(from, keys_[i], column.Slot(), record);
  }
  return {sources_, count};
}

}  // namespace nx
