#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <string_view>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_engine.h"
#include "engine/server/session/server_session.h"
#include "engine/server/table/table_use.h"
#include "engine/storage/disk/file_system_testing.h"

namespace nx {

// An engine on a disk in memory that has the folders "/db/" and "/other/". What fails is thrown.
class TestServer {
 public:
  explicit TestServer(Disk content = {}, TnxServerEngineOptions options = seoForceFailSafe,
                      TnxBaseSqlEngine* sql = nullptr);

  std::shared_ptr<TnxServerSession> OpenSession(std::string_view user = "tester");
  // With a time-out of 0 it waits for no lock.
  static std::shared_ptr<TnxServerDatabase> OpenDatabase(
      TnxAbstractSession& of, std::string_view path = "/db/", uint32_t timeout = 0,
      TnxAbstractTransContext* context = nullptr);
  // On "/db/", in a new session.
  std::shared_ptr<TnxServerDatabase> Connect(uint32_t timeout = 0);

  RecordingFileSystem disk;
  TnxServerEngine engine;
};

// The same with one session and its database on "/db/".
class ServerTest : public testing::Test, public TestServer {
 protected:
  explicit ServerTest(TnxServerEngineOptions options = seoForceFailSafe,
                      TnxBaseSqlEngine* sql = nullptr)
      : TestServer({}, options, sql) {}

  // Stops the engine, starts it, and opens both anew.
  void Restart();

  std::shared_ptr<TnxServerSession> session = OpenSession();
  std::shared_ptr<TnxServerDatabase> database = OpenDatabase(*session);
};

// Two 32-bit integers, "Id" and "Value", and the unique index "ById".
void DescribePairs(TnxDataDictionary& dictionary);
void BuildPairs(TnxAbstractDatabase& database, std::string_view table);

// Shared, for reading and writing, with the database's time-out.
std::shared_ptr<TnxAbstractCursor> OpenCursor(TnxAbstractDatabase& database, std::string_view table,
                                              TnxShareMode share = TnxShareMode::smShared,
                                              TnxOpenMode mode = TnxOpenMode::omReadWrite);

}  // namespace nx
