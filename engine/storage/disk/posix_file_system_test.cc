#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "engine/base/error_testing.h"
#include "engine/base/failing_memory_testing.h"
#include "engine/storage/disk/file_fault.h"
#include "engine/storage/disk/file_system_testing.h"

namespace nx {
namespace {

using testing::UnorderedElementsAre;
using enum TnxOpenMode;
using enum TnxShareMode;

constexpr FileSystem::OpenOptions kNew = {.create = true};

class PosixFileSystemTest : public testing::Test {
 protected:
  void Touch(std::string_view name) const { std::ofstream(folder_ / name) << name; }

  TestFolder folder_;
  FileSystem& system_ = FileSystem::Instance();
};

TEST_F(PosixFileSystemTest, ReadsAndWritesAnyNumberOfPiecesAtTheirPlace) {
  const auto file = system_.Open(folder_ / "t", kNew);
  std::vector<std::byte> all(1000);
  for (size_t i = 0; i < all.size(); ++i) all[i] = static_cast<std::byte>(i % 251);
  std::vector<Bytes> pieces(all.size() + 2);
  for (size_t i = 0; i < all.size(); ++i) pieces[i + 1] = Bytes(all).subspan(i, 1);
  file->WriteAt(5000, pieces);
  EXPECT_EQ(file->Size(), 6000u);

  std::vector<std::byte> read(1500);
  EXPECT_EQ(file->ReadAt(5000, read), 1000u);
  read.resize(1000);
  EXPECT_EQ(read, all);
  EXPECT_EQ(file->ReadAt(6000, read), 0u);
  EXPECT_EQ(file->ReadAt(4999, MutableBytes(read).first(1)), 1u);
  EXPECT_EQ(read[0], std::byte{0});
}

TEST_F(PosixFileSystemTest, TakesSpaceOrLeavesTheFileAsItWas) {
  const auto file = system_.Open(folder_ / "t", kNew);
  file->Allocate(100'000);
  EXPECT_EQ(file->Size(), 100'000u);
  struct stat status;
  ASSERT_EQ(stat((folder_ / "t").c_str(), &status), 0);
  EXPECT_GE(status.st_blocks * 512, 100'000);
  file->Allocate(50'000);
  EXPECT_EQ(CodeOf([&] { file->Allocate(uint64_t{1} << 62); }), ErrorCode::kTableFull);
  EXPECT_EQ(file->Size(), 100'000u);
}

TEST_F(PosixFileSystemTest, KeepsOpensApartThatDontAgree) {
  Touch("t");
  const struct {
    TnxOpenMode mode;
    TnxShareMode share;
    TnxOpenMode other_mode;
    TnxShareMode other_share;
    bool agree;
  } cases[] = {
      {omReadWrite, smShared, omReadWrite, smShared, true},
      {omReadWrite, smShareRead, omReadOnly, smShared, true},
      {omReadOnly, smShareRead, omReadOnly, smShareRead, true},
      {omReadWrite, smExclusive, omReadOnly, smShared, false},
      {omReadWrite, smShareRead, omWriteOnly, smShared, false},
      {omReadWrite, smShareRead, omReadOnly, smShareRead, false},
      {omReadOnly, smExclusive, omReadOnly, smExclusive, false},
  };
  for (const auto& c : cases) {
    const auto open = [&](TnxOpenMode mode, TnxShareMode share) {
      return system_.Open(folder_ / "t", {.mode = mode, .share = share});
    };
    const auto expected = c.agree ? ErrorCode::kSuccess : ErrorCode::kCannotAccessFile;
    {
      const auto file = open(c.mode, c.share);
      EXPECT_EQ(CodeOf([&] { open(c.other_mode, c.other_share); }), expected);
    }
    const auto other = open(c.other_mode, c.other_share);
    EXPECT_EQ(CodeOf([&] { open(c.mode, c.share); }), expected);
  }
}

TEST_F(PosixFileSystemTest, FindsNamesWithoutRegardToCase) {
  std::filesystem::create_directory(folder_ / "Škola");
  Touch("Škola/Žáci.nx1");
  Touch("Škola/b");
  Touch("Škola/B");
  const struct {
    std::string asked;
    std::optional<std::string> found;
  } cases[] = {
      {"šKOLA/žÁCI.NX1", "Škola/Žáci.nx1"},
      {"ŠKOLA/b", "Škola/b"},
      {"škola/zaci.nx1", std::nullopt},
      {"none/b", std::nullopt},
  };
  for (const auto& c : cases) {
    const auto found = system_.FindName(folder_ / c.asked);
    EXPECT_EQ(found, c.found ? std::optional(folder_ / *c.found) : std::nullopt) << c.asked;
  }
  EXPECT_EQ(CodeOf([&] { system_.Open(folder_ / "škola/žáci.nx1", kNew); }),
            ErrorCode::kCannotAccessFile);
  EXPECT_TRUE(system_.FolderExists(folder_ / "ŠKOLA"));

  system_.RenameFileOrRaise(folder_ / "škola/žáci.nx1", folder_ / "škola/ŽÁCI.nx1");
  EXPECT_EQ(
      CodeOf([&] { system_.RenameFileOrRaise(folder_ / "škola/b", folder_ / "škola/žáci.NX1"); }),
      ErrorCode::kFileRenameFailed);
  system_.ReplaceFileOrRaise(folder_ / "škola/b", folder_ / "škola/žáci.NX1");
  EXPECT_THAT(system_.ListFiles(folder_ / "škola"), UnorderedElementsAre("ŽÁCI.nx1", "B"));
  system_.DeleteFileOrRaise(folder_ / "škola/B");
  EXPECT_EQ(CodeOf([&] { system_.DeleteFileOrRaise(folder_ / "škola/B"); }),
            ErrorCode::kFileDeleteFailed);
}

TEST_F(PosixFileSystemTest, FindsANewFileWhoseNameWasMissing) {
  const auto asked_until = std::chrono::steady_clock::now() + std::chrono::milliseconds(100);
  while (std::chrono::steady_clock::now() < asked_until)
    ASSERT_EQ(system_.FindName(folder_ / "marks"), std::nullopt);
  Touch("Marks");
  EXPECT_EQ(system_.FindName(folder_ / "marks"), folder_ / "Marks");
}

// With no descriptor left no folder can be listed.
TEST_F(PosixFileSystemTest, ANameThatCannotBeLookedForIsNotAbsent) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP()
      << "The sanitizer checks the types of objects through a pipe, which needs descriptors";
#endif
  Touch("t");
  const auto journal = system_.Open(folder_ / "j", kNew);
  const std::string other_case = folder_ / "T";
  const std::string none = folder_ / "none";
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  const rlimit no_more = {0, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &no_more);
  const std::function<void()> looks[] = {
      [&] { (void)system_.FindName(other_case); }, [&] { (void)system_.FolderExists(none); },
      [&] { (void)system_.Status(none); },         [&] { (void)system_.ListFiles(folder_ / ""); },
      [&] { (void)journal->HasName(other_case); }, [&] { system_.Open(folder_ / "t", {}); }};
  std::vector<FileFault> faults;
  for (const auto& look : looks) {
    try {
      look();
    } catch (const EnxServerException& failure) {
      faults.push_back(FaultOf(failure));
    }
  }
  setrlimit(RLIMIT_NOFILE, &usual);
  EXPECT_EQ(faults, std::vector(std::size(looks), FileFault::kNoDescriptors));
  EXPECT_FALSE(system_.FolderExists(folder_ / "t/below"));
}

TEST_F(PosixFileSystemTest, MakesFoldersAndTellsWhatFilesAreLike) {
  system_.CreateFolder(folder_ / "Škola/a");
  system_.CreateFolder(folder_ / "škola/A/b/");
  Touch("Škola/a/b/t");
  EXPECT_EQ(CodeOf([&] { system_.CreateFolder(folder_ / "Škola/a/b/t"); }),
            ErrorCode::kCannotAccessDirectory);

  const timespec times[] = {{1000, 0}, {2000, 0}};
  ASSERT_EQ(utimensat(AT_FDCWD, (folder_ / "Škola/a/b/t").c_str(), times, 0), 0);
  const auto status = system_.Status(folder_ / "škola/a/b/T");
  ASSERT_TRUE(status);
  EXPECT_EQ(status->size, 12u);
  EXPECT_EQ(status->modified.time_since_epoch().count(), 2000);
  EXPECT_FALSE(system_.Status(folder_ / "Škola/a"));
}

TEST_F(PosixFileSystemTest, AnOpenFileNoticesThatItsNameIsGone) {
  const auto file = system_.Open(folder_ / "t", kNew);
  EXPECT_TRUE(file->HasName(folder_ / "T"));
  system_.RenameFileOrRaise(folder_ / "t", folder_ / "u");
  EXPECT_FALSE(file->HasName(folder_ / "t"));
  Touch("t");
  EXPECT_FALSE(file->HasName(folder_ / "t"));
}

TEST_F(PosixFileSystemTest, ASearchWithoutMemoryFailsAndEndsNothing) {
  for (const std::string_view name : {"a", "t", "z"}) Touch(name);
  for (size_t allocation = 0;; ++allocation) {
    const FailingMemory memory(allocation);
    try {
      EXPECT_EQ(system_.FindName(folder_ / "T"), folder_ / "t");
      EXPECT_EQ(system_.ListFiles(folder_ / "").size(), 3u);
    } catch (const std::bad_alloc&) {
    }
    if (!FailingMemory::HasFailed()) break;
  }
}

TEST_F(PosixFileSystemTest, AnOpenFileNoticesWhatOthersWriteIntoIt) {
  const auto file = system_.Open(folder_ / "t", kNew);
  for (int i = 0; i < 2; ++i) {
    file->WriteAt(0, std::vector<std::byte>(10));
    EXPECT_TRUE(file->IsUntouched(folder_ / "t"));
    file->Sync();
    EXPECT_TRUE(file->IsUntouched(folder_ / "t"));
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // a tick of the system's clock
  Touch("t");
  EXPECT_FALSE(file->IsUntouched(folder_ / "t"));
}

// The time of change moves when a write begins. Whoever asks then must not take it for somebody
// else's, since the table would be opened anew.
TEST_F(PosixFileSystemTest, AnOpenFileKnowsItsOwnWriteBeforeThatIsOver) {
  const auto file = system_.Open(folder_ / "t", kNew);
  const std::vector<std::byte> content(8 << 20);
  for (int i = 0; i < 3; ++i) {
    file->WriteAt(0, content);
    file->Sync();
    std::atomic<bool> written = false;
    std::jthread writer([&] {
      file->WriteAt(0, content);
      written = true;
    });
    while (!written) ASSERT_TRUE(file->IsUntouched(folder_ / "t"));
  }
}

// The system takes the first part of such a write without a complaint.
TEST_F(PosixFileSystemTest, AWriteThatFitsOnlyInPartFails) {
  const auto file = system_.Open(folder_ / "t", kNew);
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
  const rlimit small = {1000, usual.rlim_max};
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
  const ErrorCode code = CodeOf([&] { file->WriteAt(0, std::vector<std::byte>(1500)); });
  setrlimit(RLIMIT_FSIZE, &usual);
  std::signal(SIGXFSZ, handler);
  EXPECT_EQ(code, ErrorCode::kTableFull);
  EXPECT_EQ(file->Size(), 1000u);
}

TEST_F(PosixFileSystemTest, TellsFoldersApart) {
  std::filesystem::create_directories(folder_ / "a/b");
  std::filesystem::create_directory_symlink(folder_ / "a", folder_ / "link");
  const std::string b = system_.CanonicalFolder(folder_ / "a/b");
  EXPECT_THAT(b, testing::EndsWith("/a/b/"));
  for (const char* name : {"a/b/", "A//./b", "link/b", "a/b/../B"})
    EXPECT_EQ(system_.CanonicalFolder(folder_ / name), b) << name;
  EXPECT_EQ(system_.CanonicalFolder(folder_ / "link/none"),
            system_.CanonicalFolder(folder_ / "a/none"));
}

TEST_F(PosixFileSystemTest, OpensProtectedFilesForReading) {
  Touch("t");
  chmod((folder_ / "t").c_str(), 0444);
  const auto file = system_.Open(folder_ / "t", {});
  EXPECT_EQ(file->Mode(), omReadOnly);
  EXPECT_EQ(CodeOf([&] { file->SetSize(0); }), ErrorCode::kWriteFailure);
  try {
    file->WriteAt(0, std::as_bytes(std::span("x")));
    ADD_FAILURE();
  } catch (const EnxBaseException& failure) {
    EXPECT_EQ(FaultOf(failure), FileFault::kReadOnly) << failure.what();
  }
}

// So that a tool that root runs once locks nobody out.
TEST_F(PosixFileSystemTest, KeepsWhoMayUseAFile) {
  constexpr uid_t kOwner = 1234;
  constexpr gid_t kGroup = 5678;
  const bool is_root = geteuid() == 0;
  Touch("old");
  Touch("new");
  ASSERT_EQ(chmod((folder_ / "old").c_str(), 0604), 0);
  if (is_root) {
    ASSERT_EQ(chown((folder_ / "old").c_str(), kOwner, kGroup), 0);
    ASSERT_EQ(chown((folder_ / "").c_str(), kOwner, kGroup), 0);
  }
  system_.ReplaceFileOrRaise(folder_ / "new", folder_ / "old");
  system_.Open(folder_ / "more", kNew);

  struct stat status;
  ASSERT_EQ(stat((folder_ / "old").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & ACCESSPERMS, 0604u);
  for (const char* const name : {"old", "more"}) {
    ASSERT_EQ(stat((folder_ / name).c_str(), &status), 0);
    EXPECT_EQ(status.st_uid, is_root ? kOwner : geteuid());
    EXPECT_EQ(status.st_gid, is_root ? kGroup : getegid());
  }
}

TEST_F(PosixFileSystemTest, WaitsForNoPipe) {
  ASSERT_EQ(mkfifo((folder_ / "t").c_str(), 0600), 0);
  const auto file = system_.Open(folder_ / "t", {.mode = omReadOnly, .share = smShared});
  std::vector<std::byte> read(1);
  EXPECT_EQ(CodeOf([&] { file->ReadAt(0, read); }), ErrorCode::kReadFailure);
}

TEST_F(PosixFileSystemTest, TemporaryFilesHaveNoName) {
  const auto file = system_.Open(folder_ / "t", {.create = true, .temporary = true});
  EXPECT_TRUE(system_.ListFiles(folder_ / "").empty());
  file->SetSize(10);
  EXPECT_EQ(file->Size(), 10u);
}

TEST_F(PosixFileSystemTest, FailuresNameTheFileAndTheReason) {
  try {
    system_.Open(folder_ / "none", {});
    FAIL();
  } catch (const EnxBaseFileException& e) {
    EXPECT_EQ(e.OSError(), static_cast<uint32_t>(ENOENT));
    EXPECT_EQ(e.ErrorString(), fmt::format("INTERNAL: File could not be opened [{}, error 2, No "
                                           "such file or directory]",
                                           folder_ / "none"));
  }
}

}  // namespace
}  // namespace nx
