#pragma once

#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "engine/server/cursor/result_rows.h"
#include "engine/server/table/table_use.h"
#include "engine/storage/table/record_engine.h"

namespace nx {

class TnxDataDictionary;

// What a table cursor reads: a table, or the rows of a light result (see ResultRows).
//
// Part of a cursor. Records have numbers, and an order in which they are stored. The transaction to
// read with may be null, and so may a record, which then isn't read into.
class CursorContent {
 public:
  [[nodiscard]] virtual const TnxDataDictionary& Dictionary() const = 0;
  [[nodiscard]] virtual const TnxBaseTableDescriptor& TableDescriptor() const = 0;
  // As the databases of this context see it.
  [[nodiscard]] virtual std::shared_ptr<const TnxDataDictionary> SharedDictionary(
      const TnxAbstractTransContext& context) const = 0;
  [[nodiscard]] virtual std::string FullName() const = 0;
  [[nodiscard]] virtual std::string RootName() const = 0;
  [[nodiscard]] virtual std::string Password() const = 0;

  // False when the record is gone.
  [[nodiscard]] virtual bool Read(const TnxBaseTransaction* transaction, RefNr ref,
                                  std::byte* record) = 0;
  // Reads the record next to `from`, or from 0 the first one in this direction. Returns its number,
  // or 0 if there is none.
  [[nodiscard]] virtual RefNr ReadNeighbour(const TnxBaseTransaction* transaction, RefNr from,
                                            bool forward, std::byte* record) = 0;
  // Hands out the selected records. Returns false when the taker stopped the walk. The selection is
  // then what is left.
  virtual bool Walk(const TnxBaseTransaction* transaction, RecordSelection& selection,
                    RecordBatchTaker take) = 0;
  // These two like those of a record engine.
  virtual ErrorCode RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                             const TnxBaseFilterEngine* filter, bool flip_order,
                             uint32_t& number) = 0;
  virtual ErrorCode RecNoSet(const TnxBaseTransaction* transaction, uint32_t number,
                             const TnxBaseFilterEngine* filter, bool flip_order, RefNr& ref) = 0;

  // Null for rows that nobody else sees.
  [[nodiscard]] virtual TnxTableLockContainer* Locks() const = 0;

 protected:
  ~CursorContent() = default;
};

class TableContent final : public CursorContent {
 public:
  explicit TableContent(std::unique_ptr<TableUse> table) : use(std::move(table)) {}

  const TnxDataDictionary& Dictionary() const override;
  const TnxBaseTableDescriptor& TableDescriptor() const override;
  std::shared_ptr<const TnxDataDictionary> SharedDictionary(
      const TnxAbstractTransContext& context) const override;
  std::string FullName() const override;
  std::string RootName() const override;
  std::string Password() const override;

  bool Read(const TnxBaseTransaction* transaction, RefNr ref, std::byte* record) override;
  RefNr ReadNeighbour(const TnxBaseTransaction* transaction, RefNr from, bool forward,
                      std::byte* record) override;
  bool Walk(const TnxBaseTransaction* transaction, RecordSelection& selection,
            RecordBatchTaker take) override;
  ErrorCode RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                     const TnxBaseFilterEngine* filter, bool flip_order, uint32_t& number) override;
  ErrorCode RecNoSet(const TnxBaseTransaction* transaction, uint32_t number,
                     const TnxBaseFilterEngine* filter, bool flip_order, RefNr& ref) override;

  TnxTableLockContainer* Locks() const override { return &use->Table().Locks(); }

  std::unique_ptr<TableUse> use;  // null as long as the cursor has no table

 private:
  [[nodiscard]] const TnxBaseRecordEngine& Records() const { return use->Table().RecordEngine(); }
};

class LightContent final : public CursorContent {
 public:
  explicit LightContent(std::shared_ptr<ResultRows> rows) : result(std::move(rows)) {
    if (result != nullptr) reader_.emplace(result->rows);
  }

  const TnxDataDictionary& Dictionary() const override;
  const TnxBaseTableDescriptor& TableDescriptor() const override;
  std::shared_ptr<const TnxDataDictionary> SharedDictionary(
      const TnxAbstractTransContext& context) const override;
  std::string FullName() const override;
  std::string RootName() const override;
  std::string Password() const override { return {}; }

  bool Read(const TnxBaseTransaction* transaction, RefNr ref, std::byte* record) override;
  // Inline for RecordGetNext, the most frequent call of all.
  RefNr ReadNeighbour(const TnxBaseTransaction* /*transaction*/, RefNr from, bool forward,
                      std::byte* record) override {
    const RefNr ref = result->Neighbour(from, forward);
    if (ref != 0) CopyRow(ref, record);
    return ref;
  }
  // Ends when the taker makes a table of the result.
  bool Walk(const TnxBaseTransaction* transaction, RecordSelection& selection,
            RecordBatchTaker take) override;
  ErrorCode RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                     const TnxBaseFilterEngine* filter, bool flip_order, uint32_t& number) override;
  ErrorCode RecNoSet(const TnxBaseTransaction* transaction, uint32_t number,
                     const TnxBaseFilterEngine* filter, bool flip_order, RefNr& ref) override;
  TnxTableLockContainer* Locks() const override { return nullptr; }

  // Lets go of the result, for the cursor's end.
  std::shared_ptr<ResultRows> Release() {
    reader_.reset();
    return std::exchange(result, nullptr);
  }

  std::shared_ptr<ResultRows> result;  // null for a cursor on a table

 private:
  void CopyRow(RefNr ref, std::byte* record) {
    if (record != nullptr)
      std::memcpy(record, reader_->Row(static_cast<uint32_t>(ref - 1)), result->rows.RowLength());
  }

  std::optional<RowStore::Reader> reader_;
};

}  // namespace nx
