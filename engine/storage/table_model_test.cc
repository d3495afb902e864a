/*
 * Runs the same random operations on a table and on maps in memory, and compares both whenever a
 * transaction level ends. Each level has its own full copy of the expected content: a commit hands
 * the copy down to the level below, a rollback drops it. The seeds are fixed, so a failing run can
 * be repeated.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "engine/base/setting_testing.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/table/blob_testing.h"
#include "engine/storage/table_testing.h"

namespace nx {
namespace {

using enum TnxFieldType;

std::string ToString(Bytes bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Random work on a table and on plain maps, which always hold the same: after changes, in and
// behind nested transactions, and in a table that is opened anew.
class Model {
 public:
  Model(const DescribedTable::Settings& settings, uint32_t seed)
      : table_(settings), random_(seed) {}

  void Step() {
    // The table grows and is emptied in turns.
    shrinking_ = shrinking_ ? !Now().records.empty() : Now().records.size() > 300;
    // While growing, 4 of 16 cases add a record and 1 deletes one; while shrinking, 5 delete and
    // none add. For BLOBs it is 2 against 1, then 3 deletions.
    switch (Pick(16)) {
      case 0:
        return Begin();
      case 1:
        return End();
      case 2:
      case 3:
      case 4:
      case 5:
        return shrinking_ ? DeleteRecord() : AddRecord();
      case 6:
      case 7:
      case 8:
        return UpdateRecord();
      case 9:
        return DeleteRecord();
      case 10:
      case 11:
        return shrinking_ ? DeleteBlob() : AddBlob();
      case 12:
      case 13:
        return WriteBlob();
      case 14:
        return TruncateBlob();
      default:
        return DeleteBlob();
    }
  }

 private:
  using Content = std::map<RefNr, std::string>;
  struct Level {
    Content records;
    Content blobs;
  };

  // The bound must not be 0, as it is a divisor. Callers therefore add 1 or rule out an empty
  // container first.
  uint32_t Pick(size_t bound) { return static_cast<uint32_t>(random_() % bound); }
  // Any size up to the limit, mostly small ones.
  uint32_t PickSize(uint32_t limit) { return Pick(1 + Pick(1 + Pick(1 + limit))); }
  std::string Text(size_t size) { return std::string(size, static_cast<char>('a' + Pick(26))); }
  Content::iterator PickOne(Content& content) {
    return content.empty() ? content.end() : std::next(content.begin(), Pick(content.size()));
  }

  TnxBaseTransaction& Transaction() { return table_.Transaction(); }
  Level& Now() { return levels_.back(); }

  std::vector<std::byte> Record() {
    const TnxFieldsDescriptor& fields = table_.dictionary.FieldsDescriptor();
    std::vector<std::byte> record(fields.RecordLength());
    fields.InitRecord(record.data());
    for (int32_t i = 0; i < fields.FieldCount(); ++i) {
      // InitRecord has made every field null, and only SetRecordField changes that.
      if (Pick(4) == 0) continue;  // stays null
      std::vector<std::byte> value(fields.FieldDescriptor(i).Length());
      // One byte less than the field has, which leaves room for the length byte of a short string.
      const uint32_t size = PickSize(static_cast<uint32_t>(value.size()) - 1);
      const bool is_short = fields.FieldDescriptor(i).FieldType() == nxtShortString;
      // The flag counts as 0 or 1 here, so the text of a short string starts behind its length
      // byte.
      std::fill_n(value.begin() + is_short, size, static_cast<std::byte>('a' + Pick(26)));
      if (is_short) value[0] = static_cast<std::byte>(size);
      fields.SetRecordField(i, record.data(), value.data());
    }
    return record;
  }

  void AddRecord() {
    const std::vector<std::byte> record = Record();
    const RefNr ref = table_.records->AddRecord(Transaction(), record.data());
    // Fails if the engine hands out a number that a living record still has.
    ASSERT_TRUE(Now().records.emplace(ref, ToString(record)).second);
  }

  void UpdateRecord() {
    const auto known = PickOne(Now().records);
    if (known == Now().records.end()) return;
    const std::vector<std::byte> record = Record();
    std::vector<std::byte> old(record.size());
    table_.records->UpdateRecord(Transaction(), known->first, record.data(), old.data());
    // Checks the old content that an update returns, which takes another way through the engine
    // than a plain read.
    ASSERT_EQ(ToString(old), known->second);
    known->second = ToString(record);
  }

  void DeleteRecord() {
    const auto known = PickOne(Now().records);
    if (known == Now().records.end()) return;
    table_.records->DeleteRecord(Transaction(), known->first);
    Now().records.erase(known);
  }

  void AddBlob() {
    ASSERT_TRUE(Now().blobs.emplace(table_.blobs->AddBlob(Transaction()), "").second);
  }

  void WriteBlob() {
    const auto known = PickOne(Now().blobs);
    if (known == Now().blobs.end()) return;
    // One write in twenty may reach 500,000 bytes, the others stay within 9000.
    const std::string text = Text(PickSize(Pick(20) == 0 ? 500'000 : 9000));
    // A third of the writes start anywhere in the BLOB, its end included; the others append.
    const uint32_t offset = Pick(3) == 0 ? Pick(known->second.size() + 1) : known->second.size();
    table_.blobs->Write(Transaction(), known->first, offset, std::as_bytes(std::span(text)));
    // Replaces what is there and goes on past the end: 5 bytes written at offset 8 of 10 make 13.
    known->second.replace(offset, text.size(), text);
  }

  void TruncateBlob() {
    const auto known = PickOne(Now().blobs);
    if (known == Now().blobs.end()) return;
    const uint32_t length = PickSize(static_cast<uint32_t>(known->second.size()));
    table_.blobs->Truncate(Transaction(), known->first, length);
    known->second.resize(length);
  }

  void DeleteBlob() {
    const auto known = PickOne(Now().blobs);
    if (known == Now().blobs.end()) return;
    // FreeBlob may decline, but only for a BLOB that has content; DeleteBlob then removes it.
    if (!table_.blobs->FreeBlob(Transaction(), known->first)) {
      ASSERT_FALSE(known->second.empty());
      table_.blobs->DeleteBlob(Transaction(), known->first);
    }
    Now().blobs.erase(known);
  }

  void Begin() {
    // At most three nested transactions within the outermost one.
    if (levels_.size() == 4) return;
    Transaction().StartNested(true);
    levels_.push_back(Now());
  }

  void End() {
    const bool outermost = levels_.size() == 1;
    const bool keep = Pick(3) != 0;
    // The engines are told while the transaction still holds the changes that are to be undone.
    if (!keep) {
      table_.records->Rollback(Transaction());
      table_.blobs->Rollback(Transaction());
    }
    if (outermost) {
      keep ? table_.Commit() : table_.Rollback();
      if (keep) committed_ = Now();
      // After a commit this is the content just kept, after a rollback that of the last commit.
      // Opening the table anew in a quarter of the cases shows that it doesn't depend on what the
      // engines hold in memory.
      levels_ = {committed_};
      if (Pick(4) == 0) table_.Reopen();
    } else {
      keep ? Transaction().Commit() : Transaction().Rollback();
      // The level below takes over the content of the nested one; after a rollback its own copy is
      // still right.
      if (keep) levels_[levels_.size() - 2] = std::move(Now());
      levels_.pop_back();
    }
    Compare();
  }

  void Compare() {
    table_.scope->Renew();
    ASSERT_EQ(table_.records->GetRecordCount(&Transaction()), Now().records.size());
    Content records;
    table_.records->Iterate(&Transaction(), [&](RefNr ref, const std::byte* record) {
      records.emplace(ref, ToString({record, table_.records->RecordLength()}));
      return TnxRecordIteratorResult::rirContinue;
    });
    ASSERT_EQ(records, Now().records);
    for (const auto& [blob, text] : Now().blobs) {
      TnxMemoryStream stream;
      ASSERT_EQ(table_.blobs->Read(&Transaction(), blob, 0, UINT32_MAX, links_, stream),
                ErrorCode::kSuccess);
      // Compared inside ASSERT_TRUE, so a failure doesn't print two texts that may be very long.
      ASSERT_TRUE(ToString(stream.Memory()) == text);
    }
  }

  DescribedTable table_;
  std::mt19937 random_;
  NoLinks links_;
  bool shrinking_ = false;
  Level committed_;
  // Makes one empty level: the 1 is a count, since a number can't become a Level.
  std::vector<Level> levels_{1};  // what the table holds at each level of the transaction
};

class TableModelTest : public testing::TestWithParam<DescribedTable::Settings> {};

// NX_MODEL_STEPS asks for more than the usual steps.
TEST_P(TableModelTest, HoldsWhatAPlainMapHolds) {
  const uint32_t steps = TestSetting("NX_MODEL_STEPS", 4000);
  for (uint32_t seed = 1; seed <= 3; ++seed) {
    SCOPED_TRACE(seed);
    // Made before the model and so destroyed after it, when the table no longer uses the folder.
    const TestFolder folder;
    DescribedTable::Settings settings = GetParam();
    settings.path = folder / "t.nx1";
    Model model(settings, seed);
    // A failed assertion only leaves the function it stands in, so the loop has to ask before each
    // step.
    for (uint32_t step = 0; step < steps && !HasFatalFailure(); ++step) model.Step();
  }
}

const std::vector<FieldSetup> kFields = {
    {nxtInt32}, {nxtShortString, 40}, {nxtNullString, 900}, {nxtByteArray, 10}};
constexpr std::string_view kSegmented = "nx1xDefault";
constexpr std::string_view kSimple = "nx1xSimple";

// Covers static records and variable ones with and without compression. The last two differ only
// in the block size.
INSTANTIATE_TEST_SUITE_P(
    Engines, TableModelTest,
    testing::Values(
        DescribedTable::Settings{.records = "Static", .blobs = kSegmented, .fields = kFields},
        DescribedTable::Settings{.records = "Variable", .blobs = kSimple, .fields = kFields},
        DescribedTable::Settings{
            .records = "Variable", .compression = "Smart", .blobs = kSegmented, .fields = kFields},
        DescribedTable::Settings{.records = "Variable",
                                 .compression = "Smart",
                                 .blobs = kSegmented,
                                 .fields = kFields,
                                 .block_size = TnxBlockSize::nxbs64k}));

}  // namespace
}  // namespace nx
