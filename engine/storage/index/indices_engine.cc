/*
 * Creates, opens, changes and removes the B* trees of a table. The header of a file has a section
 * with the number of one counters block, which holds root, key count and key length for the trees
 * in that file. Creating and opening both append to indices_ through AddEngine, so the count of
 * indices so far is also the number of the next one. A changed record goes through ChangeKeys,
 * which builds its keys first and then changes one tree after the other; Fill loads trees in bulk.
 */
#include "engine/storage/index/indices_engine.h"

#include <algorithm>

#include "engine/dictionary/descriptor/index_descriptor.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/index/index_bulk_builder.h"

namespace nx {
namespace {

constexpr uint8_t kSectionSize = sizeof(TnxBlockNumber);

[[noreturn]] void RaiseIndexNumber(uint32_t number) {
  throw EnxServerException(
      ErrorCode::kIndexNumberOutOfRange,
      fmt::format("Index number passed to routine is out of range [{}]", number));
}

}  // namespace

void TnxSimpleIndicesEngine::CheckValidDescriptor(TnxBaseIndicesDescriptor& descriptor) {
  CheckDefaultEngine("indices", descriptor.IndicesEngine);
  for (int32_t i = 0; i < descriptor.IndexCount(); ++i)
    TnxStaticKeyBstarTreeIndexEngine::CheckValidDescriptor(descriptor.IndexDescriptor(i));
}

TnxSimpleIndicesEngine::TnxSimpleIndicesEngine(const TnxBaseIndicesDescriptor& descriptor,
                                               BlockAccessList files,
                                               const TnxBaseRecordEngine* record_engine)
    : TnxBaseSubEngine(descriptor.ID(), FileAt(files, 0).TableVersion()),
      descriptor_(descriptor),
      files_(files.begin(), files.end()),
      record_engine_(record_engine) {}

std::unique_ptr<TnxSimpleIndicesEngine> TnxSimpleIndicesEngine::CreateEngine(
    const TnxBaseIndicesDescriptor& descriptor, BlockAccessList files,
    const TnxBaseRecordEngine* record_engine, TnxBaseTransaction& transaction,
    bool add_to_existing) {
  auto engine = std::make_unique<TnxSimpleIndicesEngine>(descriptor, files, record_engine);
  // The header section has to stand in a file before CreateIndex can look up its counters there.
  // It starts as kNoBlock, and a file that no index names keeps that value.
  for (TnxBlockAccess* file : files) {
    const BlockScope scope;
    file->AddHeaderSection(transaction, descriptor.HeaderSection(), kSectionSize, add_to_existing);
    engine->SetCountersOf(*file, transaction, kNoBlock);
  }
  for (int32_t i = 0; i < descriptor.IndexCount(); ++i) engine->CreateIndex(transaction);
  if (add_to_existing) engine->Fill(transaction, engine->indices_);
  return engine;
}

std::unique_ptr<TnxSimpleIndicesEngine> TnxSimpleIndicesEngine::OpenEngine(
    const TnxBaseIndicesDescriptor& descriptor, BlockAccessList files,
    const TnxBaseRecordEngine* record_engine, const TnxBaseTransaction* transaction) {
  auto engine = std::make_unique<TnxSimpleIndicesEngine>(descriptor, files, record_engine);
  for (int32_t i = 0; i < descriptor.IndexCount(); ++i) engine->OpenIndex(transaction);
  return engine;
}

uint32_t TnxSimpleIndicesEngine::DescriptorCount() const {
  return static_cast<uint32_t>(descriptor_.IndexCount());
}

const TnxIndexDescriptor& TnxSimpleIndicesEngine::NextDescriptor() const {
  return descriptor_.IndexDescriptor(static_cast<int32_t>(IndexCount()));
}

TnxBlockNumber TnxSimpleIndicesEngine::CountersOf(const TnxBlockAccess& file,
                                                  const TnxBaseTransaction* transaction) const {
  return Load<TnxBlockNumber>(
      file.Header(transaction),
      file.FindHeaderSection(transaction, descriptor_.HeaderSection(), kSectionSize));
}

void TnxSimpleIndicesEngine::SetCountersOf(TnxBlockAccess& file, TnxBaseTransaction& transaction,
                                           TnxBlockNumber counters) {
  Store<TnxBlockNumber>(
      file.DirtyHeader(transaction),
      file.FindHeaderSection(&transaction, descriptor_.HeaderSection(), kSectionSize), counters);
}

// Number and descriptor both come from IndexCount(), so they are read before push_back raises it.
// The reference returned stays good when indices_ grows, since the engine itself lives on the
// heap.
TnxStaticKeyBstarTreeIndexEngine& TnxSimpleIndicesEngine::AddEngine(TnxBlockAccess& file,
                                                                    TnxBlockNumber counters) {
  const uint32_t number = IndexCount();
  IndexKeys index;
  index.engine = std::make_unique<TnxStaticKeyBstarTreeIndexEngine>(
      NextDescriptor(), IndexTree::Home{file, ID(), counters, number}, record_engine_);
  index.old_key.resize(index.engine->KeyEngine().KeyLength());
  index.new_key.resize(index.engine->KeyEngine().KeyLength());
  indices_.push_back(std::move(index));
  return *indices_.back().engine;
}

void TnxSimpleIndicesEngine::OpenIndex(const TnxBaseTransaction* transaction) {
  const BlockScope scope;
  const uint32_t number = IndexCount();
  TnxBlockAccess& file = FileAt(files_, NextDescriptor().FileNumber());
  const TnxBlockNumber counters = CountersOf(file, transaction);
  if (counters == kNoBlock) throw EnxServerException(ErrorCode::kCorruptHeader);
  const uint32_t key_length = AddEngine(file, counters).KeyEngine().KeyLength();
  const Bytes block = ReadBlock(file, transaction, counters, ID(), kIndexBlock);
  // Entries of another length would be read at the wrong offsets, so a stored length that differs
  // from the descriptor's ends the opening.
  if (index_counters::KeyLength(block.data(), number) != key_length)
    throw EnxServerException(ErrorCode::kCorruptHeader);
}

void TnxSimpleIndicesEngine::CreateIndex(TnxBaseTransaction& transaction) {
  const BlockScope scope;
  const uint32_t number = IndexCount();
  TnxBlockAccess& file = FileAt(files_, NextDescriptor().FileNumber());
  TnxBlockNumber counters = CountersOf(file, &transaction);
  // The first index in a file brings the counters block along, later ones in the same file share
  // it.
  if (counters == kNoBlock) {
    const TnxBlockAccess::NewBlock block = file.GetNewBlock(transaction, ID(), kIndexSignature);
    index_counters::Initialize(block.bytes.data());
    counters = block.number;
    SetCountersOf(file, transaction, counters);
  }
  const uint32_t key_length = AddEngine(file, counters).KeyEngine().KeyLength();
  // Slots go by the index number, which counts across the files: with index 0 in file 0 and index
  // 1 in file 1, the block of file 1 uses slot 1.
  std::byte* block = ChangeBlock(file, transaction, counters, ID(), kIndexBlock).data();
  index_counters::SetKeyLength(block, number, key_length);
  index_counters::Set(block, index_counters::kRoots, number, kNoBlock);
  index_counters::Set(block, index_counters::kKeyCounts, number, 0);
}

void TnxSimpleIndicesEngine::AddIndex(TnxBaseTransaction& transaction, uint32_t number) {
  // The descriptor must already list the new index, behind those that are open: with 3 open, it
  // has 4 and the number is 3.
  if (number != IndexCount() || number + 1 != DescriptorCount()) RaiseIndexNumber(number);
  CreateIndex(transaction);
  Fill(transaction, std::span(indices_).last(1));
}

void TnxSimpleIndicesEngine::RebuildIndex(TnxBaseTransaction& transaction, uint32_t number,
                                          Progress progress) {
  if (number >= IndexCount()) RaiseIndexNumber(number);
  Index(number).DeleteAllKeys(transaction);
  Fill(transaction, std::span(indices_).subspan(number, 1), progress);
}

// The filter of an index may read BLOBs, so the walk gives up its scope for each batch.
void TnxSimpleIndicesEngine::Fill(TnxBaseTransaction& transaction,
                                  std::span<const IndexKeys> indices, Progress progress) const {
  if (record_engine_ == nullptr) return;
  TnxBaseBulkBuilder builder;
  for (const IndexKeys& index : indices) builder.AddIndex(transaction, *index.engine);
  uint32_t read = 0;
  record_engine_->IterateBatches(&transaction, {}, [&](RecordBatch& batch) {
    batch.Detach();
    for (uint32_t i = 0; i < batch.Count(); ++i)
      nxCheckErrorCode(builder.InsertKey(batch.Refs()[i], batch.Records()[i]));
    // Hears the running total: batches of 100, 100 and 40 records give 100, 200 and 240.
    if (progress) (*progress)(read += batch.Count());
    return true;
  });
  builder.Finalize(transaction);
}

// The trees are emptied while their counters blocks still exist, and the engines are dropped
// before those are freed. The header goes back to kNoBlock, so that it doesn't name a free block.
void TnxSimpleIndicesEngine::DeleteAll(TnxBaseTransaction& transaction) {
  for (const IndexKeys& index : indices_) index.engine->DeleteAllKeys(transaction);
  indices_.clear();
  const BlockScope scope;
  for (TnxBlockAccess* file : files_) {
    const TnxBlockNumber counters = CountersOf(*file, &transaction);
    if (counters == kNoBlock) continue;
    file->DeleteBlock(transaction, counters);
    SetCountersOf(*file, transaction, kNoBlock);
  }
}

void TnxSimpleIndicesEngine::RemoveIndex(TnxBaseTransaction& transaction, uint32_t number) {
  // The descriptor has already lost the index: with 4 open, it must have 3.
  if (number >= IndexCount() || IndexCount() != DescriptorCount() + 1) RaiseIndexNumber(number);
  Index(number).DeleteAllKeys(transaction);
  const BlockScope scope;
  // Numbers count across the files, so the slot is taken out of each counters block, also where
  // the index had no tree.
  for (TnxBlockAccess* file : files_) {
    const TnxBlockNumber counters = CountersOf(*file, &transaction);
    if (counters == kNoBlock) continue;
    index_counters::Remove(ChangeBlock(*file, transaction, counters, ID(), kIndexBlock).data(),
                           number);
  }
  indices_.erase(indices_.begin() + number);
  // Engines behind it follow their slots: after removing 1 of 0 to 3, the old 2 and 3 become 1 and
  // 2.
  for (uint32_t i = number; i < IndexCount(); ++i) Index(i).LowerIndexNumber();
}

bool TnxSimpleIndicesEngine::NLSVersionChanged() const {
  return std::ranges::any_of(indices_, [](const IndexKeys& index) {
    return index.engine->KeyEngine().NLSVersionChanged();
  });
}

uint64_t TnxSimpleIndicesEngine::PagesTaken() const {
  uint64_t pages = 0;
  for (const IndexKeys& index : indices_) pages += index.engine->Tree().PagesTaken();
  return pages;
}

// Builds all keys, then changes one index after the other. When one refuses, those before it go
// back to the old keys.
ErrorCode TnxSimpleIndicesEngine::ChangeKeys(TnxBaseTransaction& transaction,
                                             const std::optional<Version>& from,
                                             const std::optional<Version>& to,
                                             TnxBaseIndexPath* path) {
  // No tree is touched yet, so an error here needs no undoing.
  for (IndexKeys& index : indices_)
    if (const ErrorCode error = index.Build(from, to); error != ErrorCode::kSuccess) return error;
  if (path != nullptr) path_before_ = *path;
  const uint64_t pages_before = PagesTaken();
  try {
    for (size_t i = 0; i < indices_.size(); ++i) {
      // An index that refuses has put itself back, so the loop below begins with the one before
      // it: when 2 refuses, 1 and 0 are restored. When 0 refuses, nothing is.
      const ErrorCode error = indices_[i].Change(transaction, from, to, path);
      if (error == ErrorCode::kSuccess) continue;
      while (i-- > 0) indices_[i].Restore(transaction, from, to);
      // Restore is given no path to move, so the saved copy puts it back.
      if (path != nullptr) *path = path_before_;
      return error;
    }
    return ErrorCode::kSuccess;
  } catch (...) {
    // When the sum is as before, the exception is taken to have come before any change, and the
    // level stays unmarked.
    if (PagesTaken() != pages_before) transaction.TransLevel().MarkCorrupted();
    throw;
  }
}

// A key may be missing because there is no such version, like the old one of an insert, or because
// the index leaves the record out. Both are success with has_key false, and Change then skips that
// half.
ErrorCode TnxSimpleIndicesEngine::IndexKeys::Build(const std::optional<Version>& from,
                                                   const std::optional<Version>& to) {
  const auto build = [&](const std::optional<Version>& version, std::byte* key, bool& has_key) {
    has_key = false;
    if (!version) return ErrorCode::kSuccess;
    const ErrorCode built = engine->KeyEngine().BuildKey(version->record, version->ref, key);
    if (built == kNotIndexed) return ErrorCode::kSuccess;
    has_key = built == ErrorCode::kSuccess;
    return built;
  };
  const ErrorCode error = build(from, old_key.data(), has_old_key);
  return error != ErrorCode::kSuccess ? error : build(to, new_key.data(), has_new_key);
}

ErrorCode TnxSimpleIndicesEngine::IndexKeys::Change(TnxBaseTransaction& transaction,
                                                    const std::optional<Version>& from,
                                                    const std::optional<Version>& to,
                                                    TnxBaseIndexPath* path) {
  // One key of two means an insert or a delete, none means nothing to do. With both, the ref
  // counts too: equal keys are a change when ref 7 becomes 9, but none when it stays 7.
  changed = has_old_key != has_new_key;
  if (has_old_key && has_new_key)
    changed =
        from->ref != to->ref || engine->KeyEngine().CompareKey(old_key.data(), new_key.data()) != 0;
  if (!changed) return ErrorCode::kSuccess;
  // The old entry goes first, so that it can't stand in the way of an equal key with another ref.
  // If it isn't there, the tree no longer agrees with the records, hence the mark.
  if (has_old_key && !engine->DeleteKey(transaction, old_key.data(), from->ref, path)) {
    transaction.TransLevel().MarkCorrupted();
    return engine->GetKeyError(to ? TnxKeyErrorType::etModifyDelete : TnxKeyErrorType::etDelete,
                               old_key.data(), from->ref);
  }
  if (!has_new_key || engine->InsertKey(transaction, new_key.data(), to->ref, path))
    return ErrorCode::kSuccess;
  // The new key never got in, so Restore must not delete it and just puts the old one back, if
  // there was one. The bytes in new_key stay for the error below.
  has_new_key = false;
  Restore(transaction, from, to);
  return engine->GetKeyError(from ? TnxKeyErrorType::etModifyInsert : TnxKeyErrorType::etInsert,
                             new_key.data(), to->ref);
}

// Undoes Change in reverse: the new key out, then the old one in. Indices that Change left alone
// are skipped. A step that fails leaves the tree at odds with the records.
void TnxSimpleIndicesEngine::IndexKeys::Restore(TnxBaseTransaction& transaction,
                                                const std::optional<Version>& from,
                                                const std::optional<Version>& to) {
  if (!changed) return;
  if ((has_new_key && !engine->DeleteKey(transaction, new_key.data(), to->ref)) ||
      (has_old_key && !engine->InsertKey(transaction, old_key.data(), from->ref)))
    transaction.TransLevel().MarkCorrupted();
}

}  // namespace nx
