#include "engine/storage/disk/file_system_testing.h"

#include <gtest/gtest.h>

#include <set>

namespace nx {
namespace {

using enum RecordingFileSystem::Unsynced;

constexpr FileSystem::OpenOptions kNew = {.create = true};

std::vector<std::byte> Filled(size_t size, int with) {
  return std::vector<std::byte>(size, static_cast<std::byte>(with));
}

// A proof by this file system is worth what it takes away at a power cut.
TEST(RecordingFileSystemTest, OnlyWhatWasSyncedIsCertain) {
  RecordingFileSystem system({{"/db/", {}}, {"/db/old", Filled(1024, 1)}});
  const auto old = system.Open("/db/old", {});
  old->WriteAt(0, Filled(1024, 2));
  old->Sync();
  old->WriteAt(0, Filled(1024, 3));
  const auto fresh = system.Open("/db/new", kNew);
  fresh->WriteAt(0, Filled(512, 4));
  fresh->Sync();
  system.RenameFileOrRaise("/db/old", "/db/other");

  EXPECT_EQ(system.CutPower(1, kLost), (Disk{{"/db/", {}}, {"/db/old", Filled(1024, 1)}}));
  const size_t cut = system.Steps();
  EXPECT_EQ(system.CutPower(cut, kLost), (Disk{{"/db/", {}}, {"/db/old", Filled(1024, 2)}}));
  const Disk whole{{"/db/", {}}, {"/db/new", Filled(512, 4)}, {"/db/other", Filled(1024, 3)}};
  EXPECT_EQ(system.CutPower(cut, kKept), whole);

  system.SyncFolder("/db");
  old->Sync();
  EXPECT_EQ(system.CutPower(system.Steps(), kLost), whole);
}

TEST(RecordingFileSystemTest, TornWritesKeepAnySectors) {
  RecordingFileSystem system({{"/db/", {}}, {"/db/t", Filled(1024, 1)}});
  const auto file = system.Open("/db/t", {});
  file->WriteAt(256, Filled(512, 2));  // touches two sectors
  std::set<std::pair<std::byte, std::byte>> seen;
  for (uint64_t seed = 0; seed < 50; ++seed) {
    const Disk disk = system.CutPower(1, kTorn, seed);
    const auto& content = disk.at("/db/t");
    EXPECT_EQ(content[255], std::byte{1});
    EXPECT_EQ(content[256], content[511]);
    EXPECT_EQ(content[512], content[767]);
    seen.emplace(content[256], content[512]);
  }
  EXPECT_EQ(seen.size(), 4u);
}

TEST(RecordingFileSystemTest, AFailedSyncForgetsWhatIsNotWrittenAgain) {
  RecordingFileSystem system({{"/db/", {}}, {"/db/t", Filled(1024, 1)}});
  const auto file = system.Open("/db/t", {});
  file->WriteAt(0, Filled(1024, 2));
  system.FailStep(system.Steps());
  EXPECT_THROW(file->Sync(), EnxBaseFileException);
  file->WriteAt(0, Filled(512, 3));
  file->Sync();
  std::vector<std::byte> expected = Filled(512, 3);
  expected.resize(1024, std::byte{1});
  EXPECT_EQ(system.CutPower(system.Steps(), kLost).at("/db/t"), expected);
}

}  // namespace
}  // namespace nx
