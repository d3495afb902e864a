#include "engine/storage/file/blowfish_rc4_engine.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "engine/base/error_testing.h"
#include "engine/base/hex_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using Strings = std::vector<std::string>;

// Worked out by a second program that shares nothing with this one: the header area for the
// password "žák", a block under its key, and the same block of a file without a header area.
constexpr std::string_view kHeader =
    "000102030405060708090a0b0c0d0e0f0102030405060708"
    "d54f6b77ebe0baf60b2b7f95b37ca848ee74242ae6375a37";
constexpr std::string_view kBlock =
    "4d9cb29b2f31bc8afbf93a4edfc44f2b4202da37c125fee14f87257e40bfab30"
    "1112131415161718c3c8673d91b420f1";
constexpr std::string_view kOldBlock =
    "94aacd3cc56b2e0ef2b8776403bd3e3916ecdad39609c6d965943434acb61b1f"
    "11121314151617181b76f59eca93db31";
constexpr std::string_view kText = "Novakova, 7.B: 1, 1, 2, 1, 3, 1.";

std::string Decoded(const TnxBaseEncryptionEngine& engine, std::vector<std::byte> block) {
  engine.DecodeBlock(block, 0);
  return {reinterpret_cast<const char*>(block.data()), kText.size()};
}

class BlowfishRC4EngineTest : public testing::Test {
 protected:
  auto Open(const Strings& passwords) {
    return kUserBlowfishRC4Engine.create(passwords, header_, false);
  }
  auto Create(const Strings& passwords) {
    return kUserBlowfishRC4Engine.create(passwords, header_, true);
  }

  std::vector<std::byte> header_ = hex::Read(kHeader);
};

TEST_F(BlowfishRC4EngineTest, KnownBytesAreRead) {
  const auto engine = Open({"wrong", "žák", "other"});
  EXPECT_EQ(engine->ExtractPassword(), "žák");
  EXPECT_EQ(Decoded(*engine, hex::Read(kBlock)), kText);
  EXPECT_EQ(engine->AuthenticatePassword(Strings{"x", "žák"}), kSuccess);
  for (const Strings& wrong : {Strings{}, {""}, {"Žák", "zak"}}) {
    EXPECT_EQ(CodeOf([&] { Open(wrong); }), kInvalidPassword);
    EXPECT_EQ(engine->AuthenticatePassword(wrong), kInvalidPassword);
  }

  header_.clear();
  EXPECT_EQ(Decoded(*Open({"any"}), hex::Read(kOldBlock)), kText);
}

TEST_F(BlowfishRC4EngineTest, NoByteOfABlockChangesUnnoticed) {
  const auto engine = Open({"žák"});
  for (size_t at = 0; at < kBlock.size() / 2; ++at) {
    std::vector<std::byte> block = hex::Read(kBlock);
    block[at] ^= std::byte{1};
    EXPECT_EQ(CodeOf([&] { Decoded(*engine, block); }), kCorruptFile) << at;
  }
}

TEST_F(BlowfishRC4EngineTest, EachWriteAndEachFileLooksDifferent) {
  std::vector<std::byte> plain(kBlock.size() / 2);
  std::ranges::copy(std::as_bytes(std::span(kText)), plain.begin());
  std::vector<std::byte> first = plain;
  std::vector<std::byte> second = plain;
  const auto engine = Create({"one"});
  engine->CodeBlock(plain, first, 0);
  engine->CodeBlock(plain, second, 0);
  EXPECT_NE(first, second);
  EXPECT_EQ(Decoded(*Open({"one"}), second), kText);
  EXPECT_EQ(CodeOf([&] { Decoded(*Create({"one"}), first); }), kCorruptFile);
  EXPECT_EQ(CodeOf([&] { Create({"one", "two"}); }), kInvalidParameter);
}

TEST_F(BlowfishRC4EngineTest, WithoutAPasswordTheBuiltInKeyOfItsKindOpensTheFile) {
  Open({"žák"})->ChangePassword(header_, "");
  const auto engine = Open({"žák"});
  EXPECT_EQ(Decoded(*engine, hex::Read(kBlock)), kText);
  EXPECT_EQ(engine->ExtractPassword(), "");
  EXPECT_EQ(engine->AuthenticatePassword(Strings{"any"}), kSuccess);
  EXPECT_EQ(CodeOf([&] { kServerBlowfishRC4Engine.create({}, header_, false); }), kInvalidPassword);
}

// The files have no names any more, but the process still has them open.
std::string ContentOfNamelessFiles(const TestFolder& folder) {
  std::ostringstream content;
  for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code gone;
    if (std::filesystem::read_symlink(open, gone).string().starts_with(folder / ""))
      content << std::ifstream(open.path()).rdbuf();
  }
  return content.str();
}

TEST_F(BlowfishRC4EngineTest, ANewPasswordHasOnlyLettersOfTheCodePage) {
  EXPECT_EQ(CodeOf([&] { Create({"пароль"}); }), kInvalidPassword);
  // Files that have such a password still open with it, and their copies get one that will do.
  Create({"??????"});
  EXPECT_EQ(Open({"пароль"})->ExtractPassword(), "??????");
}

TEST(EncryptedBlocksTest, TemporaryStorageShowsNoneOfThem) {
  TnxBaseEncryptionEngine::Register(kUserBlowfishRC4Engine);
  for (const std::string engine : {"", "nx1xDefault"}) {
    const TestFolder folder;
    TnxBufferManager manager(folder / "");
    manager.Cache().SetBudget(16 * 4096);
    TestTable table(manager, "/memory/t",
                    {.attributes = nxfaTemporary, .encryption_engine = engine});
    manager.SetTempStoreSize(1);
    TestTransaction transaction(manager);
    std::vector<TnxBlockNumber> numbers;
    for (BlockScope scope; numbers.size() < 100; scope.Renew()) {
      const auto block = table.access.GetNewBlock(transaction, 1, BlockSignature("TEST"));
      std::ranges::copy(std::as_bytes(std::span(kText)), block.bytes.begin() + 100);
      numbers.push_back(block.number);
    }
    transaction.Commit();

    ASSERT_GT(manager.TempStorage().InUse(), 0u);
    EXPECT_EQ(ContentOfNamelessFiles(folder).find(kText) != std::string::npos, engine.empty());
    for (const TnxBlockNumber number : numbers) {
      const BlockScope scope;
      ASSERT_EQ(Load<char>(table.access.GetBlock(nullptr, number, 1), 100), kText[0]);
    }
  }
}

}  // namespace
}  // namespace nx
