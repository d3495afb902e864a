/*
 * Compares what a table puts on the disk, in its header and its freed blocks, with literal bytes,
 * then opens damaged headers and a file of the older format. The fixture gives each of its tests a
 * file system, a buffer manager and a table. Stored shows the disk as it is at that moment, so a
 * test that changes blocks commits first. Numbers are stored with their lowest byte first.
 */
#include "engine/storage/file/table_header.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

using std::string_literals::operator""s;

constexpr uint32_t kSignature = BlockSignature("TEST");

// The count is explicit because the bytes contain zeros, at which a plain C string would end.
std::string Text(const std::vector<std::byte>& bytes, size_t from, size_t count) {
  return {reinterpret_cast<const char*>(bytes.data()) + from, count};
}

// A table of 4 KB blocks and the disk that it is on.
class TableHeaderTest : public testing::Test {
 protected:
  const std::vector<std::byte>& Stored() {
    disk_ = system_.Now();
    return disk_.at("/db/t.nx1");
  }

  RecordingFileSystem system_{Disk{{"/db/", {}}}};
  TnxBufferManager manager_{"/tmp"};
  TestTable table_{manager_, "/db/t.nx1", {.stream_engine = "nx1xDefault"}};
  BlockScope scope_;

 private:
  // Stored returns a reference into this copy, and its next call replaces what that reference
  // shows.
  Disk disk_;
};

TEST_F(TableHeaderTest, NewFileBeginsWithItsForm) {
  // The s suffix keeps the zero bytes. At 20 stands 0x0FFC = 4092, the usable bytes of a block,
  // and at 32 the used blocks, 1 for the header itself.
  std::string expected =
      "NX!2\0\0\0\0\1\0\0\0\0\0\0\0"
      "\0\0\0\0\xFC\x0F\0\0\xFF\xFF\xFF\xFF\0\0\0\0"
      "\1\0\0\0\x30\x75\0\0"s;
  expected.resize(72);
  expected += "\xBnx1xDefault"s;
  expected.resize(256);
  // 0x0FFB = 4091 is the end of the space for sections, which are given out downwards from there.
  expected += "\xFB\x0F"s;
  expected.resize(4096);
  EXPECT_EQ(Text(Stored(), 0, 4096), expected);
}

TEST_F(TableHeaderTest, FreedBlocksSaySo) {
  TestTransaction transaction(manager_);
  // The header is block 0, so these are blocks 1 to 21, one more than its list of free blocks has
  // room for.
  for (int i = 0; i < 21; ++i) table_.access.GetNewBlock(transaction, 7, kSignature);
  transaction.Commit();
  TestTransaction next(manager_);
  for (TnxBlockNumber number = 1; number <= 21; ++number) table_.access.DeleteBlock(next, number);
  next.Commit();
  // From 24 the header reads 21, 5 and 22: the block with the other entries, the entries left in
  // block 0, and the used blocks, which freeing doesn't lower.
  const auto& file = Stored();
  // Block 0 keeps five of the twenty that it has room for; the last one freed holds the others.
  EXPECT_EQ(Text(file, 24, 12), "\x15\0\0\0\5\0\0\0\x16\0\0\0"s);
  EXPECT_EQ(Text(file, 104, 20), "\1\0\0\0\2\0\0\0\3\0\0\0\4\0\0\0\5\0\0\0"s);
  EXPECT_EQ(Text(file, 3 * 4096, 16), "DEAD\3\0\0\0\3\0\0\0\0\0\0\0"s);
  EXPECT_EQ(Text(file, 4 * 4096 - 4, 4), "\0\0\0\0"s);
  // After the tag comes the block's own number, 21. It has room for 0x3F8 = 1016 entries, since 28
  // + 1016 * 4 = 4092, and holds 15 of them, from 6 on.
  EXPECT_EQ(Text(file, 21 * 4096, 32),
            "FBMH\x15\0\0\0\3\0\0\0\0\0\0\0"
            "\xFF\xFF\xFF\xFF\xF8\3\0\0\xF\0\0\0\6\0\0\0"s);
  EXPECT_EQ(Text(file, 22 * 4096 - 4, 4), "\xFF\xFF\xFF\x7F"s);
}

TEST_F(TableHeaderTest, SectionsFillTheHeaderToTheLastByte) {
  TestTransaction transaction(manager_);
  const uint16_t first = table_.access.AddHeaderSection(transaction, "Record", 200);
  EXPECT_EQ(first, 4091 - 200);
  EXPECT_EQ(table_.access.FindHeaderSection(&transaction, "RECORD", 200), first);
  EXPECT_EQ(table_.access.AddHeaderSection(transaction, "Record", 200, true), first);
  const auto code_of_adding = [&](std::string_view name, uint8_t size, bool reuse) {
    return CodeOf([&] { table_.access.AddHeaderSection(transaction, name, size, reuse); });
  };
  // Without reuse a name can be added only once. With reuse the size must be the old one.
  EXPECT_EQ(code_of_adding("Record", 200, false), ErrorCode::kNameNotUnique);
  EXPECT_EQ(code_of_adding("Record", 199, true), ErrorCode::kCorruptHeader);
  // 3833 bytes in all, of which each section takes its size, its name and 3 more.
  for (int i = 0; i < 17; ++i)
    table_.access.AddHeaderSection(transaction, std::string(1, static_cast<char>('a' + i)), 200);
  // Record took 200 + 6 + 3 = 209 bytes and the 17 others 204 each, so 3833 - 209 - 3468 = 156 are
  // left. This name needs 4 + 3 besides the size: 150 makes 157, while 149 fits exactly, which
  // also shows that the refused calls took no room.
  EXPECT_EQ(code_of_adding("last", 150, false), ErrorCode::kOutOfMemory);
  table_.access.AddHeaderSection(transaction, "last", 149);
  EXPECT_EQ(CodeOf([&] { table_.access.FindHeaderSection(&transaction, "none", 1); }),
            ErrorCode::kObjectNotFound);
}

TEST_F(TableHeaderTest, NestedTablesFindTheirHeaders) {
  TestTransaction transaction(manager_);
  std::vector<std::unique_ptr<TnxBlockAccess>> children;
  // Up and down, so that entries are pushed from the section into overflow blocks.
  for (int i = 0; i < 1200; ++i) {
    // Even i give 10000, 10002 and so on, odd ones 9999, 9997 and so on, so the 1200 ids differ
    // and 5 isn't among them.
    const int32_t id = 10000 + (i % 2 == 0 ? i : -i);
    children.push_back(std::make_unique<TnxBlockAccess>(table_.access, id));
    const uint16_t section = children.back()->AddHeaderSection(transaction, "Record", 4);
    // Each nested table has a header of its own, so its first section lands in the same place.
    EXPECT_EQ(section, 4091 - 4);
    Store<int32_t>(children.back()->DirtyHeader(transaction), section, id);
  }
  transaction.Commit();
  for (int i = 0; i < 1200; ++i) {
    const int32_t id = 10000 + (i % 2 == 0 ? i : -i);
    const TnxBlockAccess again(table_.access, id);
    ASSERT_EQ(Load<int32_t>(again.Header(nullptr), 4091 - 4), id);
  }
  EXPECT_EQ(CodeOf([&] { TnxBlockAccess(table_.access, 5).Header(nullptr); }),
            ErrorCode::kCorruptHeader);
}

TEST(OpenTableTest, WhatTheHeaderSaysIsChecked) {
  Disk disk;
  {
    RecordingFileSystem system(Disk{{"/db/", {}}});
    TnxBufferManager manager("/tmp");
    TestTable table(manager, "/db/t.nx1");
    disk = system.Now();
  }
  const struct {
    size_t offset;
    uint32_t value;
    ErrorCode code;
  } cases[] = {
      {0, BlockSignature("NX!3"), ErrorCode::kCannotOpenFile},
      {16, 5, ErrorCode::kCorruptHeader},     // block size
      {16, 1, ErrorCode::kCorruptHeader},     // another than the usable bytes say
      {20, 4096, ErrorCode::kCorruptHeader},  // usable bytes
      {32, 0, ErrorCode::kCorruptHeader},     // used blocks
      {36, 31101, ErrorCode::kTableFromNewerVersion},
      {36, 31100, ErrorCode::kSuccess},
      {40, 0x414103, ErrorCode::kSubEngineNotSupported},  // encryption engine
      {40, 32, ErrorCode::kCorruptHeader},
  };
  for (const auto& c : cases) {
    Disk damaged = disk;
    // One field is changed at a time, in a fresh copy, so the resulting code belongs to that
    // field.
    Store<uint32_t>(damaged.at("/db/t.nx1"), c.offset, c.value);
    RecordingFileSystem system(damaged);
    TnxBufferManager manager("/tmp");
    EXPECT_EQ(CodeOf([&] { TestTable(manager, "/db/t.nx1"); }), c.code) << c.offset;
  }
}

// A file of the old format: its sections have fixed places, its free blocks form a chain.
TEST(OpenTableTest, Format1CanBeReadAndChanged) {
  // Block 1 is in use and holds 42 at byte 100. Blocks 2 and 3 are free: the header names 3 as the
  // first, 3 names 2 at its byte 16, and 2 ends the chain.
  std::vector<std::byte> file(4 * 4096);
  Store<uint32_t>(file, 0, table_header::kFormat1);
  Store<uint32_t>(file, 20, 4096);
  Store<uint32_t>(file, 24, 3);
  Store<uint32_t>(file, 28, 2);
  Store<uint32_t>(file, 32, 4);
  for (const uint32_t number : {1, 2, 3}) Store<uint32_t>(file, 4096 * number + 4, number);
  Store<uint32_t>(file, 4096 + 100, 42);
  for (const uint32_t free : {2, 3}) Store<uint32_t>(file, 4096 * free, BlockSignature("DEAD"));
  Store<uint32_t>(file, 3 * 4096 + 16, 2);
  Store<uint32_t>(file, 2 * 4096 + 16, kNoBlock);

  RecordingFileSystem system(Disk{{"/db/", {}}, {"/db/t.nx1", file}});
  TnxBufferManager manager("/tmp");
  TestTable table(manager, "/db/t.nx1");
  const BlockScope scope;
  EXPECT_EQ(table.access.UsableBlockSize(), 4096u);
  EXPECT_EQ(table.access.FindHeaderSection(nullptr, "record", 16), 1024);
  EXPECT_EQ(Load<uint32_t>(table.access.GetBlock(nullptr, 1, 7), 100), 42u);
  TestTransaction transaction(manager);
  // The chain is used up in its order, 3 and then 2, before the file grows by block 4. Block 1,
  // once deleted, is given out before the file grows again.
  for (const TnxBlockNumber expected : {3, 2, 4})
    EXPECT_EQ(table.access.GetNewBlock(transaction, 7, kSignature).number, expected);
  table.access.DeleteBlock(transaction, 1);
  EXPECT_EQ(table.access.GetNewBlock(transaction, 7, kSignature).number, 1u);
  transaction.Commit();

  EXPECT_EQ(CodeOf([&] {
              TnxBaseFile made(manager, "/db/new.nx1", {.attributes = nxfaTemporary});
              TestTransaction creating(manager);
              made.AddHeader(creating, {}, table_header::kFormat1);
            }),
            ErrorCode::kNotSupported);
}

}  // namespace
}  // namespace nx
