// The life of a table proxy, its columns, and the changes of its rows. table_proxy_reading.cc has
// indices, ranges and reading.

#include "engine/sql/table/table_proxy.h"

#include <fmt/format.h>

#include <algorithm>
#include <cassert>
#include <cstring>

#include "engine/base/scope_exit.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/proxy_cursor.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

std::shared_ptr<const TnxDataDictionary> DescribeResult(const TnxSqlFieldDefList& columns) {
  auto dictionary = std::make_shared<TnxDataDictionary>(TnxDataDictionary::SequentialIndex::kNo);
  TnxFieldsDescriptor& fields = dictionary->FieldsDescriptor();
  for (const TnxSqlColumnDef& column : columns) {
    AddColumnTo(fields, {column.name, column.type, column.units, column.decimals, column.locale,
                         column.no_client_access});
  }
  // A row takes the declared length of all its columns, even if its texts are short.
  constexpr uint32_t kLongestRow = 16 << 20;
  if (fields.RecordLength() > kLongestRow) {
    throw EnxBaseException(
        ErrorCode::kRecordTooLong,
        fmt::format(
            "A row of a result would take {} bytes. At most {} are possible: cast long texts "
            "to CLOB or NCLOB",
            fields.RecordLength(), kLongestRow));
  }
  // Chooses blocks in which a few keys as long as a whole record fit, in case the result gets an
  // index.
  constexpr uint32_t kLargestBlock = BlockSizeBytes(TnxBlockSize::nxbs64k);
  const uint64_t wanted = std::bit_ceil(uint64_t{8} * fields.RecordLength());
  dictionary->FilesDescriptor().FileDescriptor(0).SetBlockSizeBytes(static_cast<int64_t>(
      std::clamp<uint64_t>(wanted, BlockSizeBytes(TnxBlockSize::nxbs4k), kLargestBlock)));
  dictionary->CheckValid(/*for_build=*/true);
  dictionary->MakeReadOnly();
  return dictionary;
}

}  // namespace

struct TnxSqlTableProxy::SystemRows {
  TnxSqlTableProxy& table;
  RowSource source;
  std::optional<std::string> wanted_table = std::nullopt;
  uint64_t run = 0;
  bool filled = false;

  void Forget() {
    if (std::exchange(filled, false)) table.DeleteAllRecords();
  }
};

TnxSqlTableProxy::TnxSqlTableProxy(TnxSqlDatabaseProxy& database,
                                   std::shared_ptr<TnxServerTableCursor> cursor, Kind kind,
                                   std::string_view name)
    : database_(database),
      cursor_(std::make_unique<ProxyCursor>(std::move(cursor))),
      kind_(kind),
      name_(name),
      dictionary_(Cursor().SharedDictionary()),
      descriptor_(&Cursor().TableDescriptor()) {
  if (const std::string stored = Cursor().RootName(); EqualIgnoringAsciiCase(stored, name))
    name_ = stored;
  BindFields();
  ++database_.open_tables_;
}

TnxSqlTableProxy::TnxSqlTableProxy(TnxSqlDatabaseProxy& database, const TnxSqlFieldDefList& columns)
    : database_(database),
      cursor_(std::make_unique<ProxyCursor>(nullptr)),
      kind_(Kind::kResult),
      dictionary_(DescribeResult(columns)),
      descriptor_(dictionary_.get()) {
  BindFields();
  OpenNewResult();
  ++database_.open_tables_;
}

std::unique_ptr<TnxSqlTableProxy> TnxSqlTableProxy::Make(
    TnxSqlDatabaseProxy& database, std::shared_ptr<TnxServerTableCursor> cursor, Kind kind,
    std::string_view name) {
  Owned closed_by_failure = cursor;
  auto table = std::make_unique<TnxSqlTableProxy>(database, std::move(cursor), kind, name);
  (void)closed_by_failure.Release();
  return table;
}

TnxSqlTableProxy::~TnxSqlTableProxy() { --database_.open_tables_; }

void TnxSqlTableProxy::BindFields() {
  const TnxFieldsDescriptor& fields = descriptor_->FieldsDescriptor();
  fields_.reserve(static_cast<size_t>(fields.FieldCount()));
  for (int32_t i = 0; i < fields.FieldCount(); ++i)
    fields_.emplace_back(*this, fields.FieldDescriptor(i));
  field_view_ = fields_;
  record_length_ = fields.RecordLength();
  records_.resize(size_t{4} * record_length_);
  buffer_ = records_.data();
  fields.InitRecord(buffer_ + record_length_);
  null_record_ = buffer_ + record_length_;
  InitRecord();
}

// Columns

const TnxBaseTableDescriptor& TnxSqlTableProxy::Descriptor() const {
  return cursor_->IsOpen() ? cursor_->Get().TableDescriptor() : *descriptor_;
}

TnxSqlFieldProxy& TnxSqlTableProxy::GetField(int32_t number) const {
  if (number < 0 || number >= GetFieldCount())
    throw EnxBaseException(fmt::format("Field Index out of range ({})", number));
  return field_view_[static_cast<size_t>(number)];
}

TnxSqlFieldProxy* TnxSqlTableProxy::FieldByName(std::string_view name) const {
  const int32_t number = descriptor_->GetFieldFromName(name);
  return number < 0 ? nullptr : &GetField(number);
}

int32_t TnxSqlTableProxy::ClientFieldCount() const {
  return static_cast<int32_t>(
      std::ranges::count(fields_, false, &TnxSqlFieldProxy::GetNoClientAccess));
}

TnxSqlFieldDefList TnxSqlTableProxy::GetFieldDefList() const {
  TnxSqlFieldDefList columns;
  for (const TnxSqlFieldProxy& field : fields_) {
    columns.AddField({std::string(field.GetName()), field.GetType(), field.GetUnits(),
                      field.GetDecimals(), LocaleDef::Of(field.GetLocaleDescriptor()),
                      field.GetNoClientAccess(), field.Descriptor().fdDesc});
  }
  return columns;
}

// Changing rows

void TnxSqlTableProxy::InitRecord() {
  std::memcpy(buffer_, null_record_, record_length_);
  record = buffer_;
  ref = 0;
}

void TnxSqlTableProxy::SetDefaultValuesIn(std::byte* new_record) {
  if (const TnxDefaultValueHandler* defaults = Cursor().DefaultValueHandler())
    defaults->SetDefaultValuesInsert(new_record);
}

void TnxSqlTableProxy::InsertRecord() { Insert(true); }
void TnxSqlTableProxy::InsertRecordDirect() { Insert(false); }

void TnxSqlTableProxy::Insert(bool with_defaults) {
  TnxServerTableCursor& cursor = Cursor();
  record = buffer_;
  if (RowStore* rows = IsResult() ? cursor.LightRows() : nullptr) {
    std::memcpy(rows->Append(), buffer_, record_length_);
    ref = rows->Count();
    return;
  }
  nxCheckErrorCode(
      cursor.sbcRecordInsert(TnxLockType::nxltNoLock, {.ioSetDefault = with_defaults}, buffer_));
  ref = cursor.IndexPath().RefNr();
  NoteIdentity();
}

void TnxSqlTableProxy::NoteIdentity() {
  if (const uint32_t drawn = Cursor().stcGeneratedAutoInc()) database_.SetIdentity(drawn);
}

std::byte* TnxSqlTableProxy::NewRows(size_t count) {
  const size_t size = count * record_length_;
  if (new_rows_.size() < size) new_rows_.resize(size);
  std::byte* const rows = new_rows_.data();
  if (count > 0) std::memcpy(rows, null_record_, record_length_);
  for (size_t done = record_length_; done < size; done *= 2)
    std::memcpy(rows + done, rows, std::min(done, size - done));
  return rows;
}

void TnxSqlTableProxy::InsertNewRows(size_t count) {
  TnxServerTableCursor& cursor = Cursor();
  const MutableBytes records(new_rows_.data(), count * record_length_);
  if (RowStore* rows = IsResult() ? cursor.LightRows() : nullptr) return rows->AppendAll(records);
  nxCheckErrorCode(cursor.stcRecordInsertAll(records, /*own_level=*/IsResult()));
  NoteIdentity();
}

void TnxSqlTableProxy::ChangeRows(FunctionRef<void()> change) {
  bool done = false;
  // Unlocks the row after a failure, since the cursor may stay open for a long time.
  const ScopeExit unlock([&] {
    if (!done) IgnoreFailure([&] { (void)Cursor().sbcRecordLockRelease(/*all_locks=*/true); });
  });
  Cursor().stcWithoutIndex(change);
  done = true;
}

bool TnxSqlTableProxy::DeleteRow(RefNr wanted) { return Cursor().stcRecordDeleteByRef(wanted); }

bool TnxSqlTableProxy::SetToRefNr(RefNr wanted) { return ReadByRefNr(wanted, /*lock=*/true); }

void TnxSqlTableProxy::ModifyRecord() {
  nxCheckErrorCode(Cursor().sbcRecordModify(buffer_, /*release_lock=*/true));
}

void TnxSqlTableProxy::DeleteRecord() { nxCheckErrorCode(Cursor().sbcRecordDelete(nullptr)); }

void TnxSqlTableProxy::GiveUpBlobEdits() noexcept {
  IgnoreFailure([this] { Cursor().Blobs().GiveUpEdits(); });
}

void TnxSqlTableProxy::DeleteAllRecords() {
  if (!IsResult()) return nxCheckErrorCode(Cursor().sbcDeleteRecords());
  ++times_emptied_;
  SetNullRow();
  if (!temporary_indices_.empty()) ForgetIndices();
  if (!cursor_->IsOpen() || !cursor_->Get().stcClearLightRows()) OpenNewResult();
}

void TnxSqlTableProxy::OpenNewResult() {
  ForgetIndices();
  if (result_rows_ == nullptr || !result_rows_->CanServeAgain())
    result_rows_ = std::make_shared<ResultRows>(database_.Cache(), dictionary_);
  cursor_->Reset(TnxServerTableCursor::CreateResultSet(database_.Database(), result_rows_,
                                                       GetThreadTimeoutRemaining().value_or(0)));
}

bool TnxSqlTableProxy::IsNonStrictAssignment() {
  if (!non_strict_) non_strict_ = database_.GetOption("NONSTRICTASSIGNMENT") == "1";
  return *non_strict_;
}

// The cursor

TnxServerTableCursor& TnxSqlTableProxy::Cursor() const {
  if (system_rows_ != nullptr && !system_rows_->filled) Materialize();
  return cursor_->Get();
}

std::shared_ptr<TnxServerBaseCursor> TnxSqlTableProxy::HandOverCursor() {
  Cursor().sbcSetToBegin();
  SetNullRow();
  ForgetIndices();
  return cursor_->Release();
}

void TnxSqlTableProxy::CloseCursor() {
  SetNullRow();
  ForgetIndices();
  cursor_->Reset();
}

void TnxSqlTableProxy::Rest() { cursor_->Rest(); }

bool TnxSqlTableProxy::Wake() { return cursor_->Wake(); }

void TnxSqlTableProxy::ForgetIndices() {
  indices_of_ = nullptr;
  active_temporary_ = nullptr;
  temporary_indices_.clear();
}

std::unique_ptr<TnxSqlTableProxy> TnxSqlTableProxy::Duplicate() {
  assert(!IsResult());
  std::shared_ptr<TnxServerTableCursor> cursor;
  const TnxOpenMode mode = database_.Database().OpenMode();
  nxCheckErrorCode(Cursor().sbcDuplicate(mode, cursor, /*force_write=*/true));
  // This table may have been opened by an earlier run of its statement, with another time-out.
  cursor->SetTimeout(GetThreadTimeoutRemaining().value_or(0));
  auto duplicate = Make(database_, std::move(cursor), Kind::kTemporary, name_);
  duplicate->alias = alias;
  return duplicate;
}

// System tables

void TnxSqlTableProxy::MakeSystemTable(std::string_view name, RowSource source) {
  system_rows_ = std::make_unique<SystemRows>(SystemRows{*this, std::move(source)});
  kind_ = Kind::kSystem;
  name_ = name;
}

void TnxSqlTableProxy::PrepareForCondition(std::optional<std::string> table_name) {
  if (system_rows_ == nullptr || system_rows_->wanted_table == table_name) return;
  system_rows_->wanted_table = std::move(table_name);
  system_rows_->Forget();
}

void TnxSqlTableProxy::PrepareForRun(uint64_t run) {
  if (system_rows_ != nullptr && std::exchange(system_rows_->run, run) != run)
    system_rows_->Forget();
}

void TnxSqlTableProxy::Materialize() const {
  SystemRows& rows = *system_rows_;
  rows.filled = true;
  try {
    rows.source(rows.table, rows.wanted_table);
  } catch (...) {
    rows.Forget();
    throw;
  }
}

}  // namespace nx
