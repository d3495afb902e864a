#include "engine/server/server_testing.h"

#include "engine/server/register_classes.h"

namespace nx {
namespace {

Disk WithFolders(Disk content) {
  for (const char* const folder : {"/db/", "/other/", "/tmp/"}) content[folder];
  return content;
}

}  // namespace

TestServer::TestServer(Disk content, TnxServerEngineOptions options, TnxBaseSqlEngine* sql)
    : disk(WithFolders(std::move(content))) {
  RegisterServerClasses();
  engine.SetOptions(options);
  engine.SetMaxRAM(256);
  engine.SetTempStorePath("/tmp/");
  engine.SetSqlEngine(sql);
  engine.Open();
}

std::shared_ptr<TnxServerSession> TestServer::OpenSession(std::string_view user) {
  std::shared_ptr<TnxAbstractSession> opened;
  nxCheckErrorCode(engine.SessionOpen(opened, user, "", "", 0));
  return std::static_pointer_cast<TnxServerSession>(opened);
}

std::shared_ptr<TnxServerDatabase> TestServer::OpenDatabase(TnxAbstractSession& of,
                                                            std::string_view path, uint32_t timeout,
                                                            TnxAbstractTransContext* context) {
  std::shared_ptr<TnxAbstractDatabase> opened;
  nxCheckErrorCode(of.DatabaseOpen(opened, "Path", path, context, TnxOpenMode::omReadWrite,
                                   TnxShareMode::smShared, timeout));
  return std::static_pointer_cast<TnxServerDatabase>(opened);
}

std::shared_ptr<TnxServerDatabase> TestServer::Connect(uint32_t timeout) {
  return OpenDatabase(*OpenSession(), "/db/", timeout);
}

void ServerTest::Restart() {
  engine.Close();
  engine.Open();
  session = OpenSession();
  database = OpenDatabase(*session);
}

void DescribePairs(TnxDataDictionary& dictionary) {
  for (const char* const name : {"Id", "Value"})
    dictionary.FieldsDescriptor().AddField(name, "", {.type = TnxFieldType::nxtInt32});
  TnxIndexDescriptor& index =
      dictionary.EnsureIndicesDescriptor().AddIndex("ById", 0, TnxIndexDups::idNone, "");
  dynamic_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).Add(0);
}

void BuildPairs(TnxAbstractDatabase& database, std::string_view table) {
  TnxDataDictionary dictionary;
  DescribePairs(dictionary);
  nxCheckErrorCode(
      database.TableBuild(false, table, "", dictionary, TnxTableScope::tsPersistent, true));
}

std::shared_ptr<TnxAbstractCursor> OpenCursor(TnxAbstractDatabase& database, std::string_view table,
                                              TnxShareMode share, TnxOpenMode mode) {
  std::shared_ptr<TnxAbstractCursor> cursor;
  nxCheckErrorCode(database.CursorOpen(cursor, table, "", mode, share, database.Timeout(), true));
  return cursor;
}

}  // namespace nx
