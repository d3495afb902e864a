#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/register_classes.h"
#include "engine/storage/file/storage_testing.h"
#include "engine/storage/index/indices_engine.h"

namespace nx {

// Indices on a table's records, which are a number that may be missing. The records themselves are
// nowhere.
class TestIndices {
 public:
  // The longer the keys, the fewer it takes to make many pages.
  explicit TestIndices(const std::vector<TnxIndexDups>& indices, int32_t filler_length = 1) {
    RegisterDictionaryClasses();
    dictionary.FieldsDescriptor().AddField("Number", "", {TnxFieldType::nxtInt32});
    dictionary.FieldsDescriptor().AddField("Filler", "",
                                           {TnxFieldType::nxtByteArray, filler_length});
    Descriptor().Clear();
    for (const TnxIndexDups dups : indices) AddDescriptor(dups);
    dictionary.CheckValid(true);
    TnxSimpleIndicesEngine::CheckValidDescriptor(Descriptor());
    engine =
        TnxSimpleIndicesEngine::CreateEngine(Descriptor(), files, nullptr, *storage.transaction);
    storage.Commit();
  }

  TnxMainIndicesDescriptor& Descriptor() { return *dictionary.IndicesDescriptor(); }
  void AddDescriptor(TnxIndexDups dups) {
    TnxIndexDescriptor& index =
        Descriptor().AddIndex("Index" + std::to_string(made_++), 0, dups, "");
    auto& key = static_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor());
    key.Add(0);
    key.Add(1);
  }
  void RemoveIndex(uint32_t number) {
    Descriptor().RemoveIndex(static_cast<int32_t>(number));
    engine->RemoveIndex(*storage.transaction, number);
  }
  void Reopen() {
    engine =
        TnxSimpleIndicesEngine::OpenEngine(Descriptor(), files, nullptr, storage.transaction.get());
  }

  std::vector<std::byte> Record(std::optional<int32_t> number) const {
    const TnxFieldsDescriptor& fields = dictionary.FieldsDescriptor();
    std::vector<std::byte> record(fields.RecordLength());
    fields.InitRecord(record.data());
    const std::vector<std::byte> filler(fields.FieldDescriptor(1).Length());
    fields.SetRecordField(1, record.data(), filler.data());
    if (number) {
      std::byte value[sizeof(int32_t)];
      Store<int32_t>(value, *number);
      fields.SetRecordField(0, record.data(), value);
    }
    return record;
  }
  std::vector<std::byte> Key(std::optional<int32_t> number) const {
    const TnxBaseKeyEngine& key_engine = engine->Index(0).KeyEngine();
    std::vector<std::byte> key(key_engine.KeyLength());
    nxCheckErrorCode(key_engine.BuildKey(Record(number).data(), 0, key.data()));
    return key;
  }

  ErrorCode Insert(std::optional<int32_t> number, RefNr ref, TnxBaseIndexPath* path = nullptr) {
    return engine->InsertKeys(*storage.transaction, ref, Record(number).data(), path);
  }
  ErrorCode Delete(std::optional<int32_t> number, RefNr ref, TnxBaseIndexPath* path = nullptr) {
    return engine->DeleteKeys(*storage.transaction, ref, Record(number).data(), path);
  }

  // `array` as in index_counters.
  uint32_t Counter(uint32_t index, size_t array) {
    return engine->Index(index).Tree().Counter(storage.transaction.get(), array);
  }

  TnxDataDictionary dictionary;
  MemoryStorage storage;
  TnxBlockAccess* const files[1] = {&storage.access};
  std::unique_ptr<TnxSimpleIndicesEngine> engine;

 private:
  int made_ = 0;  // indices, some of which may be gone
};

}  // namespace nx
