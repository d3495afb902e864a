/*
 * Damages the image of a good table file, then opens and uses it as if nothing had happened. The
 * good image is built once in memory and copied for each input, so no damage carries over.
 * Refusals by exception are accepted at each step, while a block given out twice or a stream that
 * changes through mere allocation ends the process. The table is opened a second time to see what
 * the first use left behind.
 */
#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/storage_testing.h"
#include "engine/storage/table/stream_engine.h"

namespace {

using namespace nx;

constexpr size_t kBlock = 4096;
constexpr int32_t kOwner = 7;
constexpr uint32_t kSignature = BlockSignature("TEST");
const std::string kTable = "/db/t.nx1";

// A size does not convert to std::byte inside braces, so this picks the constructor with count and
// value, not a list of two elements.
std::vector<std::byte> Content(size_t size) { return {size, std::byte{'x'}}; }

const TnxBaseStreamDescriptor& StreamDescriptor() {
  static const TnxDataDictionary dictionary;
  return *dictionary.StreamDescriptor();
}

// A table with everything that block 0 leads to: streams, nested tables and free blocks, of each so
// many that their lists continue in further blocks.
Disk MakeTable() {
  RecordingFileSystem system(Disk{{"/db/", {}}});
  TnxBufferManager manager("/tmp");
  TestTable table(manager, kTable);
  const BlockScope scope;
  TestTransaction transaction(manager);
  const auto streams =
      TnxSimpleStreamEngine::CreateEngine(StreamDescriptor(), table.access, transaction);
  streams->WriteNamedStream(transaction, "DICT", Content(10'000));
  streams->WriteNamedStream(transaction, "a", Content(5'000));
  streams->WriteNamedStream(transaction, "b", {});
  // Use asks for these IDs again, at and just outside the lower bound, inside, and at the upper
  // bound, 139.
  for (int32_t id = 100; id < 140; ++id) TnxBlockAccess(table.access, id).DirtyHeader(transaction);
  std::vector<TnxBlockNumber> free(30);
  for (TnxBlockNumber& number : free)
    number = table.access.GetNewBlock(transaction, kOwner, kSignature).number;
  // The blocks are freed only after all thirty were taken; taking and freeing by turns might hand
  // out the same one again and again.
  for (const TnxBlockNumber number : free) table.access.DeleteBlock(transaction, number);
  transaction.Commit();
  return system.Now();
}

// Each eight bytes of the input do one damage: a changed word, a block in another one's place, or a
// cut end.
void Damage(std::vector<std::byte>& file, Bytes input) {
  // Byte 0 chooses the damage, byte 1 the block, bytes 2 and 3 the offset, and the last four are
  // the value. A rest of fewer than eight bytes is ignored.
  for (; input.size() >= 8; input = input.subspan(8)) {
    const size_t blocks = file.size() / kBlock;
    // An earlier cut may have left less than one block, and the remainders below would then divide
    // by zero.
    if (blocks == 0) return;
    const size_t block = Load<uint8_t>(input, 1) % blocks * kBlock;
    // The highest offset is 4092, so the four bytes written there still end within the block.
    const size_t offset = Load<uint16_t>(input, 2) % (kBlock - 3);
    const auto value = Load<uint32_t>(input, 4);
    switch (Load<uint8_t>(input) % 8) {
      case 0:
        std::copy_n(file.begin() + static_cast<ptrdiff_t>(value % blocks * kBlock), kBlock,
                    file.begin() + static_cast<ptrdiff_t>(block));
        break;
      case 1:
        // The result is always shorter and need not end at a block: 40960 bytes with the value
        // 50000 become 9040, two blocks and 848 bytes.
        file.resize(value % file.size());
        break;
      default:
        Store<uint32_t>(file, block + offset, value);
    }
  }
}

// What a table's user would do. Any of it may be refused.
template <typename Operation>
void Try(Operation operation) {
  // Work done before the exception stays done. Other exceptions pass through and end the run.
  try {
    operation();
  } catch (const EnxBaseException&) {
  }
}

// The streams that can be read.
std::map<std::string, std::vector<std::byte>> ReadStreams(const TnxSimpleStreamEngine& streams,
                                                          const TnxBaseTransaction* transaction) {
  std::map<std::string, std::vector<std::byte>> contents;
  for (const char* const name : {"DICT", "a", "b"}) {
    // A stream that can't be read gets no entry, while an empty one gets an empty entry, so
    // comparing two maps also shows a stream that appeared or vanished.
    Try([&] {
      TnxMemoryStream content;
      if (streams.ReadNamedStream(transaction, name, content) == ErrorCode::kSuccess)
        contents[name].assign(content.Memory().begin(), content.Memory().end());
    });
  }
  return contents;
}

void Use(TestTable& table, TnxBufferManager& manager) {
  const BlockScope scope;
  const auto streams = TnxSimpleStreamEngine::OpenEngine(table.access);
  streams->Initialize(StreamDescriptor());
  // Read before anything is allocated, as the measure for the second reading below.
  const auto contents = ReadStreams(*streams, nullptr);
  TestTransaction transaction(manager);
  std::vector<TnxBlockNumber> blocks;
  Try([&] {
    for (int i = 0; i < 40; ++i)
      blocks.push_back(table.access.GetNewBlock(transaction, kOwner, kSignature).number);
  });
  // Whatever the file says, nobody gets a block twice, or one that is in use.
  std::ranges::sort(blocks);
  // Sorting has put equal numbers side by side, the only place where adjacent_find looks. A trap
  // is no exception, so the Try around Use can't swallow it.
  if (std::ranges::adjacent_find(blocks) != blocks.end()) __builtin_trap();
  // Nothing was written to the streams since the first reading, so a difference means that
  // allocation took one of their blocks.
  if (ReadStreams(*streams, &transaction) != contents) __builtin_trap();
  for (const int32_t id : {0, 99, 100, 120, 139, 200})
    Try([&] { TnxBlockAccess(table.access, id).DirtyHeader(transaction); });
  Try([&] { (void)streams->DeleteNamedStream(transaction, "DICT"); });
  Try([&] { streams->WriteNamedStream(transaction, "a", Content(20'000)); });
  Try([&] {
    for (const TnxBlockNumber number : blocks) table.access.DeleteBlock(transaction, number);
  });
  Try([&] { transaction.Commit(); });
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const Disk whole = MakeTable();
  Disk disk = whole;
  Damage(disk.at(kTable), std::as_bytes(std::span(data, size)));
  // Stands before the manager and the tables so that it outlives them.
  const RecordingFileSystem system(std::move(disk));
  TnxBufferManager manager("/tmp");
  Try([&] {
    TestTable table(manager, kTable);
    Use(table, manager);
  });
  Try([&] { TestTable(manager, kTable); });
  return 0;
}
