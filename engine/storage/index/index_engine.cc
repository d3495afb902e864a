#include "engine/storage/index/index_engine.h"

#include <array>
#include <vector>

#include "engine/dictionary/data_dictionary.h"
#include "engine/dictionary/filter_engine.h"

namespace nx {

using enum TnxIndexPathPosition;
using namespace index_page;

namespace {

IndexTree::Duplicates DuplicatesOf(const TnxIndexDescriptor& descriptor) {
  switch (descriptor.idDups) {
    case TnxIndexDups::idAll:
      return IndexTree::Duplicates::kAll;
    case TnxIndexDups::idNull:
      if (descriptor.KeyDescriptor().CanContainNulls()) return IndexTree::Duplicates::kWithNulls;
      [[fallthrough]];
    default:
      return IndexTree::Duplicates::kNone;
  }
}

bool KeysAreRefs(const TnxIndexDescriptor& descriptor) {
  return dynamic_cast<const TnxRefKeyDescriptor*>(&descriptor.KeyDescriptor()) != nullptr;
}

// What an action looks for: the first entry behind a bound or the last one before it.
struct Aim {
  bool behind_equal;  // the bound lies behind the entries with an equal key, not before them
  bool forward;
  bool equal_only;
};
constexpr std::array<Aim, 11> kAims = {{
    {false, true, true},    // skaEqualFirst
    {false, true, false},   // skaGreaterEqual
    {true, true, false},    // skaGreater
    {true, false, true},    // skaEqualLast
    {true, false, false},   // skaSmallerEqual
    {false, false, false},  // skaSmaller
    {false, true, true},    // skaAnyEqual
    {false, true, false},   // skaAnyGreaterEqual
    {true, true, false},    // skaAnyGreater
    {true, false, false},   // skaAnySmallerEqual
    {false, false, false},  // skaAnySmaller
}};

TnxBaseIndexPath::Place PathPlace(const IndexPlace& place, const std::byte* leaf) {
  return {place.page, place.slot, ChangeCounter(leaf), Load<TnxLSN>(leaf + block_header::kLsn)};
}

// The path's entry is still where it was. Other changes after a rollback can give a page the same
// counter and LSN, so the entry has a say too.
bool IsUnchanged(const IndexPageLayout& layout, const std::byte* leaf,
                 const TnxBaseIndexPath& path) {
  const TnxBaseIndexPath::Place& known = path.FoundAt();
  if (path.IsDeleted() || ChangeCounter(leaf) != known.change_counter ||
      Load<TnxLSN>(leaf + block_header::kLsn) != known.lsn || known.slot < FirstItem(leaf) ||
      known.slot >= EndItem(leaf))
    return false;
  const std::byte* entry = layout.Entry(leaf, known.slot);
  return layout.Ref(entry) == path.RefNr() && std::memcmp(entry, path.Key(), path.KeyLength()) == 0;
}

// Steps over the entry on the wanted side of a crack or, where there is none, on the other one.
// Returns how that entry sees the crack; nothing when there is no entry at all.
std::optional<TnxIndexPathPosition> StepBeside(IndexWalk& walk, TnxIndexPathPosition wanted) {
  const IndexWalk crack = walk;
  const bool before_entry = wanted == ippOnCrackBefore;
  if (walk.Step(before_entry) != nullptr) return wanted;
  walk = crack;
  if (walk.Step(!before_entry) == nullptr) return std::nullopt;
  return before_entry ? ippOnCrackAfter : ippOnCrackBefore;
}

}  // namespace

void TnxStaticKeyBstarTreeIndexEngine::CheckValidDescriptor(TnxIndexDescriptor& descriptor) {
  CheckDefaultEngine("index", descriptor.idIndexEngine);
  TnxBaseKeyEngine::CheckValidBaseFromDescriptor(descriptor.KeyDescriptor());
  const TnxDataDictionary& dictionary = *descriptor.Dictionary();
  TnxFileDescriptor& file = descriptor.Files()->FileDescriptor(descriptor.FileNumber());
  const uint64_t needed = IndexPageLayout::SmallestBlock(
      descriptor.KeyDescriptor().GetKeyLen(), KeysAreRefs(descriptor),
      DuplicatesOf(descriptor) != IndexTree::Duplicates::kNone);
  for (auto code = static_cast<uint8_t>(file.BlockSize()); code < kFileBlockSizes; ++code) {
    const auto size = static_cast<TnxBlockSize>(code);
    if (dictionary.UsableBlockSize(size) >= needed) return file.SetBlockSize(size);
  }
  throw EnxServerException(ErrorCode::kKeyTooLong,
                           fmt::format("Maximum key size has been exceeded. Index: #{} {}",
                                       descriptor.Number(), descriptor.Name()));
}

TnxStaticKeyBstarTreeIndexEngine::TnxStaticKeyBstarTreeIndexEngine(
    const TnxIndexDescriptor& descriptor, const IndexTree::Home& home,
    const TnxBaseRecordEngine* record_engine)
    : TnxBaseSubEngine(home.owner, home.file.TableVersion()),
      key_engine_(TnxBaseKeyEngine::CreateFor(descriptor.KeyDescriptor())),
      record_engine_(record_engine),
      file_name_(home.file.FileName()),
      name_(descriptor.Name()),
      tree_(*key_engine_, KeysAreRefs(descriptor), DuplicatesOf(descriptor), home),
      bookmark_handler_(static_cast<int32_t>(home.index), *key_engine_) {}

void TnxStaticKeyBstarTreeIndexEngine::LowerIndexNumber() {
  tree_.LowerIndexNumber();
  bookmark_handler_ = TnxBookmarkHandler(static_cast<int32_t>(IndexNumber()), *key_engine_);
}

bool TnxStaticKeyBstarTreeIndexEngine::InsertKey(TnxBaseTransaction& transaction,
                                                 const std::byte* key, RefNr ref,
                                                 TnxBaseIndexPath* path) {
  const std::optional<IndexPlace> place = tree_.Insert(transaction, key, ref);
  if (!place) return false;
  if (path != nullptr && path->IndexEngine() == this)
    path->SetTo(ippOnKey, key, ref, PathPlace(*place, tree_.ReadPage(&transaction, place->page)));
  return true;
}

bool TnxStaticKeyBstarTreeIndexEngine::DeleteKey(TnxBaseTransaction& transaction,
                                                 const std::byte* key, RefNr ref,
                                                 TnxBaseIndexPath* path) {
  const std::optional<IndexTree::Crack> crack = tree_.Remove(transaction, key, ref);
  if (!crack) return false;
  if (path == nullptr || path->IndexEngine() != this) return true;
  const IndexPlace& place = crack->neighbour;
  if (place.page == kNoBlock) {
    path->SetToBof();
  } else {
    path->SetTo(crack->after ? ippOnCrackAfter : ippOnCrackBefore, key, ref,
                PathPlace(place, tree_.ReadPage(&transaction, place.page)), true);
  }
  return true;
}

bool TnxStaticKeyBstarTreeIndexEngine::Passes(const TnxBaseFilterEngine* filter,
                                              const std::byte* buffer) {
  return filter == nullptr || filter->MatchesBuffer(buffer);
}

IndexBound TnxStaticKeyBstarTreeIndexEngine::BoundAt(const SearchKey& key,
                                                     bool behind_equal) const {
  IndexBound bound{.key = key.key,
                   .ref = behind_equal ? IndexBound::kBehindEqual : IndexBound::kBeforeEqual};
  const auto all_fields = static_cast<uint32_t>(key_engine_->MaxFieldCount());
  if (key.partial_length != 0 || (key.field_count != 0 && key.field_count < all_fields)) {
    bound.field_count = key.field_count;
    bound.partial_length = key.partial_length;
  } else if (key.ref != 0 && tree_.OrderedByRef()) {
    bound.ref = key.ref + (behind_equal ? 1 : 0);
  }
  return bound;
}

bool TnxStaticKeyBstarTreeIndexEngine::FindKey(const TnxBaseTransaction* transaction,
                                               const SearchKey& key, TnxSearchKeyAction action,
                                               const TnxBaseFilterEngine* key_filter,
                                               TnxBaseIndexPath& path) const {
  const Aim& aim = kAims[static_cast<size_t>(action)];
  PathSearch search(path, aim.forward || aim.equal_only);
  const IndexBound bound = BoundAt(key, aim.behind_equal);
  const auto is_equal = [&](const std::byte* entry) {
    const int order =
        bound.IsOfWholeKey()
            ? key_engine_->CompareKey(entry, key.key)
            : key_engine_->CompareKey(entry, key.key, bound.field_count, bound.partial_length);
    return order == 0 && (!bound.IsOfRecord() || tree_.Layout().Ref(entry) == key.ref);
  };

  const IndexWalk start = tree_.At(transaction, bound);
  IndexWalk walk = start;
  while (const std::byte* entry = walk.Step(aim.forward)) {
    if (aim.equal_only && !is_equal(entry)) break;
    if (!Passes(key_filter, entry)) continue;
    SetPath(ippOnKey, walk, path);
    search.Found();
    return true;
  }
  if (!aim.equal_only) return false;
  walk = start;
  if (const auto crack = StepBeside(walk, ippOnCrackBefore)) {
    SetPath(*crack, walk, path);
    search.Found();
  }
  return false;
}

void TnxStaticKeyBstarTreeIndexEngine::SetPath(TnxIndexPathPosition position, const IndexWalk& walk,
                                               TnxBaseIndexPath& path) const {
  const std::byte* entry = walk.Entry();
  path.SetTo(position, entry, tree_.Layout().Ref(entry), PathPlace(walk.EntryPlace(), walk.Leaf()));
}

bool TnxStaticKeyBstarTreeIndexEngine::Step(const TnxBaseTransaction* transaction,
                                            const TnxBaseFilterEngine* key_filter, bool forward,
                                            TnxBaseIndexPath& path) const {
  if (forward ? path.IsEof() : path.IsBof()) return false;
  PathSearch search(path, forward);
  IndexWalk walk = WalkFrom(transaction, forward, path);
  while (const std::byte* entry = walk.Step(forward)) {
    if (!Passes(key_filter, entry)) continue;
    SetPath(ippOnKey, walk, path);
    search.Found();
    return true;
  }
  return false;
}

// Stands where the path stands, with the path's own entry behind it if there is one.
IndexWalk TnxStaticKeyBstarTreeIndexEngine::WalkFrom(const TnxBaseTransaction* transaction,
                                                     bool forward, TnxBaseIndexPath& path) const {
  if (!path.IsOnKey() && !path.IsOnCrack())
    return forward ? tree_.Begin(transaction) : tree_.End(transaction);
  const std::byte* leaf = Validate(transaction, path);
  if (leaf == nullptr) return IndexWalk(tree_, transaction);
  const bool behind_entry =
      forward ? path.Position() != ippOnCrackBefore : path.Position() == ippOnCrackAfter;
  const TnxBaseIndexPath::Place& place = path.FoundAt();
  return IndexWalk(tree_, transaction, place.page, leaf, place.slot + (behind_entry ? 1 : 0));
}

const std::byte* TnxStaticKeyBstarTreeIndexEngine::Validate(const TnxBaseTransaction* transaction,
                                                            TnxBaseIndexPath& path) const {
  if (!path.IsOnKey() && !path.IsOnCrack()) return nullptr;
  if (!path.KeyValid()) BuildPathKey(transaction, path);

  const TnxBaseIndexPath::Place known = path.FoundAt();
  const std::byte* leaf = tree_.FindLeaf(transaction, known.page);
  if (leaf != nullptr && IsUnchanged(tree_.Layout(), leaf, path)) return leaf;

  // As long as the page is the same leaf, a key between two of its entries belongs there.
  const IndexBound bound{.key = path.Key(), .ref = path.RefNr()};
  IndexWalk walk(tree_, transaction);
  if (leaf != nullptr && Mark(ChangeCounter(leaf)) == Mark(known.change_counter)) {
    const uint32_t slot = tree_.SlotAt(leaf, bound);
    if (slot > FirstItem(leaf) && slot < EndItem(leaf))
      walk = IndexWalk(tree_, transaction, known.page, leaf, slot);
  }
  if (walk.Leaf() == nullptr) walk = tree_.At(transaction, bound);

  IndexWalk found = walk;
  const std::byte* entry = found.Next();
  if (entry != nullptr && key_engine_->CompareKey(entry, path.Key()) == 0 &&
      (!tree_.OrderedByRef() || tree_.Layout().Ref(entry) == path.RefNr())) {
    const bool deleted = path.IsDeleted();
    path.SetTo(path.Position(), deleted ? path.Key() : entry,
               deleted ? path.RefNr() : tree_.Layout().Ref(entry),
               PathPlace(found.EntryPlace(), found.Leaf()), deleted);
    return found.Leaf();
  }
  const auto crack =
      StepBeside(walk, path.Position() == ippOnCrackAfter ? ippOnCrackAfter : ippOnCrackBefore);
  if (!crack) {
    path.SetToBof();
    return nullptr;
  }
  path.SetTo(*crack, path.Key(), path.RefNr(), PathPlace(walk.EntryPlace(), walk.Leaf()), true);
  return walk.Leaf();
}

// For a path that was put on a record whose data weren't at hand.
void TnxStaticKeyBstarTreeIndexEngine::BuildPathKey(const TnxBaseTransaction* transaction,
                                                    TnxBaseIndexPath& path) const {
  const TnxBaseRecordEngine& records = RecordEngine("ValidateIndexPath");
  std::vector<std::byte> buffer(records.RecordLength());
  const ErrorCode built =
      path.BuildKey(records.ReadRecord(transaction, path.RefNr(), buffer.data()));
  if (built != ErrorCode::kSuccess) throw EnxServerException(built);
}

const TnxBaseRecordEngine& TnxStaticKeyBstarTreeIndexEngine::RecordEngine(
    std::string_view operation) const {
  if (record_engine_ != nullptr) return *record_engine_;
  throw EnxServerException(ErrorCode::kNotSupported,
                           fmt::format("{} requires a RecordEngine", operation));
}

void TnxStaticKeyBstarTreeIndexEngine::FillExceptionData(
    InxExceptionDataContainer& container) const {
  const IndexTree::Duplicates duplicates = tree_.AllowedDuplicates();
  container.AddInteger("IndexNumber", IndexNumber());
  container.AddString("IndexName", name_);
  container.AddBoolean("Dups", duplicates != IndexTree::Duplicates::kNone);
  container.AddBoolean("DupsNullOnly", duplicates == IndexTree::Duplicates::kWithNulls);
  container.AddBoolean("KeysAreRefs", tree_.Layout().ref_offset == 0);
  container.AddObject("KeyEngine", *key_engine_);
}

ErrorCode TnxStaticKeyBstarTreeIndexEngine::GetKeyError(TnxKeyErrorType operation,
                                                        const std::byte* key, RefNr ref) const {
  static constexpr std::array kOperations = {"Insert", "Delete", "Modify/Delete", "Modify/Insert",
                                             "BulkCreate"};
  return nxSetMessage(
      ErrorCode::kKeyViolation,
      fmt::format("{}\r\nOperation: {}\r\nFile: \"{}\"\r\nIndex: \"{}\"\r\nKey: {}\r\nRefNr: {}",
                  kStandardMessageMark, kOperations[static_cast<size_t>(operation)], file_name_,
                  name_, key_engine_->KeyAsString(key), ref));
}

}  // namespace nx
