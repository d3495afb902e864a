#include "engine/storage/index/index_testing.h"
#include "fuzz/try.h"

// Damages a small index, then walks through it, searches and changes it. The first byte of the
// input chooses the index. The others are changes of the file, four bytes each: the block, the
// place in it in two, and the new value.

namespace {

using namespace nx;

void Damage(TestIndices& table, Bytes changes) {
  TnxBaseTransaction& transaction = *table.storage.transaction;
  uint32_t block_count = 1;
  while (table.storage.access.ValidBlock(&transaction, block_count)) ++block_count;
  for (; changes.size() >= 4; changes = changes.subspan(4)) {
    const uint32_t number = 1 + Load<uint8_t>(changes) % (block_count - 1);
    Try([&] {  // a block whose own number is wrong already is refused
      const MutableBytes block = table.storage.access.DirtyBlock(transaction, number, 0);
      block[Load<uint16_t>(changes, 1) % block.size()] = changes[3];
    });
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  TestIndices table({static_cast<TnxIndexDups>(data[0] % 3)}, data[0] % 2 == 0 ? 900 : 100);
  const auto number = [](int32_t i) { return i * 37 % 200; };
  for (int32_t i = 0; i < 200; ++i) (void)table.Insert(number(i), i + 1);
  Damage(table, std::as_bytes(std::span(data, size)).subspan(1));
  table.storage.Commit();

  const TnxStaticKeyBstarTreeIndexEngine& index = table.engine->Index(0);
  const auto transaction = [&] { return table.storage.transaction.get(); };
  TnxBaseIndexPath path(index);
  const TnxRangeInfo start{table.Key(20), 1, 0, false, true};
  const TnxRangeInfo end{table.Key(150), 1, 0, false, true};
  const IndexSelection selection{&start, &end};
  for (const bool flip_order : {false, true}) {
    uint32_t position = 0;
    Try([&] { (void)index.RecNoSet(transaction(), selection, flip_order, 90, path); });
    Try([&] { (void)index.RecNoGet(transaction(), selection, flip_order, path, position); });
  }
  Try([&] { (void)index.EstimateRecordCount(transaction(), selection); });
  for (int32_t i = 0; i < 200; ++i) {
    Try([&] {
      const auto action = static_cast<TnxSearchKeyAction>(i % 11);
      const std::vector<std::byte> key = table.Key(number(i));
      index.FindKey(transaction(), {.key = key.data()}, action, nullptr, path);
    });
    Try([&] { index.NextKey(transaction(), nullptr, path); });
    Try([&] { index.PrevKey(transaction(), nullptr, path); });
    Try([&] {
      (void)(i % 3 == 0 ? table.Insert(i + 200, i + 1) : table.Delete(number(i), i + 1));
    });
  }
  Try([&] { table.engine->Index(0).DeleteAllKeys(*transaction()); });
  return 0;
}
