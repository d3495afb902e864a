#include "engine/storage/journal/journal.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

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

TEST(JournalTest, HoldsBlocksAsTheTablesHaveThem) {
  RecordingFileSystem system(Disk{{"/db/", {}}});
  Tnx1xJournalEngine journal("/db/17.n$2", TnxJournalKind::kBothImages);
  journal.PrepareJournal();
  journal.AddBlock("/db/č.nx1", 3, TnxBlockSize::nxbs4k, true, Filled(kBlock, 'a'));
  journal.AddBlock("/db/č.nx1", 3, TnxBlockSize::nxbs4k, false, Filled(kBlock, 'b'));
  journal.FinalizeJournal();
  const std::string records = Record("/db/\xE8.nx1", 3, true, 'a') +  // in code page 1250
                              Record("/db/\xE8.nx1", 3, false, 'b');
  EXPECT_EQ(system.Now().at("/db/17.n$2"), AsFile(Header(0, true) + records));
  journal.Invalidate();
  EXPECT_EQ(system.Now().at("/db/17.n$2"), AsFile(Header(0, false) + records));

  // The next commit has less to say.
  journal.PrepareJournal();
  journal.AddBlock("/db/t.nx1", 0, TnxBlockSize::nxbs4k, true, Filled(kBlock, 'c'));
  journal.FinalizeJournal();
  EXPECT_EQ(system.Now().at("/db/17.n$2"),
            AsFile(Header(0, true) + Record("/db/t.nx1", 0, true, 'c')));
}

TEST(JournalTest, RefusesPathsThatItCantHold) {
  const RecordingFileSystem system(Disk{{"/db/", {}}});
  Tnx1xJournalEngine journal("/db/1.n$2", TnxJournalKind::kBeforeImages);
  journal.PrepareJournal();
  for (const std::string& path : {"/" + std::string(255, 'x'), std::string("/db/日本.nx1")})
    EXPECT_EQ(
        CodeOf([&] { journal.AddBlock(path, 0, TnxBlockSize::nxbs4k, true, Filled(kBlock, 'a')); }),
        ErrorCode::kWriteFailure);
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

TEST(JournalRecoveryTest, JournalsOfSeveralFoldersCountTogether) {
  const auto journal = [](bool complete) {
    return AsFile(Header(2, complete) + Record("/a/t.nx1", 1, true, 'o') +
                  Record("/b/t.nx1", 1, true, 'o'));
  };
  for (const bool other_complete : {true, false}) {
    const RecordingFileSystem system({{"/a/", {}},
                                      {"/b/", {}},
                                      {"/a/t.nx1", Filled(2 * kBlock, '.')},
                                      {"/b/t.nx1", Filled(2 * kBlock, '.')},
                                      {"/a/9.n$2", journal(true)},
                                      {"/b/9.n$2", journal(other_complete)}});
    Tnx1xJournalEngine::Check("/a");
    Tnx1xJournalEngine::Check("/b");
    const Disk disk = system.Now();
    for (const char* const table : {"/a/t.nx1", "/b/t.nx1"})
      EXPECT_EQ(disk.at(table)[kBlock], std::byte(other_complete ? 'o' : '.'));
    EXPECT_FALSE(disk.contains("/a/9.n$2") || disk.contains("/b/9.n$2"));
  }
}

// On the real disk, where the gap costs nothing.
TEST(JournalRecoveryTest, ReachesBlocksBehindFourGigabytes) {
  const TestFolder folder;
  constexpr uint32_t kNumber = (1u << 20) + 5;
  {
    Tnx1xJournalEngine journal(folder / "1.n$2", TnxJournalKind::kBeforeImages);
    journal.PrepareJournal();
    journal.AddBlock(folder / "t.nx1", kNumber, TnxBlockSize::nxbs4k, true, Filled(kBlock, 'a'));
    journal.FinalizeJournal();
    journal.Abandon();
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
