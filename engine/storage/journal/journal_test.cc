#include "engine/storage/journal/journal.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "engine/base/error_testing.h"
#include "engine/storage/disk/file_system_testing.h"

namespace nx {
namespace {

using std::string_literals::operator""s;
using testing::ElementsAre;

constexpr size_t kBlock = 4096;

std::vector<std::byte> Filled(size_t size, char with) {
  return std::vector<std::byte>(size, static_cast<std::byte>(with));
}

std::vector<std::byte> AsFile(const std::string& text) {
  const auto bytes = std::as_bytes(std::span(text));
  return {bytes.begin(), bytes.end()};
}

std::string Header(char kind, bool complete) {
  return "NXJH"s + (complete ? "\xFF\xFF\xFF\xFF"s : "\0\0\0\0"s) + kind + "\0\0\0"s;
}

std::string Record(const std::string& table, char number, bool before, char content) {
  std::string record = "NXJR"s + number + "\0\0\0"s + '\0' + (before ? '\xFF' : '\0') + "\0\0"s +
                       static_cast<char>(table.size()) + table;
  record.resize(268);
  return record + std::string(kBlock, content);
}

// That of a commit which found the table at one number, and left it at the other.
std::string Marked(std::string record, char before, char after) {
  record.replace(10, 2, "\1\0"s);
  record.replace(220, 16, before + "\0\0\0\0\0\0\0"s + after + "\0\0\0\0\0\0\0"s);
  return record;
}

void Write(Tnx1xJournalEngine& journal, const JournalRecords& records) {
  const Bytes content = records.Content();
  journal.PrepareJournal();
  journal.AddRecords({&content, 1});
  journal.SyncRecords();
  journal.FinalizeJournal();
}

void Add(JournalRecords& records, const std::string& table, TnxBlockNumber number, bool before,
         char content) {
  std::ranges::fill(
      records.AddBlock(table, {.before = 4, .after = 5}, number, TnxBlockSize::nxbs4k,
                       before ? JournalRecords::Image::kBefore : JournalRecords::Image::kAfter),
      static_cast<std::byte>(content));
}

TEST(JournalTest, HoldsBlocksAsTheTablesHaveThem) {
  RecordingFileSystem system(Disk{{"/db/", {}}});
  Tnx1xJournalEngine journal("/db/17.n$2", TnxJournalKind::kBothImages);
  JournalRecords records;
  Add(records, "/db/č.nx1", 3, true, 'a');
  Add(records, "/db/č.nx1", 3, false, 'b');
  Write(journal, records);
  const std::string stored =
      Marked(Record("/db/\xE8.nx1", 3, true, 'a'), 4, 5) +  // in code page 1250
      Marked(Record("/db/\xE8.nx1", 3, false, 'b'), 4, 5);
  EXPECT_EQ(system.Now().at("/db/17.n$2"), AsFile(Header(0, true) + stored));
  journal.Invalidate();
  EXPECT_EQ(system.Now().at("/db/17.n$2"), AsFile(Header(0, false) + stored));

  // The next commit has less to say.
  records.Clear();
  Add(records, "/db/t.nx1", 0, true, 'c');
  Write(journal, records);
  EXPECT_EQ(system.Now().at("/db/17.n$2"),
            AsFile(Header(0, true) + Marked(Record("/db/t.nx1", 0, true, 'c'), 4, 5)));
}

TEST(JournalTest, SealsWhatItSyncsOnce) {
  const RecordingFileSystem system(Disk{{"/db/", {}}});
  Tnx1xJournalEngine journal("/db/17.n$2", TnxJournalKind::kAfterImages);
  JournalRecords records;
  Add(records, "/db/t.nx1", 3, false, 'n');
  const Bytes content = records.Content();
  journal.WriteAtOnce({&content, 1}, records.LastRecord(), 16);
  EXPECT_EQ(system.Syncs(), 1U);
  std::string stored = Marked(Record("/db/t.nx1", 3, false, 'n'), 4, 5);
  stored.replace(10, 2, "\3\0"s);
  stored.replace(236, 32,
                 "\x11\0\0\0\0\0\0\0\x10\0\0\0\0\0\0\0\x0C\x11\0\0\0\0\0\0"
                 "\x18\xCE\xA3\x77\xFD\x6D\xA6\x5A"s);
  EXPECT_EQ(system.Now().at("/db/17.n$2"), AsFile(Header(1, true) + stored));
}

TEST(JournalTest, RefusesPathsThatItCantHold) {
  JournalRecords records;
  for (const std::string& path : {"/" + std::string(255, 'x'), std::string("/db/日本.nx1")})
    EXPECT_EQ(CodeOf([&] { Add(records, path, 0, true, 'a'); }), ErrorCode::kWriteFailure);
  JournalRecords of_several_folders(false);
  EXPECT_EQ(CodeOf([&] { Add(of_several_folders, "/日本/t.nx1", 0, true, 'a'); }),
            ErrorCode::kWriteFailure);
}

TEST(JournalTest, NamesSortAsTheyWereGiven) {
  const std::string first = Tnx1xJournalEngine::NewName();
  EXPECT_THAT(first, testing::MatchesRegex("[0-9]{19}\\.n\\$2"));
  EXPECT_LT(first, Tnx1xJournalEngine::NewName());
}

// What recovery makes of one journal beside a table of two blocks.
TEST(JournalRecoveryTest, FinishesOrUndoesWhatACommitHasLeft) {
  const std::string both = Record("/db/t.nx1", 1, true, 'o') + Record("/db/t.nx1", 1, false, 'n');
  const struct {
    const char* what;
    std::string journal;
    char block = '.';  // what block 1 holds then
    ErrorCode code = ErrorCode::kSuccess;
    bool stays = false;
  } cases[] = {
      {"before images", Header(2, true) + Record("/db/t.nx1", 1, true, 'o'), 'o'},
      {"after images", Header(1, true) + Record("/db/t.nx1", 1, false, 'n'), 'n'},
      {"both, as the setting says", Header(0, true) + both, 'o'},
      {"incomplete", Header(2, false) + Record("/db/t.nx1", 1, true, 'o')},
      {"torn at its beginning", "NXJH"},
      {"never written", std::string(5000, '\0')},
      {"not a journal", "NXJX" + both, '.', ErrorCode::kSuccess, true},
      {"with a damaged signature", "MXJH" + (Header(2, true) + both).substr(4), 'o'},
      {"with a damaged flag", (Header(2, false) + both).replace(4, 1, "\x10"), '.'},
      {"cut", (Header(2, true) + both).substr(0, 4000), '.', ErrorCode::kReadFailure, true},
      {"damaged", Header(2, true) + std::string(300, 'x'), '.', ErrorCode::kInvalidFileData, true},
      {"of an unknown kind", Header(3, true) + both, '.', ErrorCode::kInvalidFileData, true},
      {"of a missing table", Header(2, true) + Record("/db/u.nx1", 1, true, 'o'), '.',
       ErrorCode::kCannotAccessFile, true},
      {"of a folder that was copied", Header(2, true) + Record("/old/t.nx1", 1, true, 'o'), 'o'},
      {"of another system", Header(2, true) + Record("D:\\data\\T.nx1", 1, true, 'o'), 'o'},
      {"of a table that was new", Header(2, true) + Record("/db/t.nx1", 0, true, '\0'), 'x'},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const RecordingFileSystem system({{"/db/", {}},
                                      {"/old/", {}},
                                      {"/db/t.nx1", Filled(2 * kBlock, '.')},
                                      {"/old/t.nx1", Filled(2 * kBlock, '.')},
                                      {"/db/1.N$2", AsFile(c.journal)},
                                      {"/db/2.n$2", AsFile(Header(2, false))}});
    EXPECT_EQ(CodeOf([] { Tnx1xJournalEngine::Check("/db"); }), c.code);
    const Disk disk = system.Now();
    EXPECT_EQ(disk.contains("/db/1.n$2"), c.stays);
    EXPECT_FALSE(disk.contains("/db/2.n$2"));  // the others had their turn
    EXPECT_EQ(disk.at("/old/t.nx1"), Filled(2 * kBlock, '.'));
    const auto table = disk.find("/db/t.nx1");
    EXPECT_EQ(table == disk.end() ? std::byte{'x'} : table->second[kBlock], std::byte(c.block));
  }
  const RecordingFileSystem system(Disk{{"/db/", {}}});
  EXPECT_EQ(CodeOf([] { Tnx1xJournalEngine::Check("/none"); }), ErrorCode::kAliasDirectoryMissing);
}

// These tables may be torn once somebody has taken the journal away.
TEST(JournalRecoveryTest, NamesTheTablesOfADamagedJournal) {
  const std::string first = Record("/db/t.nx1", 1, false, 'a');
  const std::string second = Record("/db/u.nx1", 1, false, 'b');
  const std::string third = Record("D:\\db\\v.nx1", 1, false, 'c');
  const struct {
    std::string journal;
    std::string_view error;
  } cases[] = {
      {Header(9, true) + first + second + first,
       "8. It has changes of these files: t.nx1, u.nx1 ["},
      {Header(1, true) + "M" + first.substr(1) + second + third + second,
       "12. It has changes of these files: u.nx1, v.nx1, perhaps others ["},
  };
  for (const auto& c : cases) {
    const RecordingFileSystem system({{"/db/", {}}, {"/db/1.n$2", AsFile(c.journal)}});
    EXPECT_THAT([] { Tnx1xJournalEngine::Check("/db"); },
                testing::ThrowsMessage<EnxServerException>(
                    testing::HasSubstr("is damaged at " + std::string(c.error))));
  }
}

// The journals have the steps from 4 to 5 and from 5 to 6.
TEST(JournalRecoveryTest, LeavesTablesAloneThatSomebodyHasReplaced) {
  const auto file = [](const std::string& signature, char commit) {
    return AsFile(signature + "\0\0\0\0"s + commit + std::string(2 * kBlock - 9, '\0'));
  };
  const struct {
    std::vector<std::byte> table;
    std::vector<std::byte> second_file;
    bool replaced;
  } cases[] = {
      {file("NX!2", 4), file("NX!2", 4), false},
      {file("NX!2", 5), file("NX!2", 6), false},
      {file("NX!2", 3), file("NX!2", 4), true},
      {file("NX!2", 4), file("NX!2", 7), true},
      {file("NX!1", 7), file("NX!1", 7), true},
      {file("NX?2", 7), file("NX!2", 6), false},
      {{}, {}, false},
  };
  const auto journal = [](char before, char content) {
    std::string text = Header(1, true);
    for (const char* const path : {"/db/t.nx1", "/db/t.a.b", "/db/u.nx1"})
      text += Marked(Record(path, 1, false, content), before, static_cast<char>(before + 1));
    return AsFile(text);
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const RecordingFileSystem system({{"/db/", {}},
                                      {"/db/t.nx1", c.table},
                                      {"/db/t.a.b", c.second_file},
                                      {"/db/u.nx1", file("NX!2", 6)},
                                      {"/db/1.n$2", journal(4, 'm')},
                                      {"/db/2.n$2", journal(5, 'n')}});
    EXPECT_EQ(Tnx1xJournalEngine::Check("/db").empty(), !c.replaced);
    const Disk disk = system.Now();
    EXPECT_EQ(disk.size(), 4U);
    EXPECT_EQ(disk.at("/db/u.nx1")[kBlock], std::byte{'n'});
    for (const char* const path : {"/db/t.nx1", "/db/t.a.b"})
      EXPECT_EQ(disk.at(path)[kBlock], std::byte(c.replaced ? '\0' : 'n'));
  }
}

// The journals of two times, as after a whole folder was put back over one that had journals too:
// the steps from 4 to 6, and those from 8 to 10.
TEST(JournalRecoveryTest, GivesATableTheCommitsThatFollowItsOwn) {
  const auto journal = [](char before, char content) {
    return AsFile(Header(1, true) + Marked(Record("/db/t.nx1", 1, false, content), before,
                                           static_cast<char>(before + 1)));
  };
  const struct {
    char commit;
    char content;
    bool lacks_newer;
  } cases[] = {{4, 'b', true}, {5, 'b', true}, {6, 'b', true}, {8, 'd', false}, {10, 'd', false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const std::string header = "NX!2\0\0\0\0"s + c.commit;
    const RecordingFileSystem system(
        {{"/db/", {}},
         {"/db/t.nx1", AsFile(header + std::string(2 * kBlock - header.size(), '\0'))},
         {"/db/1.n$2", journal(4, 'a')},
         {"/db/2.n$2", journal(5, 'b')},
         {"/db/3.n$2", journal(8, 'c')},
         {"/db/4.n$2", journal(9, 'd')}});
    EXPECT_EQ(Tnx1xJournalEngine::Check("/db").empty(), !c.lacks_newer);
    EXPECT_EQ(system.Now().at("/db/t.nx1")[kBlock], std::byte(c.content));
  }
}

TEST(JournalRecoveryTest, AppliesJournalsByNumberAndNoneBehindOneThatFails) {
  const auto journal = [](const char* table, char content) {
    return AsFile(Header(1, true) + Record("/db/t.nx1", 1, false, content) +
                  Record(table, 1, false, content));
  };
  const RecordingFileSystem system({{"/db/", {}},
                                    {"/db/t.nx1", Filled(2 * kBlock, '.')},
                                    {"/db/9.n$2", journal("/db/u.nx1", 'a')},
                                    {"/db/10.n$2", journal("/db/t.nx1", 'b')}});
  EXPECT_EQ(CodeOf([] { Tnx1xJournalEngine::Check("/db"); }), ErrorCode::kCannotAccessFile);
  EXPECT_THROW(Tnx1xJournalEngine::CheckNothingToRecover("/db"), EnxServerException);
  FileSystem::Instance().Open("/db/u.nx1", {.create = true});
  Tnx1xJournalEngine::Check("/db");
  Tnx1xJournalEngine::CheckNothingToRecover("/db");
  EXPECT_EQ(system.Now().at("/db/t.nx1")[kBlock], std::byte{'b'});
}

// A power cut may leave flags of commits that nobody heard of, or that the tables have already.
TEST(JournalRecoveryTest, AFolderThatCanOnlyBeReadOpensUnlessACommitHasToBeFinished) {
  std::vector<std::byte> sealed;
  {
    const RecordingFileSystem system(Disk{{"/db/", {}}});
    Tnx1xJournalEngine journal("/db/17.n$2", TnxJournalKind::kAfterImages);
    JournalRecords records;
    Add(records, "/db/t.nx1", 3, false, 'n');
    const Bytes content = records.Content();
    journal.WriteAtOnce({&content, 1}, records.LastRecord(), /*durable_before=*/16);
    sealed = system.Now().at("/db/17.n$2");
  }
  std::vector<std::byte> cut = sealed;
  cut.back() = {};
  const struct {
    Disk journals;
    ErrorCode code = ErrorCode::kSuccess;
  } cases[] = {
      {{{"/db/17.n$2", sealed}}, ErrorCode::kCannotAccessFile},
      {{{"/db/17.n$2", cut}}},
      {{{"/db/18.n$2", sealed}}},  // has its new name since a checkpoint
      {{{"/db/18.n$2", sealed}, {"/db/16.n$2", {}}}, ErrorCode::kInvalidFileData},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Disk disk = c.journals;
    disk["/db/"];
    const RecordingFileSystem system(disk);
    EXPECT_EQ(CodeOf([] { Tnx1xJournalEngine::CheckNothingToRecover("/db"); }), c.code);
    EXPECT_EQ(system.Now(), disk);
  }
}

// As after a failed sync, or the end of a process: the system shows one flag, the disk has another.
TEST(JournalRecoveryTest, TellsItsProgramAndLetsItChooseTheDirection) {
  RecordingFileSystem system(
      {{"/db/", {}},
       {"/db/t.nx1", Filled(2 * kBlock, '.')},
       {"/db/1.n$2", AsFile(Header(0, true) + Record("/db/t.nx1", 1, true, 'o') +
                            Record("/db/t.nx1", 1, false, 'n'))},
       {"/db/2.n$2", AsFile(Header(2, false))},
       {"/db/3.n$2", AsFile("NXJX" + Header(2, false).substr(4) + Record("", 1, true, 'o'))},
       {"/db/4.n$2", AsFile("anything that is no journal")}});
  std::string heard;
  Tnx1xJournalEngine::SetRecoveryHook([&](JournalNotice& notice) {
    heard += fmt::format("{}:{} ", NameOf(notice.journal), static_cast<int>(notice.event));
    notice.undo = false;
  });
  Tnx1xJournalEngine::Check("/db");
  EXPECT_EQ(heard, "2.n$2:1 3.n$2:3 3.n$2:1 4.n$2:3 1.n$2:0 ");
  EXPECT_EQ(system.Now().at("/db/t.nx1")[kBlock], std::byte{'n'});

  heard.clear();
  system.Open("/db/5.n$2", {.create = true})
      ->WriteAt(0, AsFile(Header(2, true) + std::string(300, 'x')));
  EXPECT_EQ(CodeOf([] { Tnx1xJournalEngine::Check("/db"); }), ErrorCode::kInvalidFileData);
  Tnx1xJournalEngine::SetRecoveryHook({});
  EXPECT_EQ(heard, "4.n$2:3 5.n$2:2 ");
}

TEST(JournalRecoveryTest, ActsOnNoFlagThatIsNotDurable) {
  const auto journal = [](bool complete) {
    return AsFile(Header(1, complete) + Record("/db/t.nx1", 1, false, 'n'));
  };
  for (const bool shown : {true, false}) {
    RecordingFileSystem system(
        {{"/db/", {}}, {"/db/t.nx1", Filled(2 * kBlock, '.')}, {"/db/1.n$2", journal(!shown)}});
    system.FailStep(1);  // the sync of closing
    system.Open("/db/1.n$2", {})->WriteAt(0, journal(shown));
    Tnx1xJournalEngine::Check("/db");
    for (size_t cut = 0; cut <= system.Steps(); ++cut) {
      Disk disk = system.CutPower(cut, RecordingFileSystem::Unsynced::kLost);
      const bool counts = disk["/db/1.n$2"] == journal(true);
      const bool written =
          system.CutPower(cut, RecordingFileSystem::Unsynced::kKept).at("/db/t.nx1")[kBlock] ==
          std::byte{'n'};
      const bool durable = disk["/db/t.nx1"][kBlock] == std::byte{'n'};
      EXPECT_TRUE(counts || written == durable) << cut;
      EXPECT_FALSE(counts && cut == system.Steps());
    }
  }
}

// What recovery of the folder "/a" makes of a commit in "/a" and "/b".
TEST(JournalRecoveryTest, JournalsOfSeveralFoldersCountTogether) {
  enum State { kSet, kClear, kNoFile, kNoFolder };
  const struct {
    State own;
    State other;
    State own_then;
    State other_then;
    char block = '.';
    ErrorCode code = ErrorCode::kSuccess;
  } cases[] = {
      {kSet, kSet, kNoFile, kClear, 'o'},
      {kSet, kClear, kNoFile, kClear},
      {kClear, kSet, kNoFile, kClear},
      {kClear, kNoFile, kNoFile, kNoFile},
      {kClear, kNoFolder, kClear, kNoFile},
      {kSet, kNoFile, kSet, kNoFile, '.', ErrorCode::kCannotAccessFile},
      {kSet, kNoFolder, kSet, kNoFile, '.', ErrorCode::kCannotAccessFile},
  };
  const auto journal = [](State state) {
    return AsFile(Header(2, state == kSet) + Record("/a/t.nx1", 1, true, 'o') +
                  Record("/b/t.nx1", 1, true, 'o'));
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const std::vector<std::byte> table = Filled(2 * kBlock, '.');
    Disk disk{{"/a/", {}}, {"/a/t.nx1", table}, {"/a/9.n$2", journal(c.own)}};
    if (c.other != kNoFolder) disk.insert({{"/b/", {}}, {"/b/t.nx1", table}});
    if (c.other <= kClear) disk["/b/9.n$2"] = journal(c.other);
    const RecordingFileSystem system(disk);
    EXPECT_EQ(CodeOf([] { Tnx1xJournalEngine::Check("/a"); }), c.code);
    disk = system.CutPower(system.Steps(), RecordingFileSystem::Unsynced::kKept);
    const auto state = [&](const char* path) {
      return !disk.contains(path) ? kNoFile : disk[path] == journal(kSet) ? kSet : kClear;
    };
    EXPECT_EQ(state("/a/9.n$2"), c.own_then);
    EXPECT_EQ(state("/b/9.n$2"), c.other_then);
    EXPECT_EQ(disk["/a/t.nx1"][kBlock], std::byte(c.block));
    if (c.other == kNoFolder) continue;
    EXPECT_EQ(disk["/b/t.nx1"][kBlock], std::byte(c.block));
  }
}

// On the real disk, where the gap costs nothing.
TEST(JournalRecoveryTest, ReachesBlocksBehindFourGigabytes) {
  const TestFolder folder;
  constexpr uint32_t kNumber = (1u << 20) + 5;
  {
    Tnx1xJournalEngine journal(folder / "1.n$2", TnxJournalKind::kBeforeImages);
    JournalRecords records;
    Add(records, folder / "t.nx1", kNumber, true, 'a');
    Write(journal, records);
  }
  FileSystem& system = FileSystem::Instance();
  system.Open(folder / "t.nx1", {.create = true});
  Tnx1xJournalEngine::Check(folder / "");
  std::vector<std::byte> block(kBlock);
  system.Open(folder / "t.nx1", {})->ReadAt(uint64_t{kNumber} * kBlock, block);
  EXPECT_EQ(block, Filled(kBlock, 'a'));
  EXPECT_THAT(system.ListFiles(folder / ""), ElementsAre("t.nx1"));
}

}  // namespace
}  // namespace nx
