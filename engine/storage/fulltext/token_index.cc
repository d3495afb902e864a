/*
 * Keeps the stored keys of a full-text index in step with its records. Update asks the derived
 * class for the record's place before and after the change, lets it build keys from the filtered
 * tokens, and merges the two sorted key lists so that just the differences reach ProcessToken. One
 * derived class stores a key with the record's reference number in an index of the table. The
 * other sets a bit for the record in a bit array, whose number the tree holds under the key.
 * Prepare has to run before the other steps, since they use the key engine that it chooses.
 */
#include "engine/storage/fulltext/token_index.h"

#include <algorithm>
#include <string>

#include "engine/dictionary/fulltext/token_index_descriptor.h"
#include "engine/dictionary/fulltext/token_key_engine.h"
#include "engine/storage/fulltext/bit_arrays.h"
#include "engine/storage/fulltext/token_backlog.h"
#include "engine/storage/index/indices_engine.h"

namespace nx {
namespace {

using IndexEngine = TnxStaticKeyBstarTreeIndexEngine;

// The engine reports a refusal by returning false, which becomes an exception here. For a bit
// array index, the reference number is that of the array, not of a record.
void ChangeKey(IndexEngine& index, TnxBaseTransaction& transaction, const std::byte* key, RefNr ref,
               bool add) {
  if (add ? index.InsertKey(transaction, key, ref) : index.DeleteKey(transaction, key, ref)) return;
  throw EnxServerException(
      index.GetKeyError(add ? TnxKeyErrorType::etInsert : TnxKeyErrorType::etDelete, key, ref));
}

class MainIndexTokenIndex final : public TokenIndex {
 public:
  MainIndexTokenIndex(std::string index_name, TokenFilters filters, bool may_refuse)
      : TokenIndex(std::move(filters)),
        index_name_(std::move(index_name)),
        may_refuse_(may_refuse) {}

 private:
  // The table's indices get other engines and numbers when one of them is added or removed.
  const TokenKeyEngine& Prepare(const Change& change) override {
    // Only a match ends this search, so the index must be among the main indices of the change.
    uint32_t number = 0;
    while (change.main_indices.Index(number).IndexName() != index_name_) ++number;
    index_ = &change.main_indices.Index(number);
    keys_ = &static_cast<const TnxMainIndexTokenKeyEngine&>(index_->KeyEngine());
    return *keys_;
  }

  // Two versions with equal places count as unmoved. Without locations in the keys the place is 0,
  // so a record that goes from location 5 to 9 keeps its keys for unchanged tokens; with them, all
  // its keys are replaced.
  [[nodiscard]] std::optional<uint32_t> PlaceOf(const Version& version) const override {
    if (version.record == nullptr || keys_->FilteredOut(version.record)) return std::nullopt;
    return keys_->IncludeLocation() ? version.location.value_or(0) : 0;
  }

  // Update calls this only if there are no old keys to remove. The tokens are filtered now,
  // because the backlog gets them as this index stores them.
  bool PutOff(const Change& change, uint32_t location) override {
    if (may_refuse_) return false;
    backlog_.Add(change.transaction, *index_, Filtered(change.to.tokens), change.ref, location);
    return true;
  }

  // The field isn't part of the key. A word that occurs in two fields therefore gives two equal
  // keys, of which Collect keeps one.
  void BuildKeys(std::u16string_view token, int16_t /*field*/, uint32_t location) override {
    keys_->InternalBuildKey(token, location, NewKey());
  }

  void ProcessToken(const Change& change, const std::byte* key, uint32_t /*location*/,
                    bool add) override {
    // A key to be deleted may come from an insertion that was put off, so the backlog goes first.
    // The scope opens after that and covers just this one key.
    backlog_.CatchUp();
    const BlockScope scope;
    ChangeKey(*index_, change.transaction, key, change.ref, add);
  }

  const std::string index_name_;
  const bool may_refuse_;
  TokenBacklog backlog_;
  IndexEngine* index_ = nullptr;
  const TnxMainIndexTokenKeyEngine* keys_ = nullptr;
};

// Locations are cut into segments, so that no bit array is longer than 64 KB.
constexpr uint32_t kSegmentSize = 1 << 19;
// Takes the place of the segment number in the key of a directory. No real segment gets it: the
// highest 32-bit location, divided by 2^19, gives 8191.
constexpr uint16_t kDirectorySegment = 0xFFFF;
constexpr int16_t kAnyField = -1;

class BitArrayTokenIndex final : public TokenIndex {
 public:
  // The first index may be the reverse one; then there is no second.
  BitArrayTokenIndex(const TnxBitArrayTokenIndexDescriptor& descriptor, TokenFilters filters,
                     TnxBaseBlobEngine& blobs, IndexEngine& first, IndexEngine* second)
      : TokenIndex(std::move(filters)),
        per_field_(descriptor.PerFieldIndex),
        per_location_(descriptor.PerLocationIndex),
        has_directory_(descriptor.SegmentIndex),
        blobs_(blobs),
        first_(first),
        second_(second),
        keys_(KeysOf(first)),
        path_(first) {}

 private:
  static const TnxBitArrayTokenKeyEngine& KeysOf(const IndexEngine& index) {
    const auto* keys = dynamic_cast<const TnxBitArrayTokenKeyEngine*>(&index.KeyEngine());
    if (keys == nullptr) throw EnxServerException(ErrorCode::kInvalidDescriptor);
    return *keys;
  }

  const TokenKeyEngine& Prepare(const Change& /*change*/) override { return keys_; }

  [[nodiscard]] std::optional<uint32_t> PlaceOf(const Version& version) const override {
    return version.location;
  }

  // Location 1,000,000 falls into segment 1, and its bit there is 475,712. With both flags set, a
  // token gets one key for its own field and one for any field.
  void BuildKeys(std::u16string_view token, int16_t field, uint32_t location) override {
    const auto segment = static_cast<uint16_t>(location / kSegmentSize);
    if (per_field_) keys_.InternalBuildKey(segment, token, field, NewKey());
    if (per_location_) keys_.InternalBuildKey(segment, token, kAnyField, NewKey());
  }

  void ProcessToken(const Change& change, const std::byte* key, uint32_t location,
                    bool add) override {
    const BlockScope scope;
    // The directory tells which segments have a bit array for the token, so it changes only with
    // the first bit of a segment or the last one.
    if (!ChangeBit(change.transaction, key, location % kSegmentSize, add) || !has_directory_)
      return;
    // The segment number stands at the start of the key, so overwriting it is enough to make the
    // directory's key. Location 1,000,000 has bit 1 there.
    std::vector<std::byte> directory(key, key + keys_.KeyLength());
    Store<uint16_t>(directory.data(), kDirectorySegment);
    ChangeBit(change.transaction, directory.data(), location / kSegmentSize, add);
  }

  // Returns whether the bit array came or went by it.
  bool ChangeBit(TnxBaseTransaction& transaction, const std::byte* key, uint32_t bit, bool add) {
    BitArrays arrays(blobs_, transaction);
    // Leaves the path at the key, from which the array's number is read below. A missing key means
    // that there is no array yet: adding creates one, removing fails.
    if (!first_.FindKey(&transaction, {key}, TnxSearchKeyAction::skaEqualFirst, nullptr, path_)) {
      if (!add) throw EnxServerException(first_.GetKeyError(TnxKeyErrorType::etDelete, key, 0));
      ChangeKeys(transaction, key, arrays.CreateNew(bit), true);
      return true;
    }
    if (add) arrays.SetBit(path_.RefNr(), bit);
    if (add || !arrays.ClearBit(path_.RefNr(), bit)) return false;
    // Uses the stored spelling. Tokens that the locale takes as equal may differ when they are
    // spelled from their ends.
    ChangeKeys(transaction, path_.Key(), path_.RefNr(), false);
    return true;
  }

  // Both trees hold the same array number. The second key is built anew from the parts of the
  // first, since its engine spells the token differently and may have another key length.
  void ChangeKeys(TnxBaseTransaction& transaction, const std::byte* key, RefNr array, bool add) {
    ChangeKey(first_, transaction, key, array, add);
    if (second_ == nullptr) return;
    std::vector<std::byte> reversed(second_->KeyEngine().KeyLength());
    KeysOf(*second_).InternalBuildKey(Load<uint16_t>(key), keys_.Token(key), keys_.FieldOf(key),
                                      reversed.data());
    ChangeKey(*second_, transaction, reversed.data(), array, add);
  }

  const bool per_field_;
  const bool per_location_;
  const bool has_directory_;
  TnxBaseBlobEngine& blobs_;
  IndexEngine& first_;
  IndexEngine* const second_;
  const TnxBitArrayTokenKeyEngine& keys_;
  TnxBaseIndexPath path_;
};

}  // namespace

std::unique_ptr<TokenIndex> TokenIndex::For(const TnxMainIndexTokenIndexDescriptor& descriptor,
                                            TokenFilters filters, bool may_refuse) {
  // The new object keeps only the name and searches by it at each change, so the name has to lead
  // to this very index.
  const TnxIndexDescriptor& index = descriptor.MainIndex();
  // Only a damaged dictionary has the name twice.
  if (index.FindParentOfType<TnxBaseIndicesDescriptor>()->GetDescriptorFromName(index.Name()) !=
      &index)
    throw EnxServerException(ErrorCode::kNameNotUnique);
  return std::make_unique<MainIndexTokenIndex>(index.Name(), std::move(filters), may_refuse);
}

std::unique_ptr<TokenIndex> TokenIndex::For(const TnxBitArrayTokenIndexDescriptor& descriptor,
                                            TokenFilters filters, TnxSimpleIndicesEngine* indices,
                                            TnxBaseBlobEngine* blobs) {
  const auto engine = [&](const TnxIndexDescriptor* index) {
    return index == nullptr ? nullptr : &indices->Index(static_cast<uint32_t>(index->Number()));
  };
  IndexEngine* first = engine(descriptor.IndexDescriptor());
  IndexEngine* second = engine(descriptor.ReverseIndexDescriptor());
  // A lone reverse index becomes the first, so that the rest of the code needs no special case for
  // it.
  if (first == nullptr) std::swap(first, second);
  if (first == nullptr || !(descriptor.PerFieldIndex || descriptor.PerLocationIndex))
    return nullptr;
  if (blobs == nullptr) throw EnxServerException(ErrorCode::kInvalidDescriptor);
  return std::make_unique<BitArrayTokenIndex>(descriptor, std::move(filters), *blobs, *first,
                                              second);
}

void TokenIndex::Update(const Change& change) {
  key_engine_ = &Prepare(change);
  const std::optional<uint32_t> old_place = PlaceOf(change.from);
  const std::optional<uint32_t> new_place = PlaceOf(change.to);
  // Two missing places are equal as well. Then both key lists stay empty and nothing is stored,
  // even if the tokens differ.
  const bool stays = old_place == new_place;
  if (stays && change.from.tokens == change.to.tokens) return;
  const bool had_none = !old_place || change.from.tokens.list.empty();
  if (had_none && new_place && PutOff(change, *new_place)) return;
  Collect(change.from.tokens, old_place, old_keys_);
  Collect(change.to.tokens, new_place, new_keys_);

  // Both lists are merged; a record that has moved loses all its keys before it gets the new ones.
  auto going = old_keys_.sorted.begin();
  auto coming = new_keys_.sorted.begin();
  // Below 0 an old key goes, above 0 a new one comes, and at 0 both are passed over. From ant,
  // bee, cat to bee, cow this removes ant, keeps bee, removes cat and adds cow. A moved record
  // can't be merged like that: locations 5 and 9 share the same bit array key, yet bit 5 must go
  // and bit 9 must come.
  const auto next_order = [&] {
    if (going == old_keys_.sorted.end()) return 1;
    if (coming == new_keys_.sorted.end() || !stays) return -1;
    return key_engine_->CompareKey(*going, *coming);
  };
  while (going != old_keys_.sorted.end() || coming != new_keys_.sorted.end()) {
    const int order = next_order();
    if (order < 0) ProcessToken(change, *going, *old_place, /*add=*/false);
    if (order > 0) ProcessToken(change, *coming, *new_place, /*add=*/true);
    if (order <= 0) ++going;
    if (order >= 0) ++coming;
  }
}

const Tokens& TokenIndex::Filtered(const Tokens& tokens) {
  // Filters change tokens in place, so they work on a copy and leave the caller's tokens alone.
  if (!filters_.Empty()) filters_.Apply(filtered_ = tokens, spare_);
  const Tokens& source = filters_.Empty() ? tokens : filtered_;
  // A locale treats a letter and a combining accent like the accented letter. Without a locale they
  // must be composed first.
  if (key_engine_->HasLocale() || IsPlainlyPrecomposed(source.text)) return source;
  // The source is never the spare here, so the spare can take the result. Composing may shorten a
  // token, which is why the text is built again token by token.
  spare_.Clear();
  for (const Tokens::Token& token : source.list)
    spare_.Add(Precompose(source.TextOf(token)), token.field);
  return spare_;
}

// Growing may move the buffer, so the pointer holds only until the next call. The key must be
// written at once.
std::byte* TokenIndex::NewKey() {
  built_.resize(built_.size() + key_engine_->KeyLength());
  return &*(built_.end() - key_engine_->KeyLength());
}

// Of equal tokens the first spelling stays.
void TokenIndex::Collect(const Tokens& tokens, std::optional<uint32_t> place, Keys& keys) {
  keys.sorted.clear();
  if (!place) return;
  const Tokens& source = Filtered(tokens);
  built_.clear();
  for (const Tokens::Token& token : source.list)
    BuildKeys(source.TextOf(token), token.field, *place);
  // Hands the finished keys over and takes the old buffer for the next use. Pointers to keys are
  // taken only now, when the bytes no longer move.
  keys.bytes.swap(built_);

  for (size_t at = 0; at < keys.bytes.size(); at += key_engine_->KeyLength())
    keys.sorted.push_back(&keys.bytes[at]);
  // Equal keys are ordered by address, which is the order in which they were built. So
  // std::unique, which keeps the first of a run, keeps the first spelling.
  std::ranges::sort(keys.sorted, [&](const std::byte* a, const std::byte* b) {
    const int order = key_engine_->CompareKey(a, b);
    return order != 0 ? order < 0 : a < b;
  });
  const auto equal = [&](const std::byte* a, const std::byte* b) {
    return key_engine_->CompareKey(a, b) == 0;
  };
  keys.sorted.erase(std::unique(keys.sorted.begin(), keys.sorted.end(), equal), keys.sorted.end());
}

}  // namespace nx
