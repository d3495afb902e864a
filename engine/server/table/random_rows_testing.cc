#include "engine/server/table/random_rows_testing.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/dictionary/register_classes.h"
#include "engine/storage/register_classes.h"
#include "engine/storage/table/blob_testing.h"

namespace nx {
namespace {

enum Field : int32_t { kNumber, kGroup, kName, kText };

std::string ToString(Bytes bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
const std::byte* Data(const std::string& record) {
  return reinterpret_cast<const std::byte*>(record.data());
}

// A row's place in an index.
struct Entry {
  std::vector<std::byte> key;
  RefNr ref;
};

}  // namespace

void RandomRows::Describe(const Engines& engines, TnxDataDictionary& dictionary) {
  using enum TnxFieldType;
  RegisterDictionaryClasses();
  RegisterStorageClasses();

  TnxFieldsDescriptor& fields = dictionary.FieldsDescriptor();
  fields.AddField("Number", "", {nxtInt32});
  fields.AddField("Group", "", {nxtByte});
  fields.AddField("Name", "", {nxtWideString, 30}).AddLocaleDescriptor().SetLocale(0x0405);
  fields.AddField("Text", "", {nxtBlob});

  TnxFilesDescriptor& files = dictionary.FilesDescriptor();
  files.FileDescriptor(0).SetBlockSize(engines.block_size);
  const int32_t index_file = files.AddFile("nx2", TnxBlockSize::nxbs4k, "").Number();
  if (engines.records == "Variable") {
    auto& records = static_cast<TnxHeapRecordDescriptor&>(
        dictionary.AddRecordDescriptor(TnxHeapRecordDescriptor::kClass));
    records.AddRecordCompressionDescriptor().SetRecordCompressionEngine(engines.compression);
  }
  dictionary.RecordDescriptor()->SetRecordEngine(engines.records);
  dictionary.AddBlobDescriptor().SetBlobEngine(engines.blobs);

  // Adds indices of every kind. Each table has an index on record numbers from the start.
  TnxMainIndicesDescriptor& indices = *dictionary.IndicesDescriptor();
  const auto add = [&](std::string_view name, int32_t file, TnxIndexDups dups) -> auto& {
    return static_cast<TnxCompKeyDescriptor&>(
        indices.AddIndex(name, file, dups, "").KeyDescriptor());
  };
  add("Number", index_file, TnxIndexDups::idNull).Add(kNumber);
  add("Group", index_file, TnxIndexDups::idAll).Add(kGroup).kfdAscend = false;
  TnxCompKeyDescriptor& by_name = add("Name", 0, TnxIndexDups::idNone);
  static_cast<TnxTextKeyFieldDescriptor&>(by_name.Add(kName, TnxTextKeyFieldDescriptor::kClass))
      .tkfIgnoreCase = true;
  by_name.Add(kNumber).kfdNullBehaviour = TnxNullBehaviour::nbBottom;
}

RandomRows::Record RandomRows::RandomRecord(RefNr blob) {
  const TnxFieldsDescriptor& fields = table_.TableDescriptor().FieldsDescriptor();
  Record record(fields.RecordLength());
  fields.InitRecord(record.data());
  if (Pick(4) != 0)
    fields.fsdSetFieldByIndexAsVariant(record.data(), kNumber, Variant(Pick(100'000)));
  if (Pick(4) != 0) fields.fsdSetFieldByIndexAsVariant(record.data(), kGroup, Variant(Pick(5)));
  std::u16string name;
  for (uint32_t i = Pick(30); i > 0; --i) name += u"aAáčChHZž ŽšŘ"[Pick(13)];
  fields.fsdSetFieldByIndexAsVariant(record.data(), kName, Variant(name));
  std::byte stored[sizeof(RefNr)];
  Store<RefNr>(stored, blob);
  fields.SetRecordField(kText, record.data(), stored);
  return record;
}

std::string RandomRows::RandomText() {
  const uint32_t length = Pick(Pick(20) == 0 ? 100'000 : 2000);
  return std::string(length, static_cast<char>('a' + Pick(26)));
}

// Undoes a change that an index refuses.
template <typename Change>
bool RandomRows::InLevel(TnxBaseTransaction& transaction, Change change) {
  transaction.StartNested(true);
  if (change() == ErrorCode::kSuccess) {
    transaction.Commit();
    return true;
  }
  transaction.Rollback();
  table_.ForgetChanges(transaction);
  return false;
}

void RandomRows::Insert(TnxBaseTransaction& transaction, Rows& rows) {
  const std::string text = RandomText();
  Record record;
  RefNr ref = 0;
  const bool inserted = InLevel(transaction, [&] {
    const RefNr blob = table_.BlobEngine()->AddBlob(transaction);
    table_.BlobEngine()->Write(transaction, blob, 0, std::as_bytes(std::span(text)));
    record = RandomRecord(blob);
    ref = table_.RecordEngine().AddRecord(transaction, record.data());
    return table_.IndicesEngine()->InsertKeys(transaction, ref, record.data());
  });
  ASSERT_EQ(inserted, Fits(record, ref, rows));
  if (!inserted) return;
  ASSERT_TRUE(rows.emplace(ref, Row{ToString(record), text}).second);
}

void RandomRows::Update(TnxBaseTransaction& transaction, Rows& rows) {
  const auto row = PickOne(rows);
  if (row == rows.end()) return;
  const std::string text = RandomText();
  const TnxFieldsDescriptor& fields = table_.TableDescriptor().FieldsDescriptor();
  const auto blob = Load<RefNr>(fields.GetRecordField(kText, Data(row->second.record)));
  const Record record = RandomRecord(blob);
  Record old(record.size());
  const bool updated = InLevel(transaction, [&] {
    table_.BlobEngine()->Truncate(transaction, blob, 0);
    table_.BlobEngine()->Write(transaction, blob, 0, std::as_bytes(std::span(text)));
    table_.RecordEngine().UpdateRecord(transaction, row->first, record.data(), old.data());
    return table_.IndicesEngine()->UpdateKeys(transaction, row->first, old.data(), row->first,
                                              record.data());
  });
  ASSERT_EQ(ToString(old), row->second.record);
  ASSERT_EQ(updated, Fits(record, row->first, rows));
  if (updated) row->second = {ToString(record), text};
}

void RandomRows::Delete(TnxBaseTransaction& transaction, Rows& rows) {
  const auto row = PickOne(rows);
  if (row == rows.end()) return;
  const TnxFieldsDescriptor& fields = table_.TableDescriptor().FieldsDescriptor();
  const std::byte* record = Data(row->second.record);
  ASSERT_EQ(table_.IndicesEngine()->DeleteKeys(transaction, row->first, record),
            ErrorCode::kSuccess);
  table_.BlobEngine()->DeleteBlob(transaction, Load<RefNr>(fields.GetRecordField(kText, record)));
  table_.RecordEngine().DeleteRecord(transaction, row->first);
  rows.erase(row);
}

// True if no unique index would refuse the record because of another row.
bool RandomRows::Fits(const Record& record, RefNr ref, const Rows& rows) const {
  const TnxMainIndicesDescriptor& descriptor = *table_.TableDescriptor().IndicesDescriptor();
  for (int32_t i = 0; i < descriptor.IndexCount(); ++i) {
    const TnxIndexDups dups = descriptor.IndexDescriptor(i).idDups;
    const TnxBaseKeyEngine& keys =
        table_.IndicesEngine()->Index(static_cast<uint32_t>(i)).KeyEngine();
    std::vector<std::byte> key(keys.KeyLength());
    nxCheckErrorCode(keys.BuildKey(record.data(), ref, key.data()));
    if (dups == TnxIndexDups::idAll ||
        (dups == TnxIndexDups::idNull && keys.KeyContainsNulls(key.data())))
      continue;
    for (const auto& [other, row] : rows)
      if (other != ref && keys.CompareRecord(Data(row.record), other, record.data(), ref) == 0)
        return false;
  }
  return true;
}

RandomRows::Rows RandomRows::Read(const TnxBaseTransaction* transaction) const {
  const TnxFieldsDescriptor& fields = table_.TableDescriptor().FieldsDescriptor();
  NoLinks links;
  Rows rows;
  table_.RecordEngine().Iterate(transaction, [&](RefNr ref, const std::byte* record) {
    TnxMemoryStream text;
    nxCheckErrorCode(table_.BlobEngine()->Read(transaction,
                                               Load<RefNr>(fields.GetRecordField(kText, record)), 0,
                                               UINT32_MAX, links, text));
    rows.emplace(ref, Row{ToString({record, fields.RecordLength()}), ToString(text.Memory())});
    return TnxRecordIteratorResult::rirContinue;
  });
  EXPECT_EQ(table_.RecordEngine().GetRecordCount(transaction), rows.size());
  return rows;
}

void RandomRows::CompareIndices(const TnxBaseTransaction* transaction, const Rows& rows) {
  for (uint32_t i = 0; i < table_.IndicesEngine()->IndexCount(); ++i) {
    const TnxStaticKeyBstarTreeIndexEngine& index = table_.IndicesEngine()->Index(i);
    SCOPED_TRACE(index.IndexName());
    const TnxBaseKeyEngine& keys = index.KeyEngine();
    std::vector<Entry> entries;
    for (const auto& [ref, row] : rows) {
      entries.push_back({std::vector<std::byte>(keys.KeyLength()), ref});
      nxCheckErrorCode(keys.BuildKey(Data(row.record), ref, entries.back().key.data()));
    }
    std::ranges::stable_sort(entries, [&](const Entry& a, const Entry& b) {
      return keys.CompareKey(a.key.data(), b.key.data()) < 0;
    });
    ASSERT_EQ(index.GetKeyCount(transaction), entries.size());

    // The part between two keys; all of it when there are none.
    TnxRangeInfo ends[2];
    std::vector<RefNr> expected;
    if (!entries.empty()) {
      for (TnxRangeInfo& end : ends)
        end = {entries[Pick(entries.size())].key, 0, 0, Pick(2) == 0, Pick(3) != 0};
    }
    for (const Entry& entry : entries) {
      const auto outside = [&](const TnxRangeInfo& end, int direction) {
        if (!end.riValid) return false;
        const int order = direction * keys.CompareKey(entry.key.data(), end.riKey.data());
        return order < 0 || (order == 0 && end.riExclusive);
      };
      if (!outside(ends[0], 1) && !outside(ends[1], -1)) expected.push_back(entry.ref);
    }
    const IndexSelection selection{&ends[0], &ends[1]};
    std::vector<RefNr> found;
    TnxBaseIndexPath path(index);
    const auto take = [&](RefNr ref, const std::byte* record) {
      EXPECT_EQ(ToString({record, table_.RecordEngine().RecordLength()}), rows.at(ref).record);
      found.push_back(ref);
      return TnxRecordIteratorResult::rirContinue;
    };
    index.Iterate(transaction, selection, std::nullopt, TnxRecordIterator(take), path);
    ASSERT_EQ(found, expected);
    if (expected.empty()) continue;
    const uint32_t position = 1 + Pick(expected.size());
    ASSERT_EQ(index.RecNoSet(transaction, selection, false, position, path), ErrorCode::kSuccess);
    ASSERT_EQ(path.RefNr(), expected[position - 1]);
    uint32_t again = 0;
    ASSERT_EQ(index.RecNoGet(transaction, selection, false, path, again), ErrorCode::kSuccess);
    ASSERT_EQ(again, position);
  }
}

}  // namespace nx
