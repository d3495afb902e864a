/*
 * Tests the stream engine on a table in memory, both through its public calls and by looking at
 * the raw words of its blocks. The fixture creates the engine, commits, and opens it again as for
 * an existing file. The tests then compare the block layout with exact values, run random writes
 * and deletes against a map that serves as model, and overwrite single words to see that damaged
 * chains throw.
 */
#include "engine/storage/table/stream_engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>
#include <random>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

using testing::ElementsAre;

// The same seed gives the same bytes, so a test can build the expected content again instead of
// keeping it.
std::vector<std::byte> Content(size_t size, uint32_t seed) {
  std::mt19937 random(seed);
  std::vector<std::byte> content(size);
  for (std::byte& byte : content) byte = static_cast<std::byte>(random());
  return content;
}

class StreamEngineTest : public testing::Test {
 protected:
  StreamEngineTest() {
    const TnxDataDictionary dictionary;
    TnxSimpleStreamEngine::CreateEngine(*dictionary.StreamDescriptor(), storage_.access,
                                        *storage_.transaction);
    // OpenEngine looks for the header section without a transaction, so the section is committed
    // first.
    storage_.Commit();
    streams_ = TnxSimpleStreamEngine::OpenEngine(storage_.access);
    streams_->Initialize(*dictionary.StreamDescriptor());
    section_ = storage_.access.FindHeaderSection(nullptr, "Stream", 8);
  }

  void Write(std::string_view name, Bytes content) {
    streams_->WriteNamedStream(*storage_.transaction, name, content);
  }
  ErrorCode Delete(std::string_view name) {
    return streams_->DeleteNamedStream(*storage_.transaction, name);
  }
  // Nothing when there is no such stream.
  std::optional<std::vector<std::byte>> Read(std::string_view name) {
    TnxMemoryStream stream;
    if (streams_->ReadNamedStream(storage_.transaction.get(), name, stream) != ErrorCode::kSuccess)
      return std::nullopt;
    return std::vector(stream.Memory().begin(), stream.Memory().end());
  }

  // Block 0 stands for the file's header. Owner 0 is the ID an engine has before Initialize, with
  // which the owner of a block isn't checked.
  std::vector<uint32_t> Words(TnxBlockNumber block, size_t from, size_t count) {
    const Bytes bytes = block == 0 ? storage_.access.Header(storage_.transaction.get())
                                   : storage_.access.GetBlock(storage_.transaction.get(), block, 0);
    std::vector<uint32_t> words(count);
    for (size_t i = 0; i < count; ++i) words[i] = Load<uint32_t>(bytes, from + 4 * i);
    return words;
  }

  // Must be declared before room_, whose initializer asks it for the block size.
  MemoryStorage storage_;
  const size_t room_ = storage_.access.UsableBlockSize() - 32;  // for data, in a block
  uint16_t section_ = 0;
  std::unique_ptr<TnxSimpleStreamEngine> streams_;
};

// The description takes blocks 1 and 2 and "B" block 3. The map is first written after that, in
// block 4, and stays there when "a" gets block 5.
TEST_F(StreamEngineTest, BlocksOfAStreamFormAChain) {
  Write("dict", Content(room_ + 1, 1));
  Write("B", {});
  Write("a", Content(3, 2));
  const auto length = static_cast<uint32_t>(room_ + 1);
  EXPECT_THAT(Words(0, section_, 2), ElementsAre(1, 4));
  EXPECT_THAT(Words(1, 16, 4), ElementsAre(2, BlockSignature("DICT"), length, 1));
  EXPECT_THAT(Words(2, 16, 4), ElementsAre(kNoBlock, BlockSignature("DICT"), 0, 1));
  EXPECT_THAT(Words(3, 16, 4), ElementsAre(kNoBlock, BlockSignature("USER"), 0, 3));
  // The map: two entries, each the length of the name, the name and the first block.
  EXPECT_THAT(Words(4, 16, 4), ElementsAre(kNoBlock, BlockSignature("SMAP"), 16, 4));
  // In bytes: 02 00 00 00, then 01 'a' 05 00 00 00, then 01 'B' 03 00 00 00. That is 4 + 6 + 6 =
  // 16, the length above; the last word is the zero fill behind it.
  EXPECT_THAT(Words(4, 32, 5), ElementsAre(2, 0x00056101, 0x42010000, 3, 0));
}

TEST_F(StreamEngineTest, KeepsWhatWasWrittenLast) {
  // Sizes around the block limits: the first three fit in one block, room_ + 1 is the smallest
  // that needs a second, 2 * room_ fills two exactly, and the last takes six.
  const size_t sizes[] = {0, 1, room_, room_ + 1, 2 * room_, 5 * room_ + 7};
  const std::string names[] = {"DICT", "a", "Žák", "$TableName"};
  std::map<std::string, std::vector<std::byte>> model;
  std::mt19937 random(1);
  for (uint32_t step = 0; step < 500; ++step) {
    const std::string& name = names[random() % std::size(names)];
    if (random() % 4 == 0) {
      // Deleting must succeed exactly when the model knew the name.
      EXPECT_EQ(Delete(name) == ErrorCode::kSuccess, model.erase(name) == 1);
    } else {
      model[name] = Content(sizes[random() % std::size(sizes)], step);
      Write(name, model[name]);
    }
    // All names are read after each step, so a write that harms another stream shows at once.
    for (const std::string& other : names) {
      const auto known = model.find(other);
      ASSERT_EQ(Read(other), known == model.end() ? std::nullopt : std::optional(known->second));
    }
    if (random() % 8 == 0) storage_.Commit();
  }
  // Nothing was left behind: with the streams gone, all blocks but block 0 are free.
  for (const auto& [name, content] : model) EXPECT_EQ(Delete(name), ErrorCode::kSuccess);
  EXPECT_THAT(Words(0, section_, 2), ElementsAre(0, 0));
  // Four streams of at most six blocks and one block for the map make 25, so 29 leaves some to
  // spare. A file that kept losing blocks over 500 steps would grow past it.
  const size_t most = 4 * (6 + 1) + 1;
  EXPECT_FALSE(storage_.access.ValidBlock(storage_.transaction.get(), most));
}

TEST_F(StreamEngineTest, ListsNamesInOrderAndTheDescriptionLast) {
  // Byte order would put "C" before "a"; the map ignores ASCII case. The count below is 3 because
  // the description isn't in the map.
  for (const char* name : {"b", "DICT", "C", "a"}) Write(name, {});
  EXPECT_THAT(streams_->GetNamedStreamList(storage_.transaction.get()),
              ElementsAre("a", "b", "C", "DICT"));
  EXPECT_EQ(streams_->GetNamedStreamCount(storage_.transaction.get()), 3u);
}

TEST_F(StreamEngineTest, RefusesNamesThatCantBeStored) {
  // One name is a character too long for the length byte, the other is lost in 8-bit text. The 255
  // characters below are the longest name that fits.
  for (const std::string& name : {std::string(256, 'x'), std::string("日本")})
    EXPECT_EQ(CodeOf([&] { Write(name, {}); }), ErrorCode::kInvalidName) << name;
  Write(std::string(255, 'x'), {});
}

TEST(StreamEngineNameTest, AFileMayNameAnEngineThatNobodyHas) {
  const RecordingFileSystem system(Disk{{"/db/", {}}});
  TnxBufferManager manager("/tmp");
  TestTable table(manager, "/db/t.nx1", {.stream_engine = "Other"});
  const BlockScope scope;
  TestTransaction transaction(manager);
  const TnxDataDictionary dictionary;
  // CreateEngine doesn't look at the engine name in the file, so the section exists and only the
  // name can make OpenEngine fail.
  TnxSimpleStreamEngine::CreateEngine(*dictionary.StreamDescriptor(), table.access, transaction);
  transaction.Commit();
  EXPECT_EQ(CodeOf([&] { TnxSimpleStreamEngine::OpenEngine(table.access); }),
            ErrorCode::kSubEngineNotSupported);
}

TEST_F(StreamEngineTest, DamagedChainsThrow) {
  Write("DICT", Content(3 * room_, 1));  // blocks 1 to 3
  Write("a", Content(room_, 2));         // block 4
  storage_.Commit();
  // Each case overwrites one word. With block 2 linked back to 1, the third block's share is read
  // from block 1 again; the length is then used up, but block 1 links on to 2, so the read throws.
  // With length 1 the first block is enough, and its link to block 2 is the error.
  const struct {
    TnxBlockNumber block;
    size_t offset;
    uint32_t value;
    ErrorCode code;
  } cases[] = {
      {0, section_, 100, ErrorCode::kBlockNumberOutOfRange},
      {0, section_, 4, ErrorCode::kSuccess},  // the other stream, whole
      {1, 16, 100, ErrorCode::kBlockNumberOutOfRange},
      {1, 16, 0, ErrorCode::kBlockNumberOutOfRange},
      {1, 16, 4, ErrorCode::kNotAStreamBlock},
      {2, 16, 1, ErrorCode::kNotAStreamBlock},  // round in circles
      {2, 16, kNoBlock, ErrorCode::kBlockNumberOutOfRange},
      {1, 24, 0xFFFFFFFF, ErrorCode::kBlockNumberOutOfRange},
      {1, 24, 1, ErrorCode::kNotAStreamBlock},
      {2, 0, 0, ErrorCode::kNotAStreamBlock},
  };
  for (const auto& c : cases) {
    const MutableBytes block = c.block == 0
                                   ? storage_.access.DirtyHeader(*storage_.transaction)
                                   : storage_.access.DirtyBlock(*storage_.transaction, c.block, 0);
    Store<uint32_t>(block, c.offset, c.value);
    EXPECT_EQ(CodeOf([&] { Read("DICT"); }), c.code) << c.block << " " << c.offset;
    (void)CodeOf([&] { (void)Delete("DICT"); });
    // Deleting along a damaged chain must not reach "a". Cases in the header are left out, since
    // there the description's root may point to the block of "a" itself.
    EXPECT_TRUE(c.block == 0 || Read("a") == Content(room_, 2));
    // Takes back both the damage and the deletion, so the next case starts from the committed
    // streams.
    storage_.Rollback();
  }
}

}  // namespace
}  // namespace nx
