#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/sql/table/field_def_list.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/tree/row_batch.h"
#include "engine/storage/table/record_batch.h"

namespace nx {

class ProxyCursor;
class ResultRows;
class TnxBaseTableDescriptor;
class TnxDataDictionary;
class TnxServerBaseCursor;
class TnxServerTableCursor;
class TnxSqlDatabaseProxy;
struct IndexInfo;
struct KeyInterval;

enum class Direction : uint8_t { kForward, kBackward };

// An open table or result as a statement sees it: its columns, the row on which it stands, the
// index and range through which it is read, and a buffer in which rows are made and changed.
//
// What works on whole tables stands in other files: table_indices.h asks about indices, those in
// engine/sql/result copy and sort, schema_changes.h and foreign_keys.h change the structure.
//
// Made by a database proxy, which outlives it, and used inside the session. What the engine refuses
// throws EnxBaseException with its code.
class TnxSqlTableProxy final : public CurrentRow {
 public:
  enum class Kind : uint8_t {
    kStored,
    kTemporary,  // a "#" table, or the duplicate of a stored one
    kResult,     // nobody else sees it
    kSystem,     // a result that fills itself when it is first read
  };
  TnxSqlTableProxy(TnxSqlDatabaseProxy& database, std::shared_ptr<TnxServerTableCursor> cursor,
                   Kind kind, std::string_view name = {});
  // An empty result.
  TnxSqlTableProxy(TnxSqlDatabaseProxy& database, const TnxSqlFieldDefList& columns);
  // Closes the cursor if there is no memory for its proxy.
  static std::unique_ptr<TnxSqlTableProxy> Make(TnxSqlDatabaseProxy& database,
                                                std::shared_ptr<TnxServerTableCursor> cursor,
                                                Kind kind, std::string_view name);
  ~TnxSqlTableProxy();
  TnxSqlTableProxy(const TnxSqlTableProxy&) = delete;
  TnxSqlTableProxy& operator=(const TnxSqlTableProxy&) = delete;

  [[nodiscard]] TnxSqlDatabaseProxy& Database() const { return database_; }
  // The name in its stored spelling; empty for a result.
  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] bool IsStored() const { return kind_ == Kind::kStored; }
  [[nodiscard]] bool IsResult() const { return kind_ >= Kind::kResult; }
  [[nodiscard]] bool IsSystemTable() const { return kind_ == Kind::kSystem; }

  std::string alias;            // by which the statement calls it; may be empty
  bool is_join_result = false;  // says so in messages

  // Columns

  [[nodiscard]] const TnxBaseTableDescriptor& Descriptor() const;
  [[nodiscard]] uint32_t RecordLength() const { return record_length_; }
  [[nodiscard]] std::span<TnxSqlFieldProxy> Fields() const { return field_view_; }
  [[nodiscard]] int32_t GetFieldCount() const { return static_cast<int32_t>(fields_.size()); }
  // Throws for a number that no column has.
  [[nodiscard]] TnxSqlFieldProxy& GetField(int32_t number) const;
  // Null when there is none; ignores case.
  [[nodiscard]] TnxSqlFieldProxy* FieldByName(std::string_view name) const;
  // How many columns clients may see.
  [[nodiscard]] int32_t ClientFieldCount() const;
  // For a result with the same columns.
  [[nodiscard]] TnxSqlFieldDefList GetFieldDefList() const;

  // Index and range

  // The table's, by their numbers, and then the temporary ones.
  [[nodiscard]] std::span<const IndexInfo> Indices() const;
  [[nodiscard]] bool HasTemporaryIndexes() const { return !temporary_indices_.empty(); }
  void DropTemporaryIndexes() { ForgetIndices(); }
  // Null when the rows come as they are stored. A new proxy has the table's default index.
  [[nodiscard]] const IndexInfo* ActiveIndex() const;
  // An empty name selects none. Another index than the active one has no range.
  void SetIndex(std::string_view name);
  // True if the keys of the active index contain the column's exact values.
  [[nodiscard]] bool KeysHold(const TnxSqlFieldProxy& column) const;
  // Limits reading to the keys of the active index that begin with these values and have a value of
  // the interval in the next field. Cuts text that is too long.
  void SetRange(std::span<const Variant> first, const KeyInterval& next);
  void SetRangeToValue(const Variant& value);
  void ResetRange();

  // True if there is no row, whatever the index and its range.
  [[nodiscard]] bool IsEmpty();

  // Reading: all of it sees the range only.

  [[nodiscard]] uint32_t GetRecordCount(bool estimate = false);
  // Another number once somebody has begun to change a table, or a result was emptied.
  [[nodiscard]] uint64_t RowsVersion() const;
  // Hands out all rows, in batches of this one table, until the callback says false; the result is
  // false then. The first batch has one row, and each further one up to four times as many. A
  // batch's records last until the callback returns, and it may read other proxies. Afterwards the
  // table stands on the null row.
  bool Scan(FunctionRef<bool(const RowBatch&)> take, Direction direction = Direction::kForward,
            WalkNeeds needs = {});
  // The same, standing on one row after the other.
  bool Iterate(FunctionRef<bool()> visit, Direction direction = Direction::kForward);
  // Set by whoever reads other tables or changes this one in the callback, so that the batches are
  // copies and hold no blocks of the cache. A scan inside a scan sets it too, for the next batch.
  bool detach_batches = false;
  // Hands out reference numbers without reading the records.
  void IterateRefNrs(FunctionRef<void(std::span<const RefNr>)> take);

  // These read into the buffer. Where there is no row they say false and stand on the null row.
  bool First();
  bool Next();
  bool Last();
  bool GetPriorRecord();
  // Reads a row even if it is outside the range. Returns false if the row is gone.
  bool ReadRecordByRefNr(RefNr wanted);

  // Every column is null, and the reference number 0.
  void SetNullRow() { static_cast<CurrentRow&>(*this) = {null_record_, 0}; }
  [[nodiscard]] bool IsNullRow() const { return record == null_record_; }

  // Changing rows

  [[nodiscard]] std::byte* Buffer() const { return buffer_; }
  // Stands on the buffer, with every column null.
  void InitRecord();
  // Set the default values for a new row, in the buffer or in another record.
  void SetDefaultValues() { SetDefaultValuesIn(buffer_); }
  void SetDefaultValuesIn(std::byte* new_record);
  // Adds the buffer as a row, and keeps the database's identity up to date. The direct form leaves
  // columns null that have default values.
  void InsertRecord();
  void InsertRecordDirect();

  // Many rows at once: records with every column null, one behind the other, that count only when
  // they are inserted. They last until the next call. When a table that is no result refuses one,
  // the transaction must be rolled back.
  [[nodiscard]] std::byte* NewRows(size_t count);
  void InsertNewRows(size_t count);

  // The frame for the next four, in which no index is selected. It leaves no row locked.
  void ChangeRows(FunctionRef<void()> change);
  // Deletes a row without reading it first. False when it is gone.
  bool DeleteRow(RefNr wanted);
  // Locks the row and reads it into the buffer, for one of the next two. False when it is gone.
  bool SetToRefNr(RefNr wanted);
  // Change the row that was last read into the buffer to the buffer's values, or delete it.
  void ModifyRecord();
  void DeleteRecord();
  // Deletes the BLOBs that were made for the buffer if it doesn't become a row. Not needed before a
  // rollback.
  void GiveUpBlobEdits() noexcept;
  // Afterwards a result is like a new one, even if its cursor was handed over.
  void DeleteAllRecords();

  // The option NONSTRICTASSIGNMENT, as it was at the first call.
  [[nodiscard]] bool IsNonStrictAssignment();

  // The cursor

  [[nodiscard]] TnxServerTableCursor& Cursor() const;
  // Gives the cursor to the caller, standing before its first row. The proxy keeps only its
  // columns.
  [[nodiscard]] std::shared_ptr<TnxServerBaseCursor> HandOverCursor();
  void CloseCursor();
  // For a stored table that stays open outside statements. Between Rest and Wake, others may close
  // the cursor if they want the table for themselves. Wake returns false then. Both cost little.
  void Rest();
  [[nodiscard]] bool Wake();
  // A second proxy on the rows of a stored or "#" table, with the same index and range. It may
  // change them.
  [[nodiscard]] std::unique_ptr<TnxSqlTableProxy> Duplicate();

  // System tables

  // Inserts the rows. With a table's name, those about other tables may be left out.
  using RowSource = std::function<void(TnxSqlTableProxy&, std::optional<std::string_view> table)>;
  void MakeSystemTable(std::string_view name, RowSource source);
  // For a system table: only rows with this TABLE_NAME are needed, or all rows without a name. This
  // and the next function do nothing for other tables.
  void PrepareForCondition(std::optional<std::string> table_name);
  // For a system table: drops the rows that were made for an earlier run. They are made again when
  // somebody reads them.
  void PrepareForRun(uint64_t run);

 private:
  friend class TnxSqlDatabaseProxy;
  friend bool AddTemporaryIndex(TnxSqlTableProxy&, std::string_view, std::span<const int32_t>);
  struct SystemRows;

  void BindFields();
  void ForgetIndices();
  void Materialize() const;
  void OpenNewResult();
  // The proxy whose cursor has the index and the range.
  [[nodiscard]] TnxSqlTableProxy& Ranged() {
    return active_temporary_ ? *active_temporary_ : *this;
  }
  [[nodiscard]] RefNr IndexedRef(const std::byte* entry) const;
  bool Walk(FunctionRef<bool(const RowBatch&)> take, Direction direction, WalkNeeds needs = {});
  bool WalkTemporaryIndex(FunctionRef<bool(const RowBatch&)> take, Direction direction);
  bool Move(Direction direction);
  bool ReadByRefNr(RefNr wanted, bool lock);
  void Insert(bool with_defaults);
  void NoteIdentity();

  TnxSqlDatabaseProxy& database_;
  std::unique_ptr<ProxyCursor> cursor_;
  std::shared_ptr<ResultRows> result_rows_;  // of a result, also when its cursor was handed over
  Kind kind_;
  std::string name_;
  std::optional<bool> non_strict_;
  uint64_t times_emptied_ = 0;
  std::unique_ptr<SystemRows> system_rows_;

  // The description as it was when the cursor was taken over. It lives as long as it is used here,
  // even if the table has a new one.
  std::shared_ptr<const TnxDataDictionary> dictionary_;
  const TnxBaseTableDescriptor* descriptor_ = nullptr;
  uint32_t record_length_ = 0;
  std::vector<TnxSqlFieldProxy> fields_;
  std::span<TnxSqlFieldProxy> field_view_;

  std::vector<std::byte> records_;  // the buffer, the null row, and the two ends of a range
  std::byte* buffer_ = nullptr;
  const std::byte* null_record_ = nullptr;
  std::vector<std::byte> new_rows_;
  std::vector<std::byte> fetched_rows_;  // of a batch that a temporary index has named

  mutable std::vector<IndexInfo> indices_;
  mutable const TnxBaseTableDescriptor* indices_of_ = nullptr;
  std::vector<std::unique_ptr<TnxSqlTableProxy>> temporary_indices_;
  TnxSqlTableProxy* active_temporary_ = nullptr;
};

}  // namespace nx
