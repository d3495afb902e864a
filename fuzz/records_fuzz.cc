#include "engine/storage/table/blob_testing.h"
#include "engine/storage/table_testing.h"
#include "fuzz/try.h"

// Damages a small table, then reads, changes and recovers what is left of it. The first byte of the
// input chooses the engines. The others are changes of the file, four bytes each: the block, the
// place in it in two, and the new value.

namespace {

using namespace nx;

// Reads every byte of the records it is given.
class Reader {
 public:
  explicit Reader(const DescribedTable& table) : length_(table.records->RecordLength()) {}
  TnxRecordIteratorResult operator()(RefNr, const std::byte* record) {
    for (size_t i = 0; i < length_; ++i) sum_ = sum_ + static_cast<uint8_t>(record[i]);
    return TnxRecordIteratorResult::rirContinue;
  }

 private:
  size_t length_;
  volatile uint32_t sum_ = 0;
};

DescribedTable::Settings SettingsFor(uint8_t choice) {
  using enum TnxFieldType;
  return {.records = choice % 3 == 0 ? "Static" : "Variable",
          .compression = choice % 3 == 1 ? "Null" : "Smart",
          .blobs = choice % 2 == 0 ? "nx1xDefault" : "nx1xSimple",
          .fields = {{nxtInt32}, {nxtShortString, 20}, {nxtNullString, 600}, {nxtWideString, 9}}};
}

// Block 0 is damaged only where these engines keep their sections.
void Damage(DescribedTable& table, Bytes changes) {
  TnxBaseTransaction& transaction = table.Transaction();
  uint32_t block_count = 1;
  while (table.File().ValidBlock(&transaction, block_count)) ++block_count;
  for (; changes.size() >= 4; changes = changes.subspan(4)) {
    Try([&] {  // a block that lost its number isn't found any more
      const uint32_t number = Load<uint8_t>(changes) % block_count;
      const MutableBytes block = table.File().DirtyBlock(transaction, number, 0);
      const size_t place = Load<uint16_t>(changes, 1);
      block[number == 0 ? block.size() - 2 - place % 28 : place % block.size()] = changes[3];
    });
  }
}

// Each block in memory of its own, so that a step outside is seen.
void Recover(const DescribedTable& table) {
  const TnxBlockAccess& file = table.File();
  for (TnxBlockNumber number = 1; file.ValidBlock(&table.Transaction(), number); ++number) {
    std::vector<std::byte> copy;
    Try([&] {
      const Bytes block = file.GetBlock(&table.Transaction(), number, 0);
      copy.assign(block.begin(), block.end());
    });
    table.records->RecoverIterate(copy, number, Reader(table));
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  DescribedTable table(SettingsFor(data[0]));
  std::vector<std::byte> record(table.records->RecordLength(), std::byte{'x'});
  std::fill_n(record.end() - 4, 4, std::byte{0});  // no field is null
  const std::vector<std::byte> text(12'000, std::byte{'y'});
  std::vector<RefNr> records;
  std::vector<RefNr> blobs;
  const auto transaction = [&]() -> TnxBaseTransaction& { return table.Transaction(); };
  const auto add = [&] {
    records.push_back(table.records->AddRecord(transaction(), record.data()));
    const RefNr blob = table.blobs->AddBlob(transaction());
    blobs.push_back(blob);
    table.blobs->Write(transaction(), blob, 0, Bytes(text).first(blobs.size() * 700 % text.size()));
  };
  for (int i = 0; i < 20; ++i) add();

  Damage(table, std::as_bytes(std::span(data, size)).subspan(1));
  Recover(table);
  table.Commit();
  table.Reopen();

  std::vector<std::byte> buffer(record.size());
  Reader read(table);
  Try([&] { table.records->Iterate(&transaction(), read); });
  Try([&] { table.records->IterateBackward(&transaction(), read); });
  NoLinks links;
  for (size_t i = 0; i < records.size(); ++i) {
    TnxMemoryStream stream;
    Try([&] { read(0, table.records->ReadRecord(&transaction(), records[i], buffer.data())); });
    Try([&] {
      static_cast<void>(table.blobs->Read(&transaction(), blobs[i], 0, UINT32_MAX, links, stream));
    });
    Try([&] {
      table.blobs->Write(transaction(), blobs[i], static_cast<uint32_t>(i * 100),
                         Bytes(text).first(3000));
    });
    Try([&] {
      table.records->UpdateRecord(transaction(), records[i], record.data(), buffer.data());
    });
    if (i % 2 == 0) {
      Try([&] { table.blobs->Truncate(transaction(), blobs[i], static_cast<uint32_t>(i * 50)); });
      Try([&] { table.records->DeleteRecord(transaction(), records[i]); });
    } else {
      Try([&] { table.blobs->DeleteBlob(transaction(), blobs[i]); });
    }
  }
  for (int i = 0; i < 9; ++i) Try(add);
  return 0;
}
