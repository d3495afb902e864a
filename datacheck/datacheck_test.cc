#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>

#include "engine/host/query.h"
#include "engine/server/tables_testing.h"
#include "engine/storage/disk/file_system.h"

// These start the real program and let a user press its button; see user_testing.cc. CMake defines
// where things are: DATACHECK_PROGRAM, DATACHECK_PLUGINS, DATACHECK_OLD_TABLES.

namespace nx {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

constexpr std::string_view kDone =
    "Data aktualizována. Spusťte Kantora 2 a proveďte reinstalaci modulů.\n";

std::string ContentOf(const fs::path& path) {
  return (std::stringstream() << std::ifstream(path).rdbuf()).str();
}

// In the form of the expected rows.
std::string Shown(TnxAbstractCursor& cursor, const std::vector<std::byte>& record, int32_t field) {
  const Variant value = cursor.acGetFieldValue(record.data(), field);
  if (value.IsNull()) return "\\N";
  std::string text = value.GetKind() == Variant::Kind::kBytes ? R"(\\x)" : "";
  for (const char c :
       FullText(value, cursor.Description()->FieldsDescriptor().SlotAt(field).shape.type)) {
    const size_t special = std::string_view("\t\n\r\\").find(c);
    text +=
        special == std::string_view::npos ? std::string(1, c) : std::string{'\\', "tnr\\"[special]};
  }
  return text;
}

// Returns all rows as they are stored, after each index has found each of them.
std::string ReadByEveryWay(const TestTables& tables, const std::string& table) {
  const Owned<TnxAbstractCursor> cursor = tables.Open(table);
  std::vector<std::byte> record = cursor->RecordBufferAlloc();
  std::vector<std::vector<std::byte>> records;
  std::string rows;
  nxCheckErrorCode(cursor->SwitchToIndex("", -1, false));
  while (cursor->RecordGetNext(TnxLockType::nxltNoLock, record) == ErrorCode::kSuccess) {
    records.push_back(record);
    for (int32_t field = 0; field < cursor->Description()->FieldsDescriptor().FieldCount(); ++field)
      rows += (field == 0 ? "" : "\t") + Shown(*cursor, record, field);
    rows += '\n';
  }
  for (int32_t index = 1; cursor->SwitchToIndex("", index, false) == ErrorCode::kSuccess; ++index) {
    for (const std::vector<std::byte>& each : records)
      EXPECT_EQ(cursor->RecordGetForKey({.data = each}, record, true, true), ErrorCode::kSuccess);
  }
  return rows;
}

class DataCheckTest : public testing::Test {
 protected:
  DataCheckTest() {
    std::string name = fs::path(DATACHECK_PROGRAM).replace_filename("test_XXXXXX");
    folder_ = mkdtemp(name.data());
    fs::create_hard_link(DATACHECK_PROGRAM, folder_ / "ktdatacheck");
  }
  ~DataCheckTest() override { fs::remove_all(folder_); }

  // With eight tables that earlier versions have left, and the rows of each in "expected".
  void MakeOldTables() const {
    const std::string command =
        fmt::format("python3 '{}' '{}'", DATACHECK_OLD_TABLES, folder_.c_str());
    ASSERT_EQ(std::system(command.c_str()), 0);
  }

  // What the user sees, until the program ends, and whether that reports a failure.
  [[nodiscard]] std::string Run(std::string_view habit = "") const {
    const std::string command = fmt::format(
        "cd / && QT_QPA_PLATFORM=offscreen QT_PLUGIN_PATH='{}' QT_QPA_GENERIC_PLUGINS=user:{} "
        "ASAN_OPTIONS=detect_leaks=0 '{}/ktdatacheck'",
        DATACHECK_PLUGINS, habit, folder_.c_str());
    std::FILE* const output = popen(command.c_str(), "r");
    std::string seen;
    for (int c; (c = std::fgetc(output)) != EOF;) seen += static_cast<char>(c);
    const int status = pclose(output);
    return seen + (WIFEXITED(status) && WEXITSTATUS(status) == 1 ? "failure\n" : "");
  }

  [[nodiscard]] TnxStrings FilesInData() const {
    TnxStrings names;
    for (const auto& entry : fs::directory_iterator(folder_ / "data"))
      names.push_back(entry.path().filename());
    return names;
  }

  fs::path folder_;
};

TEST_F(DataCheckTest, BringsOldTablesUpToDateAndKeepsEveryValue) {
  MakeOldTables();
  fs::rename(folder_ / "data", folder_ / "Data");  // as the server spells it
  TestLayout current({{"Jmeno", {TnxFieldType::nxtWideString, 10}}});
  current.Index({"Jmeno"}, TnxIndexDups::idNone);
  TestTables(folder_ / "Data").Build("Nova", current, {"b", "A", "a"});

  EXPECT_EQ(Run("close"), "1 of 9\n2 of 9\n");
  EXPECT_EQ(Run("kill"), "1 of 9\n2 of 9\n");
  EXPECT_EQ(Run(), fmt::format("1 of 9\n2 of 9\n3 of 9\n4 of 9\n5 of 9\n6 of 9\n7 of 9\n8 of 9\n"
                               "9 of 9\n{}",
                               kDone));

  const TestTables tables(folder_ / "Data");
  EXPECT_EQ(tables.Names().size(), 9u);
  EXPECT_EQ(ReadByEveryWay(tables, "Nova"), "b\nA\na\n");
  for (const std::string& table : tables.Names()) {
    TnxDataDictionary dictionary;
    nxCheckErrorCode(tables.Database().TableGetDictionary(table, "", dictionary));
    EXPECT_EQ(dictionary.Version(), table == "Nova" ? 4 : 3) << table;
    if (table != "Nova") {
      EXPECT_EQ(ReadByEveryWay(tables, table), ContentOf(folder_ / "expected" / (table + ".tsv")))
          << table;
    }
  }
  EXPECT_THAT(dynamic_cast<InxAbstractDatabase31000&>(tables.Database()).GetTablesNeedingPack(),
              IsEmpty());
}

TEST_F(DataCheckTest, TellsWhatStopsItAndLeavesTheTableAlone) {
  EXPECT_THAT(Run(), HasSubstr((folder_ / "data").string()));
  fs::create_directory(folder_ / "data");
  EXPECT_EQ(Run(), kDone);

  MakeOldTables();
  {
    const TestTables server(folder_ / "data");
    EXPECT_THAT(Run(),
                AllOf(HasSubstr("Another program has the folder open"), EndsWith("failure\n")));
  }
  {
    const auto other_user = FileSystem::Instance().Open(folder_ / "data/Prazdna.nx1", {});
    EXPECT_THAT(Run(),
                AllOf(StartsWith("1 of 8\n"), HasSubstr("Prazdna: "), Not(HasSubstr("2 of"))));
  }
  fs::permissions(folder_ / "data/Ucitele.bl", fs::perms::owner_read);
  EXPECT_THAT(Run(), AllOf(HasSubstr("5 of 8\n"), HasSubstr("Ucitele: Table is read only")));
  // The first long photo seems to lead back to itself, and to have 20 MB.
  std::string damaged = ContentOf(folder_ / "data/Uchazeci.nx1");
  const size_t block = damaged.find("NXBH");
  damaged.replace(block + 17, 4, damaged, block + 4, 4);
  damaged.replace(block + 21, 4, "\0\0\0\1", 4);
  std::ofstream(folder_ / "data/Uchazeci.nx1") << damaged;
  EXPECT_THAT(Run(), AllOf(HasSubstr("4 of 8\n"), HasSubstr("Uchazeci: "), HasSubstr("BLOB")));
  EXPECT_EQ(ContentOf(folder_ / "data/Uchazeci.nx1"), damaged);
  EXPECT_THAT(FilesInData(), Not(Contains(StartsWith(" "))));
}

}  // namespace
}  // namespace nx
