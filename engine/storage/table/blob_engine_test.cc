/*
 * Tests the BLOB engines nx1xDefault and nx1xSimple. Blobs wraps an engine's calls so that tests
 * can write and read plain text in the table's transaction, and OtherTable answers for the links.
 * The tests that belong to one engine compare the raw bytes of its blocks, or change them through
 * DirtyBlock behind the engine's back and then see what it refuses and what it leaves alone. The
 * tests of BlobEngineTest run once for each engine and check what callers see of both: errors,
 * files and links.
 */
#include "engine/storage/table/blob_engine.h"

#include <gmock/gmock.h>

#include "engine/base/error_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/table/block_heap_engine.h"
#include "engine/storage/table_testing.h"

namespace nx {
namespace {

using std::string_literals::operator""s;
using std::string_view_literals::operator""sv;

// Answers for the one BLOB that links lead to.
class OtherTable final : public TnxBaseBlobLinkHandler {
 public:
  ErrorCode BlobLinkGetLength(std::string_view table_name, RefNr blob, uint32_t& length) override {
    length = 5;
    return table_name == "Other" && blob == 77 ? ErrorCode::kSuccess
                                               : ErrorCode::kTableDoesNotExist;
  }
  ErrorCode BlobLinkRead(std::string_view, RefNr, uint32_t offset, uint32_t length,
                         TnxStream& stream) override {
    // The range must lie within the 5 bytes, as subspan doesn't cut it: offset 1 and length 3 give
    // "the", while the default length of Blobs::Read would reach past the end.
    stream.Write(std::as_bytes(std::span("other"sv)).subspan(offset, length));
    return ErrorCode::kSuccess;
  }
};

class Blobs : public DescribedTable {
 public:
  explicit Blobs(std::string_view engine, TnxBlockSize block_size = TnxBlockSize::nxbs4k)
      : DescribedTable({.blobs = engine, .block_size = block_size}) {}

  RefNr Add(std::string_view content = "") {
    const RefNr blob = blobs->AddBlob(Transaction());
    Write(blob, 0, content);
    return blob;
  }
  void Write(RefNr blob, uint32_t offset, std::string_view content) {
    blobs->Write(Transaction(), blob, offset, std::as_bytes(std::span(content)));
  }
  void Truncate(RefNr blob, uint32_t length) { blobs->Truncate(Transaction(), blob, length); }
  // The default length asks for everything up to the end. Only returned codes are checked here;
  // what the engine throws goes on to the caller, where CodeOf can take it.
  std::string Read(RefNr blob, uint32_t offset = 0, uint32_t length = UINT32_MAX) {
    TnxMemoryStream stream;
    EXPECT_EQ(blobs->Read(&Transaction(), blob, offset, length, other, stream),
              ErrorCode::kSuccess);
    return {reinterpret_cast<const char*>(stream.Memory().data()), stream.Memory().size()};
  }
  uint32_t Length(RefNr blob) {
    uint32_t length = 0;
    EXPECT_EQ(blobs->GetBlobLength(&Transaction(), blob, other, length), ErrorCode::kSuccess);
    return length;
  }

  OtherTable other;
};

class SegmentedBlobs : public Blobs {
 public:
  SegmentedBlobs() : Blobs("nx1xDefault") {}

  // Gives the segment as it lies in the block, with the byte in front that tells its form, so that
  // tests see how a BLOB is stored and not only what it holds.
  std::string Segment(RefNr ref) const {
    const TnxNonfragmentingBlockHeapEngine segments(File().UsableBlockSize(), 16);
    const Bytes segment =
        segments.GetSegment(File().GetBlock(&Transaction(), RefBlock(ref), 0), RefPlace(ref));
    return {reinterpret_cast<const char*>(segment.data()), segment.size()};
  }
};

TEST(SegmentedBlobEngineTest, ChangesItsFormWithTheLength) {
  SegmentedBlobs table;
  const RefNr blob = table.Add();
  EXPECT_EQ(table.Segment(blob), std::string(13, '\0'));
  table.Write(blob, 0, "abc");
  // Form 3 has 13 bytes: the form, 11 bytes of room, and the length in the last one.
  EXPECT_EQ(table.Segment(blob), "\3abc\0\0\0\0\0\0\0\0\3"s);
  table.Write(blob, 3, "defghijklm");
  // 13 bytes of content are too many for the 11 of form 3. Form 4 has only the form byte and the
  // content, so the segment's size tells the length.
  EXPECT_EQ(table.Segment(blob), "\4abcdefghijklm");

  table.Write(blob, 13, std::string(10'000, 'x'));
  const std::string root = table.Segment(blob);
  // Form 5 lists the pieces in 12 bytes each: a reference and, from byte 8 on, where the piece
  // ends within the BLOB. The ends add up, so the last piece has 10,013 - 8,118 = 1,895 bytes.
  ASSERT_EQ(root.size(), 1 + 3 * 12U);
  EXPECT_EQ(root[0], 5);
  const Bytes items = std::as_bytes(std::span(root)).subspan(1);
  EXPECT_EQ(Load<uint32_t>(items, 8), 4059U);  // a whole block each
  EXPECT_EQ(Load<uint32_t>(items, 20), 8118U);
  EXPECT_EQ(Load<uint32_t>(items, 32), 10'013U);
  EXPECT_EQ(table.Segment(Load<RefNr>(items)).substr(0, 16), "\4abcdefghijklmxx");

  table.Truncate(blob, 14);
  EXPECT_EQ(table.Segment(blob), "\4abcdefghijklmx");
  table.Truncate(blob, 2);
  // The length is 2 again, and the nine letters between it and the content are leftovers that no
  // longer belong to the BLOB.
  EXPECT_EQ(table.Segment(blob), "\3abcdefghijk\2");
  table.Truncate(blob, 0);
  EXPECT_EQ(table.Segment(blob)[0], 0);
}

// Each bit of a block's directory flips once. Whatever a BLOB then gives, others' changes don't
// touch it, and new BLOBs hold what was written into them.
TEST(SegmentedBlobEngineTest, BuildsNothingOnADamagedBlock) {
  constexpr int kBlobs = 12;
  // BLOB 7 is much longer than the others, so that the twelve, with 4,364 bytes, don't fit in a
  // single block of 4 KiB.
  const auto text = [](int i) {
    return std::string(i == 7 ? 3000 : 124, static_cast<char>('a' + i));
  };
  for (size_t word = 1; word <= kBlobs + 4; ++word) {
    for (int bit = 0; bit < 16; ++bit) {
      SCOPED_TRACE(testing::Message() << "word " << word << " from the end, bit " << bit);
      SegmentedBlobs table;
      std::vector<RefNr> blobs;
      for (int i = 0; i < kBlobs; ++i) blobs.push_back(table.Add(text(i)));
      for (const int i : {2, 5}) table.blobs->DeleteBlob(table.Transaction(), blobs[i]);
      table.Commit();
      // Written straight into the block and committed, so the engine isn't told of the change and
      // has to notice the damage by itself.
      const MutableBytes block =
          table.File().DirtyBlock(table.Transaction(), RefBlock(blobs[0]), 0);
      const size_t place = block.size() - 2 * word;
      Store<uint16_t>(block, place, Load<uint16_t>(Bytes(block), place) ^ (1U << bit));
      table.Commit();

      // A read that throws gives "damaged". So a BLOB that can't be read before the changes has to
      // be just as unreadable after them, and one that can be read must keep its content.
      const auto read = [&](int i) {
        std::string content = "damaged";
        (void)CodeOf([&] { content = table.Read(blobs[i]); });
        return content;
      };
      std::vector<std::string> before;
      for (int i = 0; i < kBlobs; ++i) before.push_back(read(i));
      // The damage may make the engine refuse any of these calls, so their errors don't count. The
      // write takes 3,000 bytes from offset 100 on, so BLOBs 1, 4 and 7 grow to 3,100 bytes where
      // it succeeds.
      for (const int i : {0, 3, 6}) {
        (void)CodeOf([&] { table.blobs->DeleteBlob(table.Transaction(), blobs[i]); });
        (void)CodeOf([&] { table.Write(blobs[i + 1], 100, text(7)); });
      }
      for (int i = 0; i < 20; ++i) ASSERT_EQ(table.Read(table.Add(text(i))), text(i));
      // These four are the ones that were neither deleted nor written to.
      for (const int i : {8, 9, 10, 11}) EXPECT_EQ(read(i), before[i]);
    }
  }
}

TEST(SegmentedBlobEngineTest, ABlockIsDamagedAgainOnceItsRepairIsUndone) {
  SegmentedBlobs table;
  const std::array<RefNr, 3> blobs = {table.Add(std::string(100, 'a')),
                                      table.Add(std::string(100, 'b')),
                                      table.Add(std::string(100, 'c'))};
  const MutableBytes block = table.File().DirtyBlock(table.Transaction(), RefBlock(blobs[0]), 0);
  // The last word of the block is a count, and the entry of a place lies twice its number below
  // directory. With a count of 3, free_area is 14 bytes before the block's end. It gets the entry
  // of the second BLOB, so the free area seems to begin where that BLOB lies.
  const size_t directory = block.size() - 6;
  const size_t free_area = directory - 2 * Load<uint16_t>(Bytes(block), block.size() - 2) - 2;
  Store<uint16_t>(block, free_area,
                  Load<uint16_t>(Bytes(block), directory - 2 * RefPlace(blobs[1])));
  table.Commit();

  table.Transaction().StartNested(true);
  for (const RefNr blob : blobs) table.blobs->DeleteBlob(table.Transaction(), blob);
  // Makes sure that the emptied block is in use again, else the rollback would have no repair to
  // undo.
  ASSERT_EQ(RefBlock(table.Add("new")), RefBlock(blobs[0]));
  table.Transaction().Rollback();
  // The damage is back with the old bytes. If the engine still took the block for repaired, the
  // next BLOB could be laid over the second one.
  table.blobs->Rollback(table.Transaction());
  table.Add(std::string(150, 'd'));
  EXPECT_EQ(table.Read(blobs[1]), std::string(100, 'b'));
}

TEST(SimpleBlobEngineTest, FillsOneBlockAfterTheOther) {
  Blobs table("nx1xSimple");
  const auto block = [&](RefNr number) {
    const Bytes bytes =
        table.File().GetBlock(&table.Transaction(), static_cast<TnxBlockNumber>(number), 0);
    return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  };
  // A block has 27 bytes in front of its content, which leaves 4,092 - 27 = 4,065, or 0xFE1, for
  // the BLOB's bytes.
  const size_t room = table.File().UsableBlockSize() - 27;
  const RefNr blob = table.Add("a" + std::string(room - 1, 'b'));
  EXPECT_EQ(block(blob).substr(0, 8), "NXBH\1\0\0\0"s);
  // From byte 17 on: the next block, with all bits set for none; at 21 the length of the whole
  // BLOB; at 25 the bytes used in this block. Numbers have their low byte first, so E1 0F is
  // 4,065.
  EXPECT_EQ(block(blob).substr(16, 13),
            "\0\xFF\xFF\xFF\xFF\xE1\xF\0\0\xE1\xF"
            "ab"s);
  table.Write(blob, static_cast<uint32_t>(room), "cd");
  // The length is now 4,067 and the next block is 2, while this block still holds 4,065 bytes. The
  // second block keeps 0 as its length, since the whole length is only in the first.
  EXPECT_EQ(block(blob).substr(16, 11), "\0\2\0\0\0\xE3\xF\0\0\xE1\xF"s);
  EXPECT_EQ(block(2).substr(16, 13), "\0\xFF\xFF\xFF\xFF\0\0\0\0\2\0cd"s);
  table.Truncate(blob, 0);
  EXPECT_EQ(block(blob).substr(16, 11), "\0\xFF\xFF\xFF\xFF\0\0\0\0\0\0"s);
  EXPECT_EQ(table.Add(), 2);  // the second block is free again
}

// The end of what is written doesn't fit in the stored length any more.
TEST(SimpleBlobEngineTest, GoesOnWhereItStoppedAsLongAsThatBlockIsThere) {
  Blobs table("nx1xSimple");
  const RefNr blob = table.Add(std::string(400'000, 'a'));
  table.Commit();
  const uint64_t hits = BlockScope::Hits();
  // The BLOB fills 99 blocks, so a read that starts from the first one passes about 50 on average.
  // The limit below allows 10 hits for each of the 100 reads.
  for (uint32_t offset = 0; offset < 400'000; offset += 4000) table.Read(blob, offset, 4000);
  EXPECT_LT(BlockScope::Hits() - hits, 1000U);  // from the start each time it would be 5,000

  // Cutting to 10 bytes gives up every block but the first, and the new BLOB takes some of them. A
  // place remembered from earlier reads may then lie in a block that holds x, so the engine has to
  // forget it.
  const auto replace_most = [&](char letter) {
    table.Truncate(blob, 10);
    table.Add(std::string(100'000, 'x'));  // takes freed blocks
    table.Write(blob, 10, std::string(399'990, letter));
  };
  replace_most('b');
  EXPECT_EQ(table.Read(blob, 399'999), "b");
  TnxMemoryStream committed;
  // Without a transaction the committed state is read, where the BLOB still has its old blocks. A
  // place found within the transaction must not be used for it.
  EXPECT_EQ(table.blobs->Read(nullptr, blob, 399'999, 1, table.other, committed),
            ErrorCode::kSuccess);
  EXPECT_EQ(committed.Memory()[0], std::byte{'a'});
  table.Transaction().StartNested(true);
  replace_most('c');
  // The place where the engine stopped in the blocks of c has to be dropped too, as the
  // transaction takes those blocks back.
  table.blobs->Rollback(table.Transaction());
  table.Transaction().Rollback();
  EXPECT_EQ(table.Read(blob, 399'999), "b");
}

// Its blocks lead round in a circle, so they would never end.
TEST(SimpleBlobEngineTest, RefusesABlobThatIsLongerThanItsFile) {
  Blobs table("nx1xSimple");
  const RefNr blob = table.Add(std::string(5000, 'x'));
  const auto number = static_cast<TnxBlockNumber>(blob);
  const MutableBytes first = table.File().DirtyBlock(table.Transaction(), number, 0);
  // The block names itself as the next one. At 4,092 bytes a block, the length stored below would
  // take 4,888 blocks, far more than the file has, and that is how the BLOB is found out.
  Store<TnxBlockNumber>(first, 17, number);
  Store<uint32_t>(first, 21, 20'000'000);
  EXPECT_EQ(CodeOf([&] { table.Read(blob); }), ErrorCode::kGeneralBlobError);
  EXPECT_EQ(CodeOf([&] { table.Length(blob); }), ErrorCode::kGeneralBlobError);
}

TEST(SimpleBlobEngineTest, RefusesNamesThatTheCodePageLacks) {
  Blobs table("nx1xSimple");
  // Rests on a code page without Cyrillic letters, as the name is refused only if it doesn't come
  // back the same from the 8-bit form.
  EXPECT_EQ(CodeOf([&] { table.blobs->AddFileBlob(table.Transaction(), "фото.jpg"); }),
            ErrorCode::kInvalidParameter);
  EXPECT_EQ(CodeOf([&] { table.blobs->AddBlobLink(table.Transaction(), "фото", 1); }),
            ErrorCode::kInvalidParameter);
}

TEST(SegmentedBlobEngineTest, RefusesToGrowPastFourGigabytes) {
  SegmentedBlobs table;
  const RefNr blob = table.Add(std::string(5000, 'x'));
  const TnxNonfragmentingBlockHeapEngine segments(table.File().UsableBlockSize(), 16);
  const MutableBytes root = segments.GetSegment(
      table.File().DirtyBlock(table.Transaction(), RefBlock(blob), 0), RefPlace(blob));
  // Byte 21 is 1 for the form, 12 for the first item and 8 for the reference in the second. The
  // write then starts right at the claimed end, so the offset is accepted, and the one byte more
  // is what doesn't fit in 32 bits.
  Store<uint32_t>(root, 21, UINT32_MAX);  // where the second piece ends
  EXPECT_EQ(CodeOf([&] { table.Write(blob, UINT32_MAX, "y"); }), ErrorCode::kBlobTooLarge);
}

TEST(SegmentedBlobEngineTest, NamesTheFileThatIsDamaged) {
  SegmentedBlobs table;
  const RefNr blob = table.Add("abc");
  const TnxNonfragmentingBlockHeapEngine segments(table.File().UsableBlockSize(), 16);
  segments.GetSegment(table.File().DirtyBlock(table.Transaction(), RefBlock(blob), 0),
                      RefPlace(blob))[0] = std::byte{99};
  // The block is there but has no such place, while the other BLOB has its place and a form byte
  // that was overwritten. The two must be told apart by the end of the message.
  const RefNr missing = MakeRef(RefBlock(blob), 99);
  for (const auto& [damaged, error] : {std::pair{blob, "/11896]"}, {missing, "/15492]"}})
    EXPECT_THAT([&] { table.Read(damaged); },
                testing::ThrowsMessage<EnxServerException>(testing::AllOf(
                    testing::HasSubstr(table.File().FileName()), testing::HasSubstr(error))));
}

TEST(SimpleBlobEngineTest, RefusesToGrowPastTwoGigabytes) {
  Blobs table("nx1xSimple");
  const RefNr blob = table.Add("x");
  // Block 1 belongs to the first BLOB of the new table, and its length is at byte 21. An offset
  // equal to it is allowed, so the error comes from the growth alone.
  Store<uint32_t>(table.File().DirtyBlock(table.Transaction(), 1, 0), 21, INT32_MAX);
  EXPECT_EQ(CodeOf([&] { table.Write(blob, INT32_MAX, "y"); }), ErrorCode::kBlobTooLarge);
}

class BlobEngineTest : public testing::TestWithParam<std::string_view> {};

TEST_P(BlobEngineTest, RefusesPlacesBehindTheEnd) {
  Blobs table(GetParam());
  const RefNr blob = table.Add("abc");
  EXPECT_EQ(CodeOf([&] { table.Write(blob, 4, "x"); }), ErrorCode::kInvalidBlobOffset);
  EXPECT_EQ(CodeOf([&] { table.Truncate(blob, 4); }), ErrorCode::kInvalidBlobLength);
  // Unlike a write, a read behind the end is no error and gives nothing.
  EXPECT_EQ(table.Read(blob, 4), "");
  EXPECT_EQ(table.Read(blob, 1, 1), "b");
  EXPECT_FALSE(table.blobs->FreeBlob(table.Transaction(), blob));
  table.Truncate(blob, 0);
  EXPECT_TRUE(table.blobs->FreeBlob(table.Transaction(), blob));
  // The engines may give different errors for a BLOB that is gone, so any will do.
  EXPECT_NE(CodeOf([&] { table.Read(blob); }), ErrorCode::kSuccess);
}

TEST_P(BlobEngineTest, ReadsWhatFilesAndLinksStandFor) {
  Blobs table(GetParam());
  TnxBaseTransaction& transaction = table.Transaction();
  const TestFolder folder;
  const std::string path = folder / "picture";
  TnxMemoryStream content;
  content.Write(std::as_bytes(std::span("content"sv)));
  content.SaveToFile(path);

  const RefNr file = table.blobs->AddFileBlob(transaction, path);
  EXPECT_EQ(table.blobs->IsFileBlob(&transaction, file), path);
  EXPECT_EQ(table.Length(file), 7U);
  EXPECT_EQ(table.Read(file, 3, 2), "te");
  const RefNr link = table.blobs->AddBlobLink(transaction, "Other", 77);
  EXPECT_EQ(table.blobs->IsBlobLink(&transaction, link)->blob, 77);
  EXPECT_EQ(table.Length(link), 5U);
  EXPECT_EQ(table.Read(link, 1, 3), "the");
  for (const RefNr blob : {file, link}) {
    EXPECT_EQ(CodeOf([&] { table.Write(blob, 0, "x"); }), ErrorCode::kFieldReadOnly);
    EXPECT_EQ(CodeOf([&] { table.Truncate(blob, 1); }), ErrorCode::kFieldReadOnly);
  }

  uint32_t length = 0;
  // A file needn't exist when its BLOB is added; it is first looked for when the length or the
  // content is asked for.
  const RefNr missing = table.blobs->AddFileBlob(transaction, folder / "missing");
  EXPECT_EQ(table.blobs->GetBlobLength(&transaction, missing, table.other, length),
            ErrorCode::kFileBlobOpenFailed);
  EXPECT_EQ(CodeOf([&] { table.blobs->AddFileBlob(transaction, std::string(9000, 'x')); }),
            ErrorCode::kInvalidParameter);
}

TEST_P(BlobEngineTest, LinksThatGoRoundInACircleEnd) {
  // Whatever table and number the link names, this handler goes on with the same link again, so
  // only the limit on links ends the chain.
  struct SameTable final : TnxBaseBlobLinkHandler {
    explicit SameTable(Blobs& blobs)
        : table(blobs), link(table.blobs->AddBlobLink(table.Transaction(), "Same", 1)) {}
    ErrorCode BlobLinkGetLength(std::string_view, RefNr, uint32_t& length) override {
      return table.blobs->GetBlobLength(&table.Transaction(), link, *this, length);
    }
    ErrorCode BlobLinkRead(std::string_view, RefNr, uint32_t offset, uint32_t length,
                           TnxStream& stream) override {
      return table.blobs->Read(&table.Transaction(), link, offset, length, *this, stream);
    }
    Blobs& table;
    RefNr link;
  };
  Blobs table(GetParam());
  SameTable same(table);
  uint32_t length = 0;
  TnxMemoryStream stream;
  EXPECT_EQ(same.BlobLinkGetLength("", 0, length), ErrorCode::kGeneralBlobError);
  EXPECT_EQ(same.BlobLinkRead("", 0, 0, 1, stream), ErrorCode::kGeneralBlobError);
  // Shows that the count of links went back to 0 after the two failures; otherwise this single
  // link would be refused as well.
  EXPECT_EQ(table.Length(table.blobs->AddBlobLink(table.Transaction(), "Other", 77)), 5U);
}

INSTANTIATE_TEST_SUITE_P(Engines, BlobEngineTest, testing::Values("nx1xDefault", "nx1xSimple"));

}  // namespace
}  // namespace nx
