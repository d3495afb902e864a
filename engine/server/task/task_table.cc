#include "engine/server/task/task_table.h"

namespace nx {

TaskTable::TaskTable(TnxServerDatabase& database, const CursorRequest& request)
    : database_(&database), cursor_(TnxServerTableCursor::OpenTable(database, request, 0)) {}

TaskTable::TaskTable(TnxServerDatabase& database, std::string_view name, std::string_view password,
                     TnxOpenMode open_mode, TnxShareMode share_mode)
    : TaskTable(database, {name, password, open_mode, share_mode}) {}

TaskTable TaskTable::Inner(std::string_view path) const {
  return {*database_,
          {Root().NameInScope().append(path), Root().srtExtractPassword(), Use().OpenMode(),
           Use().ShareMode(), true}};
}

uint32_t TaskTable::RecordCount() const {
  const ContentLock lock = Lock(ContentUse::kManyRows);
  const BlockScope scope;
  return Table().RecordEngine().GetRecordCount(lock.Transaction());
}

uint32_t TaskTable::Counter() const {
  if (Table().AutoIncEngine() == nullptr) return 0;
  const ContentLock lock = Lock(ContentUse::kManyRows);
  const BlockScope scope;
  return Table().AutoIncEngine()->ReadAutoIncValue(lock.Transaction());
}

void TaskTable::SetCounter(uint32_t value) const {
  if (Table().AutoIncEngine() == nullptr) return;
  const ContentLock lock = Lock(ContentUse::kChange);
  const BlockScope scope;
  Table().AutoIncEngine()->SetAutoIncValue(*database_->Transaction(), value);
}

void TaskTable::CopyStreamsFrom(const TaskTable& source, Damaged damaged) const {
  const ContentLock reading = source.Lock(ContentUse::kManyRows);
  const ContentLock writing = Lock(ContentUse::kChange);
  const BlockScope scope;
  const TnxSimpleStreamEngine& streams = source.Root().StreamEngine();
  const auto read = [&](FunctionRef<void()> step) {
    try {
      step();
      return true;
    } catch (const EnxBaseException& error) {
      if (damaged == Damaged::kRefuse || StopsOperation(error)) throw;
      return false;
    }
  };
  std::vector<std::string> names;
  read([&] { names = streams.GetNamedStreamList(reading.Transaction()); });
  for (const std::string& name : names) {
    if (EqualIgnoringAsciiCase(name, "DICT") || EqualIgnoringAsciiCase(name, "$TableName"))
      continue;
    TnxMemoryStream content;
    if (read([&] {
          nxCheckErrorCode(streams.ReadNamedStream(reading.Transaction(), name, content));
        }))
      Root().StreamEngine().WriteNamedStream(*database_->Transaction(), name, content.Memory());
  }
}

std::unique_ptr<TnxDataDictionary> OnlyFieldsOf(const TnxDataDictionary& dictionary) {
  auto fields = std::make_unique<TnxDataDictionary>();
  fields->AssignOnlyFields(dictionary);
  fields->EncryptionEngine = dictionary.EncryptionEngine;
  return fields;
}

BuiltTable::BuiltTable(TnxServerDatabase& database, std::string_view name, bool overwrite,
                       const TnxDataDictionary& dictionary, const TnxServerRootTable& like)
    : database_(database), name_(name), password_(like.srtExtractPassword()) {
  database.sdTableBuild(overwrite, name, password_, dictionary, like.Scope());
}

BuiltTable::~BuiltTable() {
  if (!kept_) IgnoreFailure([&] { database_.sdTableDelete(name_, password_); });
}

}  // namespace nx
