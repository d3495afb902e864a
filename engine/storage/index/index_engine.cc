/*
 * Implements key lookup, stepping and path upkeep for one index on top of an IndexTree. A path has
 * a key, a record number and the place where it was last seen, so it outlives changes to the tree:
 * a step finds that place again, moves a short-lived walk by one entry and sets the path on the
 * result. FindKey and Step repeat such single steps until a key passes the filter or leaves the
 * wanted range. Inserting and deleting change the tree first and then put the caller's path on the
 * new place.
 */
#include "engine/storage/index/index_engine.h"

#include <array>
#include <vector>

#include "engine/dictionary/descriptor/data_dictionary.h"

namespace nx {

using enum TnxIndexPathPosition;
using namespace index_page;

namespace {

// idNull makes a difference only if the key can contain nulls at all. Otherwise it falls through
// and the index refuses equal keys, as a unique one does.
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
// Indexed by the value of TnxSearchKeyAction, so the rows must keep the enum's order. With keys
// 10, 20, 20, 30 and a search for 20, skaGreater puts the bound behind both 20s and steps forward
// to 30, while skaSmaller puts it before them and steps back to 10.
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

uint64_t SmallestBlock(const TnxIndexDescriptor& descriptor) {
  return IndexPageLayout::SmallestBlock(descriptor.KeyDescriptor().GetKeyLen(),
                                        KeysAreRefs(descriptor),
                                        DuplicatesOf(descriptor) != IndexTree::Duplicates::kNone);
}

[[noreturn]] void RaiseKeyTooLong(const TnxIndexDescriptor& descriptor) {
  throw EnxServerException(ErrorCode::kKeyTooLong,
                           fmt::format("Maximum key size has been exceeded. Index: #{} {}",
                                       descriptor.Number(), descriptor.Name()));
}

bool IsSet(const TnxRangeInfo* end) { return end != nullptr && end->riValid; }

// Keeps the leaf's mark beside page and slot; Locate passes it to FindLeaf to learn whether the
// page can still serve as a hint.
TnxBaseIndexPath::Place PathPlace(const IndexPlace& place, const std::byte* leaf) {
  return {place.page, place.slot, Mark(leaf)};
}

// A walk that stands before the path's entry, or where that would be. As long as the path's page is
// the same leaf, the entry is mostly still in its slot, and a key between two entries of the leaf
// belongs there.
IndexWalk Locate(const IndexTree& tree, const TnxBaseTransaction* transaction,
                 const TnxBaseIndexPath& path) {
  const IndexBound bound{.key = path.Key(), .ref = path.RefNr()};
  const TnxBaseIndexPath::Place& hint = path.FoundAt();
  const std::byte* leaf = tree.FindLeaf(transaction, hint.page, hint.mark);
  if (leaf == nullptr) return tree.At(transaction, bound);
  // The leaf may have lost or gained entries since, so the old slot is checked against its present
  // bounds before it is read.
  if (hint.slot >= FirstItem(leaf) && hint.slot < EndItem(leaf)) {
    const std::byte* entry = tree.Layout().Entry(leaf, hint.slot);
    if (tree.Layout().Ref(entry) == path.RefNr() &&
        std::memcmp(entry, path.Key(), path.KeyLength()) == 0)
      return IndexWalk(tree, transaction, hint.page, leaf, hint.slot);
  }
  const uint32_t slot = tree.SlotAt(leaf, bound);
  // At either edge the leaf alone can't tell whether the key belongs here or in a neighbouring
  // leaf: a key larger than all its entries gets EndItem, wherever it should go. The whole tree is
  // searched then.
  if (slot == FirstItem(leaf) || slot == EndItem(leaf)) return tree.At(transaction, bound);
  return IndexWalk(tree, transaction, hint.page, leaf, slot);
}

}  // namespace

void TnxStaticKeyBstarTreeIndexEngine::CheckValidDescriptor(TnxIndexDescriptor& descriptor) {
  CheckDefaultEngine("index", descriptor.idIndexEngine);
  TnxBaseKeyEngine::CheckValidBaseFromDescriptor(descriptor.KeyDescriptor());
  const TnxDataDictionary& dictionary = *descriptor.Dictionary();
  TnxFileDescriptor& file = descriptor.Files()->FileDescriptor(descriptor.FileNumber());
  // Tries the present block size first and only goes up, so a file that already has larger blocks
  // keeps them.
  for (auto code = static_cast<uint8_t>(file.BlockSize()); code < kFileBlockSizes; ++code) {
    const auto size = static_cast<TnxBlockSize>(code);
    if (dictionary.UsableBlockSize(size) >= SmallestBlock(descriptor))
      return file.SetBlockSize(size);
  }
  RaiseKeyTooLong(descriptor);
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
      bookmark_handler_(static_cast<int32_t>(home.index), *key_engine_) {
  if (home.file.UsableBlockSize() < SmallestBlock(descriptor)) RaiseKeyTooLong(descriptor);
}

// The bookmark handler gets the number when it is constructed, so it is built anew after the tree
// has lowered its own.
void TnxStaticKeyBstarTreeIndexEngine::LowerIndexNumber() {
  tree_.LowerIndexNumber();
  bookmark_handler_ = TnxBookmarkHandler(static_cast<int32_t>(IndexNumber()), *key_engine_);
}

bool TnxStaticKeyBstarTreeIndexEngine::InsertKey(TnxBaseTransaction& transaction,
                                                 const std::byte* key, RefNr ref,
                                                 TnxBaseIndexPath* path) {
  const std::optional<IndexPlace> place = tree_.Insert(transaction, key, ref);
  if (!place) return false;
  // The page is read after the insertion, so that the path gets the mark of the changed leaf.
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
    // The path keeps the deleted key and number but takes the neighbour's place. The last argument
    // marks it as deleted, so that a later step doesn't skip a living entry.
    path->SetTo(crack->after ? ippOnCrackAfter : ippOnCrackBefore, key, ref,
                PathPlace(place, tree_.ReadPage(&transaction, place.page)), true);
  }
  return true;
}

// The place before or behind all keys that equal this one.
IndexBound TnxStaticKeyBstarTreeIndexEngine::BesideEqual(IndexBound key, bool behind) const {
  // Whole keys are compared without counting their fields.
  if (key.partial_length == 0 &&
      std::cmp_greater_equal(key.field_count, key_engine_->MaxFieldCount()))
    key.field_count = 0;
  // The number is part of the order, so these special values put the bound on one side of all
  // entries with that key, whatever their numbers are.
  key.ref = behind ? IndexBound::kBehindEqual : IndexBound::kBeforeEqual;
  return key;
}

bool TnxStaticKeyBstarTreeIndexEngine::FindKey(const TnxBaseTransaction* transaction,
                                               const IndexBound& key, TnxSearchKeyAction action,
                                               const TnxBaseFilterEngine* key_filter,
                                               TnxBaseIndexPath& path) const {
  const Aim& aim = kAims[static_cast<size_t>(action)];
  // An exit without Found leaves the path at an end of the table. Equal searches pass true here
  // even when they walk backwards.
  PathSearch search(path, aim.forward || aim.equal_only);
  const IndexBound bound = BesideEqual(key, aim.behind_equal);
  const auto is_equal = [&] {
    // Compares with the field counts of the bound, so a search for the first fields alone matches
    // keys that begin with them.
    return key_engine_->CompareKey(path.Key(), key.key, bound.field_count, bound.partial_length) ==
           0;
  };
  const auto to_first_candidate = [&] {
    const BlockScope scope;
    IndexWalk walk = tree_.At(transaction, bound);
    if (walk.Step(aim.forward) == nullptr) return false;
    SetPath(walk, path);
    return true;
  };

  TimeoutPace pace;
  bool on_key = to_first_candidate();
  // For equal searches the first other key ends the loop. With 10, 20, 20, 30 and a filter that
  // hides 20, skaEqualFirst looks at both 20s, reaches 30 and stops there, while skaGreaterEqual
  // returns 30.
  for (; on_key && (!aim.equal_only || is_equal()); pace.Step()) {
    if (Passes(key_filter, path.Key())) {
      search.Found();
      return true;
    }
    on_key = StepOnce(transaction, nullptr, aim.forward, path);
  }
  if (!aim.equal_only) return false;

  // Stands beside the first other key in that direction. If there is none, beside the last key.
  if (!on_key) {
    // A cleared path enters from an end of the table, so one step against the search direction
    // leads to the last key when searching forward and to the first when searching backward. If
    // there is none either, the index is empty.
    path.Clear();
    if (!StepOnce(transaction, nullptr, !aim.forward, path)) return false;
  }
  // If another key was reached, the gap lies on the side the search came from: before it when
  // walking forward, behind it when walking backward. If none was, the path stands on the
  // outermost key and the gap lies on its far side.
  on_key == aim.forward ? path.SetToCrackBefore() : path.SetToCrackAfter();
  search.Found();
  return false;
}

bool TnxStaticKeyBstarTreeIndexEngine::Outside(const std::byte* key, const TnxRangeInfo* end,
                                               bool is_start) const {
  if (!IsSet(end)) return false;
  const int order =
      key_engine_->VisitOrder(end->riFieldCount, end->riPartitial,
                              [&](const auto& compare) { return compare(key, end->riKey.data()); });
  // An order below zero means that the key comes before the end's key. That is outside at the
  // start of a range and inside at its end; above zero it is the other way round.
  return order == 0 ? end->riExclusive : (order < 0) == is_start;
}

IndexWalk TnxStaticKeyBstarTreeIndexEngine::WalkAt(const TnxBaseTransaction* transaction,
                                                   const TnxRangeInfo* end, bool is_start,
                                                   IndexTree::Way* way) const {
  if (!IsSet(end)) return is_start ? tree_.Begin(transaction, way) : tree_.End(transaction, way);
  // The bound goes behind the equal keys for an exclusive start or an inclusive end, and before
  // them for an inclusive start or an exclusive end.
  return tree_.At(transaction, BesideEqual(end->Key(), end->riExclusive == is_start), way);
}

// Sets the path on the entry that the walk stepped over last.
void TnxStaticKeyBstarTreeIndexEngine::SetPath(const IndexWalk& walk,
                                               TnxBaseIndexPath& path) const {
  const std::byte* entry = walk.Entry();
  path.SetTo(ippOnKey, entry, tree_.Layout().Ref(entry), PathPlace(walk.EntryPlace(), walk.Leaf()));
}

bool TnxStaticKeyBstarTreeIndexEngine::Step(const TnxBaseTransaction* transaction,
                                            const IndexSelection& selection, bool forward,
                                            TnxBaseIndexPath& path) const {
  if (forward ? path.IsEof() : path.IsBof()) return false;
  PathSearch search(path, forward);
  // The near end matters only while the path is outside the table; a path on a key goes on from
  // there.
  for (TimeoutPace pace; StepOnce(transaction, selection.NearEnd(forward), forward, path);
       pace.Step()) {
    // Asked before the filter, so a filter that hides everything can't carry the walk beyond the
    // range.
    if (Outside(path.Key(), selection.FarEnd(forward), !forward)) break;
    if (!Passes(selection.key_filter, path.Key())) continue;
    search.Found();
    return true;
  }
  return false;
}

// Steps to the neighbouring entry, without filters or a range. False when there is none.
bool TnxStaticKeyBstarTreeIndexEngine::StepOnce(const TnxBaseTransaction* transaction,
                                                const TnxRangeInfo* near_end, bool forward,
                                                TnxBaseIndexPath& path) const {
  const BlockScope scope;
  IndexWalk walk = WalkFrom(transaction, near_end, forward, path);
  const TnxBlockNumber leaf = walk.LeafNumber();
  if (walk.Step(forward) == nullptr) return false;
  if (walk.LeafNumber() != leaf) CheckThreadTimeout();
  SetPath(walk, path);
  return true;
}

// Returns a walk whose next step in that direction leads to the path's neighbour.
IndexWalk TnxStaticKeyBstarTreeIndexEngine::WalkFrom(const TnxBaseTransaction* transaction,
                                                     const TnxRangeInfo* near_end, bool forward,
                                                     TnxBaseIndexPath& path) const {
  if (!path.IsInside()) return WalkAt(transaction, near_end, forward);
  IndexWalk walk = Validate(transaction, path);
  // With keys 10, 20, 30 and the path on 20, the walk stands before 20: a forward step must pass
  // over 20 to reach 30, a backward step gives 10 as it is. On the crack after 20, both directions
  // start behind it. A deleted path already stands in its gap and skips nothing.
  const bool behind_entry = path.IsOnKey() ? forward : path.Position() == ippOnCrackAfter;
  if (behind_entry && !path.IsDeleted()) walk.Skip(1, kToEnd);
  return walk;
}

// Returns a walk that stands before the path's entry, in the same leaf. If the entry is gone, the
// walk stands in the gap that it left.
IndexWalk TnxStaticKeyBstarTreeIndexEngine::Validate(const TnxBaseTransaction* transaction,
                                                     TnxBaseIndexPath& path) const {
  if (!path.KeyValid()) BuildPathKey(transaction, path);
  const IndexWalk gap = Locate(tree_, transaction, path);
  if (gap.Leaf() == nullptr) {
    path.SetToBof();
    return gap;
  }
  IndexWalk walk = gap;
  const std::byte* entry = walk.Next();
  // Equal bytes settle it quickly; keys that differ in bytes can still compare as equal, so the
  // key engine decides otherwise.
  const bool same_key =
      entry != nullptr && (std::memcmp(entry, path.Key(), path.KeyLength()) == 0 ||
                           key_engine_->CompareKey(entry, path.Key()) == 0);
  if (same_key && tree_.Layout().Ref(entry) == path.RefNr() && !path.IsDeleted()) {
    path.SetTo(path.Position(), entry, path.RefNr(), PathPlace(walk.EntryPlace(), walk.Leaf()));
    // Goes back over the entry that Next has passed, since callers expect the walk before it.
    walk.Skip(1, kToStart);
    return walk;
  }
  // The position after a key survives only if no equal key follows the gap; otherwise the path now
  // stands before whatever follows.
  const bool stays_behind = !same_key && path.Position() == ippOnCrackAfter;
  path.SetTo(stays_behind ? ippOnCrackAfter : ippOnCrackBefore, path.Key(), path.RefNr(),
             PathPlace({gap.LeafNumber(), gap.Slot()}, gap.Leaf()), true);
  return gap;
}

// Builds the key of a path that was set on a record by its number alone.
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
  // Indexed by TnxKeyErrorType, so the texts must keep the order of its values.
  static constexpr std::array kOperations = {"Insert", "Delete", "Modify/Delete", "Modify/Insert",
                                             "BulkCreate"};
  return nxSetMessage(
      ErrorCode::kKeyViolation,
      fmt::format("{}\r\nOperation: {}\r\nFile: \"{}\"\r\nIndex: \"{}\"\r\nKey: {}\r\nRefNr: {}",
                  kStandardMessageMark, kOperations[static_cast<size_t>(operation)], file_name_,
                  name_, key_engine_->KeyAsString(key), ref));
}

}  // namespace nx
