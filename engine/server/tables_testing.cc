#include "engine/server/tables_testing.h"

#include <thread>

#include "engine/server/register_classes.h"
#include "engine/server/session/server_engine.h"

namespace nx {
namespace {

constexpr uint32_t kTimeout = 60'000;
constexpr std::chrono::microseconds kPollInterval{200};

void Fill(TnxAbstractCursor& cursor, std::string_view row, std::vector<std::byte>& record) {
  for (int32_t field = 0; field < cursor.Description()->FieldsDescriptor().FieldCount(); ++field) {
    const std::string_view value = row.substr(0, row.find('|'));
    row.remove_prefix(std::min(value.size() + 1, row.size()));
    cursor.acSetFieldValue(record.data(), field,
                           value == "NULL" ? Variant::Null() : Variant(ToUtf16(value)));
  }
}

std::string Show(TnxAbstractCursor& cursor, const std::vector<std::byte>& record, int32_t field) {
  if (cursor.Description()->FieldsDescriptor().SlotAt(field).IsNull(record.data())) return "NULL";
  return ToUtf8(cursor.acGetFieldValue(record.data(), field).ToText());
}

std::vector<std::byte> Find(TnxAbstractCursor& cursor, std::string_view first) {
  std::vector<std::byte> record = cursor.RecordBufferAlloc();
  do {
    nxCheckErrorCode(cursor.RecordGetNext(TnxLockType::nxltNoLock, record));
  } while (Show(cursor, record, 0) != first);
  nxCheckErrorCode(cursor.RecordGet(TnxLockType::nxltWriteLock, record));
  return record;
}

}  // namespace

void TestLayout::Add(TnxBaseTableDescriptor& table, Columns columns) {
  if (table.RecordDescriptor() == nullptr) table.AddRecordDescriptor();
  for (const auto& [name, setup] : columns) {
    table.FieldsDescriptor().AddField(name, "", setup);
    if (IsBlobType(setup.type)) table.AddBlobDescriptor();
    if (setup.type == TnxFieldType::nxtAutoInc) table.AddAutoIncDescriptor();
  }
}

TnxFieldDescriptor& TestLayout::Field(std::string_view name) {
  return FieldsDescriptor().FieldDescriptor(GetFieldFromName(name));
}

TnxIndexDescriptor& TestLayout::Index(std::initializer_list<std::string_view> fields,
                                      TnxIndexDups dups) {
  TnxIndexDescriptor& index = EnsureIndicesDescriptor().AddIndex(*fields.begin(), 0, dups, "");
  for (const std::string_view field : fields)
    static_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).Add(field);
  return index;
}

TestTables::TestTables(const std::string& folder) : engine_(std::make_unique<TnxServerEngine>()) {
  RegisterServerClasses();
  engine_->SetOptions(seoForceFailSafe);
  engine_->SetMaxRAM(2048);
  engine_->SetTempStorePath("/tmp/");
  engine_->Open();
  nxCheckErrorCode(engine_->SessionOpenEx(session_, {.user_name = "tester", .timeout = kTimeout}));
  database_ = OpenDatabase(folder);
}

TestTables::~TestTables() { engine_->Close(); }

std::shared_ptr<TnxAbstractDatabase> TestTables::OpenDatabase(const std::string& folder) const {
  std::shared_ptr<TnxAbstractDatabase> database;
  nxCheckErrorCode(session_->DatabaseOpen(database, "Path", folder, nullptr,
                                          TnxOpenMode::omReadWrite, TnxShareMode::smShared,
                                          kTimeout));
  return database;
}

Owned<TnxAbstractCursor> TestTables::Open(std::string_view table, std::string_view index) const {
  std::shared_ptr<TnxAbstractCursor> cursor;
  nxCheckErrorCode(database_->CursorOpen(cursor, table, "", TnxOpenMode::omReadWrite,
                                         TnxShareMode::smShared, kTimeout, false));
  if (!index.empty()) nxCheckErrorCode(cursor->SwitchToIndex(index, 0, false));
  return cursor;
}

TnxStrings TestTables::Names() const {
  TnxStrings names;
  nxCheckErrorCode(database_->TableGetList(names));
  return names;
}

void TestTables::Build(std::string_view table, const TnxDataDictionary& layout,
                       const Rows& rows) const {
  nxCheckErrorCode(
      database_->TableBuild(true, table, "", layout, TnxTableScope::tsPersistent, false));
  nxCheckErrorCode(database_->TransactionStart(false, false));
  for (const std::string& row : rows) nxCheckErrorCode(Insert(table, row));
  nxCheckErrorCode(database_->TransactionCommit());
}

ErrorCode TestTables::Insert(std::string_view table, std::string_view row) const {
  const Owned<TnxAbstractCursor> cursor = Open(table);
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  Fill(*cursor, row, record);
  return cursor->RecordInsert(TnxLockType::nxltNoLock, record);
}

ErrorCode TestTables::Modify(std::string_view table, std::string_view first,
                             std::string_view row) const {
  const Owned<TnxAbstractCursor> cursor = Open(table);
  std::vector<std::byte> record = Find(*cursor, first);
  Fill(*cursor, row, record);
  return cursor->RecordModify(record, true);
}

ErrorCode TestTables::Delete(std::string_view table, std::string_view first) const {
  const Owned<TnxAbstractCursor> cursor = Open(table);
  std::vector<std::byte> record = Find(*cursor, first);
  return cursor->RecordDelete(record);
}

TestTables::Rows TestTables::Read(std::string_view table, std::string_view index) const {
  const Owned<TnxAbstractCursor> cursor = Open(table, index);
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  Rows rows;
  ErrorCode result;
  while ((result = cursor->RecordGetNext(TnxLockType::nxltNoLock, record)) !=
         ErrorCode::kEndOfTable) {
    nxCheckErrorCode(result);
    std::string& row = rows.emplace_back(Show(*cursor, record, 0));
    for (int32_t field = 1; field < cursor->Description()->FieldsDescriptor().FieldCount(); ++field)
      row += '|' + Show(*cursor, record, field);
  }
  return rows;
}

TnxTaskStatus TestTables::Await(ErrorCode started, const Task& task) {
  TnxTaskStatus status;
  status.tsErrorCode = started;
  if (started != ErrorCode::kSuccess) return status;
  for (bool completed = false; !completed; std::this_thread::sleep_for(kPollInterval))
    nxCheckErrorCode(task->GetStatus(completed, status));
  nxCheckErrorCode(task->Close());
  return status;
}

TnxTaskStatus TestTables::Pack(std::string_view table) const {
  Task task;
  return Await(database_->TablePack(table, "", task), task);
}

TnxTaskStatus TestTables::Restructure(std::string_view table, const TnxDataDictionary& layout,
                                      const TnxTableMapperDescriptor& mapper) const {
  Task task;
  return Await(database_->TableRestructure(table, "", layout, mapper, false, task), task);
}

TnxTableMapperDescriptor TestTables::ByName(std::string_view table, const TnxDataDictionary& layout,
                                            TnxDataLossAction action) const {
  TnxDataDictionary old_layout;
  nxCheckErrorCode(database_->TableGetDictionary(table, "", old_layout));
  TnxTableMapperDescriptor mapper;
  mapper.MapAllTablesAndFieldsByName(old_layout, layout, action);
  return mapper;
}

}  // namespace nx
