/*
 * Tests table files, where the disk matters on a RecordingFileSystem, whose Now() gives the bytes
 * on the disk to compare with what the blocks say. The encryption test writes one file through a
 * toy cipher and opens it again with right and wrong passwords. Others follow how a file grows,
 * what IterateBlocks hands out and how client names become paths. A file is opened before its
 * header is added or read, and blocks are used inside a BlockScope.
 */
#include "engine/storage/file/base_file.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

constexpr uint32_t kSignature = BlockSignature("TEST");
constexpr int32_t kOwner = 7;
const std::string kTable = "/db/t.nx1";

// Turns every byte over and seals the block with its randomizer.
class TestCipher final : public TnxBaseEncryptionEngine {
 public:
  static constexpr std::string_view kName = "turned";
  static const Class kClass;

  explicit TestCipher(std::string password) : password_(std::move(password)) {}

  // The randomizer overwrites the last 4 coded bytes. That loses no content because the class
  // reserves 4 bytes per block for it.
  void CodeBlock(Bytes block, MutableBytes coded, uint32_t randomizer) const override {
    std::ranges::transform(block, coded.begin(), [](std::byte b) { return ~b; });
    Store<uint32_t>(coded, coded.size() - 4, randomizer);
  }
  // Compares the seal before changing anything, so a block with another randomizer throws and
  // stays as it was. The last 4 bytes are turned over too and mean nothing afterwards.
  void DecodeBlock(MutableBytes block, uint32_t randomizer) const override {
    if (Load<uint32_t>(block, block.size() - 4) != randomizer)
      throw EnxBaseException(ErrorCode::kCorruptFile);
    std::ranges::transform(block, block.begin(), [](std::byte b) { return ~b; });
  }
  // Accepts whatever it is given; a wrong password already fails in `create`.
  [[nodiscard]] ErrorCode AuthenticatePassword(Passwords) const override {
    return ErrorCode::kSuccess;
  }
  [[nodiscard]] std::string ExtractPassword() const override { return password_; }
  // Writes the header bytes only and leaves password_ alone until PasswordCommitted, so a rollback
  // has nothing to undo here. The header area must be at least as long as the password.
  void ChangePassword(MutableBytes header, std::string_view new_password) const override {
    std::ranges::copy(std::as_bytes(std::span(new_password)), header.begin());
  }
  void PasswordCommitted(std::string password) noexcept override {
    password_ = std::move(password);
  }

 private:
  std::string password_;
};

// The 3 header bytes hold a password of exactly 3 characters: std::ranges::equal is false for
// ranges of different length, so a shorter one would be refused when the file is opened again.
const TestCipher::Class TestCipher::kClass = {
    .name = TestCipher::kName,
    .reserved_space_per_block = 4,
    .reserved_header_space = 3,
    .create = [](Passwords passwords, MutableBytes header,
                 bool creating) -> std::unique_ptr<TnxBaseEncryptionEngine> {
      auto cipher = std::make_unique<TestCipher>(passwords[0]);
      if (creating) {
        cipher->ChangePassword(header, passwords[0]);
      } else if (!std::ranges::equal(std::as_bytes(std::span(passwords[0])), header)) {
        throw EnxBaseException(ErrorCode::kInvalidPassword);
      }
      return cipher;
    }};

TEST(EncryptedFileTest, OnlyBlock0IsReadable) {
  // The static runs its lambda once per process, so the cipher is registered a single time even if
  // the test is repeated.
  static const bool registered = [] {
    TnxBaseEncryptionEngine::Register(TestCipher::kClass);
    return true;
  }();
  ASSERT_TRUE(registered);
  RecordingFileSystem system(Disk{{"/db/", {}}});
  TnxBaseTransactionMgr transactions("/db/");
  // Every call has its own manager and file, so blocks can't come from the cache of an earlier
  // call. The transaction is declared last and therefore destroyed first, while file and manager
  // still exist.
  const auto use = [&](bool create, const std::string& password, auto operation) {
    TnxBufferManager manager("/tmp");
    TnxBaseFile file(manager, kTable,
                     {.transactions = &transactions, .encryption_engine = "turned"});
    TnxBlockAccess access(file);
    const BlockScope scope;
    file.OpenFile(TnxOpenMode::omReadWrite, TnxShareMode::smExclusive, false, create);
    TestTransaction transaction(manager, {.fail_safe = true});
    if (create) {
      file.AddHeader(transaction, {&password, 1}, table_header::kFormat2);
    } else {
      EXPECT_FALSE(file.ReadHeader({&password, 1}));
    }
    operation(access, transaction);
    transaction.Commit();
  };
  use(true, "abc", [](TnxBlockAccess& access, TestTransaction& transaction) {
    for (uint32_t i = 1; i <= 50; ++i) {  // enough for several threads
      const auto block = access.GetNewBlock(transaction, kOwner, kSignature);
      std::ranges::fill(block.bytes.subspan(16), static_cast<std::byte>(i));
    }
    // 4096 less 4 bytes for the cipher's randomizer and 4 for the owner ID behind the usable
    // bytes.
    EXPECT_EQ(access.UsableBlockSize(), 4088u);
  });
  const Disk disk = system.Now();
  for (uint32_t i = 1; i <= 50; ++i) {
    // Block 3 begins at byte 12288. Its signature stands there turned over, its last 4 bytes hold
    // 12288 as the randomizer, and its content byte 3 is stored as 252.
    EXPECT_EQ(Load<uint32_t>(disk.at(kTable), i * 4096), ~kSignature);
    EXPECT_EQ(Load<uint32_t>(disk.at(kTable), i * 4096 + 4092), i * 4096);
    EXPECT_EQ(Load<uint8_t>(disk.at(kTable), i * 4096 + 4000), static_cast<uint8_t>(~i));
  }
  // Throws in ReadHeader, so neither the operation nor the commit is reached.
  EXPECT_EQ(CodeOf([&] { use(false, "abd", [](auto&, auto&) {}); }), ErrorCode::kInvalidPassword);
  use(false, "abc", [](TnxBlockAccess& access, TestTransaction& transaction) {
    for (uint32_t i = 1; i <= 50; ++i)
      EXPECT_EQ(Load<uint8_t>(access.GetBlock(nullptr, i, kOwner), 4000), i);
    // Reaches the disk with the commit at the end of `use`; the next call needs the new password.
    access.ChangePassword(transaction, "xyz");
  });
  use(false, "xyz", [](auto&, auto&) {});
}

TEST(BaseFileTest, GrowsInSteps) {
  RecordingFileSystem system(Disk{{"/db/", {}}});
  TnxBufferManager manager("/tmp");
  TestTable table(manager, kTable);
  const BlockScope scope;
  // Takes blocks until last_block + 1 are used, block 0 included. UsedBlocks must be asked with
  // the transaction, since the committed count doesn't move while the loop runs.
  const auto blocks_with = [&](uint32_t last_block) {
    TestTransaction transaction(manager);
    while (table.file.Blocks().UsedBlocks(&transaction) <= last_block)
      table.access.GetNewBlock(transaction, kOwner, kSignature);
    transaction.Commit();
    EXPECT_EQ(system.Now().at(kTable).size(), table.file.PhysicalBlockCount() * 4096u);
    return table.file.PhysicalBlockCount();
  };
  EXPECT_EQ(blocks_with(0), 4u);
  EXPECT_EQ(blocks_with(3), 4u);
  EXPECT_EQ(blocks_with(4), 5u);
  EXPECT_EQ(blocks_with(29), 30u);
  EXPECT_EQ(blocks_with(40), 44u);
  table.file.SetGrowth(100, 16);
  // 45 blocks no longer fit into 44, and the file jumps to 101, one more than the new initial
  // size. When 102 are needed it grows to 112, the next multiple of 16.
  EXPECT_EQ(blocks_with(44), 101u);
  EXPECT_EQ(blocks_with(101), 112u);
}

TEST(BaseFileTest, RecoveryMeetsEveryBlockOnTheDisk) {
  Disk disk;
  {
    RecordingFileSystem system(Disk{{"/db/", {}}});
    TnxBufferManager manager("/tmp");
    TestTable table(manager, kTable);
    disk = system.Now();
  }
  // Three whole blocks and a rest of 100 bytes, which must not count as a block.
  disk.at(kTable).resize(3 * 4096 + 100);
  RecordingFileSystem system(disk);
  TnxBufferManager manager("/tmp");
  TestTable table(manager, kTable);
  std::vector<size_t> sizes;
  const auto meet = [&](TnxBlockNumber number, Bytes block) {
    // `sizes` has one entry per earlier call, so its length is the number due next: blocks come in
    // order from 0.
    EXPECT_EQ(number, sizes.size());
    sizes.push_back(block.size());
    return number == 1 ? TnxBlockIteratorResult::birStop : TnxBlockIteratorResult::birContinue;
  };
  EXPECT_EQ(table.file.IterateBlocks(meet), TnxBlockIteratorResult::birStop);
  EXPECT_THAT(sizes, testing::ElementsAre(4096, 4096));
  EXPECT_EQ(table.file.PhysicalBlockCount(), 3u);
}

TEST(BaseFileTest, NamesOfClientsLeadToTheTablesFolder) {
  TnxBufferManager manager("/tmp");
  const TnxBaseFile file(manager, "/db/t.nx1", {});
  // Spaces around the name are dropped. The last name below starts with a separator, so it counts
  // as a full path and keeps both slashes.
  EXPECT_EQ(file.ExpandRelativeFileName(" pictures\\a.png "), "/db/pictures/a.png");
  EXPECT_EQ(file.ExpandRelativeFileName("/x/a.png"), "/x/a.png");
  EXPECT_EQ(file.ExpandRelativeFileName("\\\\server\\a.png"), "//server/a.png");
}

TEST(BufferManagerTest, StatisticsHaveTheirCaptions) {
  const auto lines = TnxBufferManager::GetStatsStatic();
  ASSERT_EQ(lines.size(), 16u);
  EXPECT_THAT(lines[1], testing::Pair("Block Cache Available", "0 kbyte"));
  // The space at the end belongs to the caption; the comparison is exact.
  EXPECT_THAT(lines[4], testing::Pair("Block Cache Hit ", "0"));
}

}  // namespace
}  // namespace nx
