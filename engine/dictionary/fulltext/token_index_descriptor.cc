/*
 * Ties token indices to the index descriptors in which their keys are kept. The bit array kind
 * adds up to two indices to the full-text descriptor and finds them again by name; the main index
 * kind refers by number to an index the table already has. CheckValid copies the settings and the
 * locale into the key descriptors, so a setting changed later reaches the key with the next check.
 * Loading a main index number looks the index up, so the table's indices must be there before the
 * full text is read.
 */
#include "engine/dictionary/fulltext/token_index_descriptor.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/dictionary/fulltext/fulltext_descriptor.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"

namespace nx {
namespace {

using Class = TnxBaseTokenIndexDescriptor::Class;
using BitArrays = TnxBitArrayTokenIndexDescriptor;
using InMainIndex = TnxMainIndexTokenIndexDescriptor;

// At this size a bit array key takes 2 bytes for the segment, 2 for the token's length and 2048
// for its units: 2052 in all, or 2054 with a field.
constexpr int32_t kLongestToken = 1024;

// ReferToMainIndex puts this into its references as their answer to a removal. It throws and never
// returns, so the index can't be dropped while an item still points to it.
[[noreturn]] void RefuseRemoval(int32_t /*number*/, std::string_view name) {
  throw EnxBaseException(
      ErrorCode::kObjectInUse,
      fmt::format("Cannot remove index {} because it is still referenced by a fulltext index",
                  name));
}

// Changes a setting only if its value is new. So CheckValid also works on a dictionary that is
// shared and read-only.
template <typename Value>
void Update(const TnxDictionaryItem& item, Value& setting, Value value) {
  if (setting == value) return;
  item.CheckReadOnly();
  setting = value;
}

// Without a locale the key gets locale 0, for which the key engine compares bytes and looks at no
// flags. So more_flags, such as kIgnoreCase, has an effect only together with a locale.
void SetOrder(TokenKeyDescriptor& key, const TnxLocaleDescriptor* locale, uint32_t more_flags) {
  Update(key, key.Locale, locale == nullptr ? 0 : locale->Locale());
  Update(key, key.Flags, (locale == nullptr ? 0 : locale->Flags()) | more_flags);
}

const TnxIndexDescriptor& CheckMainIndex(const TnxDictionaryItem& item, int32_t number) {
  const TnxMainIndicesDescriptor* indices = item.Table()->IndicesDescriptor();
  // The number is tested on each use, as the table's indices may have changed since it was set. A
  // negative number, which stands for no index, fails here too.
  if (indices == nullptr || number < 0 || number >= indices->IndexCount())
    throw EnxBaseException(ErrorCode::kIndexDoesNotExist);
  const TnxIndexDescriptor& index = indices->IndexDescriptor(number);
  // Class records are compared by address. A match proves the exact key type, on which the
  // static_cast in CheckValid relies.
  if (&index.KeyDescriptor().GetClass() == &TnxMainIndexTokenKeyDescriptor::kClass) return index;
  throw EnxBaseException(ErrorCode::kInvalidDescriptor,
                         "Index must use a TnxMainIndexTokenIndexKeyDescriptor");
}

}  // namespace

constinit const Class BitArrays::kClass = Class::Of<BitArrays>("TnxBitArrayTokenIndexDescriptor");
constinit const Class InMainIndex::kClass =
    Class::Of<InMainIndex>("TnxMainIndexTokenIndexDescriptor");
constinit const Class TnxTokenIndexHubDescriptor::kClass =
    Class::Of<TnxTokenIndexHubDescriptor>("TnxTokenIndexHubDescriptor");

// The reference starts at -1, for no index. A table without an indices descriptor has no list of
// references to join, hence the null.
ItemReference ReferToMainIndex(TnxDictionaryItem& item) {
  TnxMainIndicesDescriptor* indices = item.Table()->IndicesDescriptor();
  return {indices == nullptr ? nullptr : &indices->IndexReferences(), RefuseRemoval, -1};
}

ClassRegistry<Class>& TnxBaseTokenIndexDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}

// Token index part: stage part, Int 1, the part of its filter hub.
void TnxBaseTokenIndexDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TokenStage::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  TokenFilterHub().SaveToWriter(writer, client_version);
}

void TnxBaseTokenIndexDescriptor::LoadFromReader(TnxReader& reader) {
  TokenStage::LoadFromReader(reader);
  ReadPartVersion(reader);
  TokenFilterHub().LoadFromReader(reader);
}

// Bit arrays

TnxFulltextDescriptor& BitArrays::Fulltext() const {
  // The descriptor must stand below a full-text descriptor, as the result of the search is used
  // without a test. The cast lets const methods such as FindIndex hand out an index that can be
  // changed.
  return const_cast<TnxFulltextDescriptor&>(*FindParentOfType<TnxFulltextDescriptor>());
}

// A token index Words in the full-text index Body gives Body$Words and Body$Words$Reverse. The
// name is the only link to these indices, so with another pattern those of existing dictionaries
// would no longer be found.
std::string BitArrays::IndexName(bool reverse) const {
  return fmt::format("{}${}{}", FindParentOfType<TnxFulltextIndexDescriptor>()->Name(), Name(),
                     reverse ? "$Reverse" : "");
}

// A full text without an indices descriptor counts as one without this index: the number becomes
// -1 and the result null.
TnxIndexDescriptor* BitArrays::FindIndex(bool reverse) const {
  TnxTokenIndicesDescriptor* indices = Fulltext().IndicesDescriptor();
  const int32_t number = indices == nullptr ? -1 : indices->GetIndexFromName(IndexName(reverse));
  return number < 0 ? nullptr : &indices->IndexDescriptor(number);
}

TnxIndexDescriptor& BitArrays::AddTokenKeyIndex(int32_t file, bool reverse) {
  // The old index goes first, since the new one takes the same name.
  RemoveTokenKeyIndex(reverse);
  TnxIndexDescriptor& index = Fulltext().ForceIndicesDescriptor().AddIndex(
      IndexName(reverse), file, TnxIndexDups::idNone, "", TnxBitArrayTokenKeyDescriptor::kClass);
  // The key gets its settings at once, so the index is usable before the next CheckValid.
  SetUpKey(index, reverse);
  return index;
}

// The read-only check comes before the search, so it is made even if there is nothing to remove.
// Once FindIndex has found an index, IndicesDescriptor can't be null.
void BitArrays::RemoveTokenKeyIndex(bool reverse) {
  CheckReadOnly();
  if (const TnxIndexDescriptor* index = FindIndex(reverse))
    Fulltext().IndicesDescriptor()->RemoveIndex(index->Number());
}

// Both indices belong to the full-text descriptor and not to this item, so they would stay behind
// if they weren't removed here.
void BitArrays::RemoveBelongings() {
  RemoveIndex();
  RemoveReverseIndex();
}

void BitArrays::SetUpKey(TnxIndexDescriptor& index, bool reverse) const {
  // FindIndex goes by the name alone, so the index may have a key of another class, which has none
  // of these settings.
  auto* key = dynamic_cast<TnxBitArrayTokenKeyDescriptor*>(&index.KeyDescriptor());
  if (key == nullptr) throw EnxBaseException(ErrorCode::kInvalidDescriptor);
  Update(*key, key->PerFieldIndex, PerFieldIndex);
  Update(*key, key->MaxTokenSize, max_token_size_);
  Update(*key, key->Reverse, reverse);
  SetOrder(*key, UsedLocaleDescriptor(), kCompareDefault);
}

// A size of 0 becomes 1 and one of 5000 becomes 1024. LoadFromReader comes through here as well,
// so stored sizes get the same limits.
void BitArrays::SetMaxTokenSize(int32_t size) {
  CheckReadOnly();
  max_token_size_ = std::clamp(size, 1, kLongestToken);
}

void BitArrays::CheckValid(bool for_build) {
  FilteredTokenStage::CheckValid(for_build);
  for (const bool reverse : {false, true}) {
    TnxIndexDescriptor* index = FindIndex(reverse);
    // A missing index is no error: a token index may have one direction, both or neither.
    if (index == nullptr) continue;
    SetUpKey(*index, reverse);
    // The blob descriptor is added for the first index found. The test keeps the round for the
    // reverse index from adding another.
    if (Fulltext().BlobDescriptor() == nullptr) Fulltext().AddBlobDescriptor();
  }
}

bool BitArrays::IsEqual(const TnxDictionaryItem& other) const {
  if (!FilteredTokenStage::IsEqual(other)) return false;
  const auto& index = static_cast<const BitArrays&>(other);
  return max_token_size_ == index.max_token_size_ && PerFieldIndex == index.PerFieldIndex &&
         PerLocationIndex == index.PerLocationIndex && SegmentIndex == index.SegmentIndex;
}

// Token index part, Int 1, Int size, Bool per field, Bool per location, Bool with directory.
void BitArrays::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseTokenIndexDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(max_token_size_);
  for (const bool flag : {PerFieldIndex, PerLocationIndex, SegmentIndex}) writer.WriteBoolean(flag);
}

void BitArrays::LoadFromReader(TnxReader& reader) {
  TnxBaseTokenIndexDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  SetMaxTokenSize(reader.ReadInteger());
  // The order of the three flags is part of the stream form and must be that of SaveToWriter.
  for (bool* flag : {&PerFieldIndex, &PerLocationIndex, &SegmentIndex})
    *flag = reader.ReadBoolean();
}

// One of the table's own indices

InMainIndex::TnxMainIndexTokenIndexDescriptor(TnxDictionaryItem& parent, std::string_view name)
    : TnxBaseTokenIndexDescriptor(parent, name), index_(ReferToMainIndex(*this)) {}

void InMainIndex::SetMainIndexNumber(int32_t number) {
  CheckReadOnly();
  // A negative number skips the check, so the reference can be cleared, and a descriptor saved
  // without an index can be loaded.
  if (number >= 0) CheckMainIndex(*this, number);
  index_.Set(number);
}

const TnxIndexDescriptor& InMainIndex::MainIndex() const {
  return CheckMainIndex(*this, MainIndexNumber());
}

void InMainIndex::CheckValid(bool for_build) {
  FilteredTokenStage::CheckValid(for_build);
  const int32_t number = MainIndex().Number();
  // MainIndex gives a const descriptor, so the index is fetched again by its number to get a key
  // that can be changed. MaxTokenSize isn't copied: the key keeps its own.
  TnxBaseKeyDescriptor& key = Table()->IndicesDescriptor()->IndexDescriptor(number).KeyDescriptor();
  SetOrder(static_cast<TokenKeyDescriptor&>(key), UsedLocaleDescriptor(),
           IgnoreCase ? kIgnoreCase : kCompareDefault);
}

bool InMainIndex::IsEqual(const TnxDictionaryItem& other) const {
  return FilteredTokenStage::IsEqual(other) &&
         MainIndexNumber() == static_cast<const InMainIndex&>(other).MainIndexNumber();
}

// Token index part, Int 1, Int index, Bool ignore case.
void InMainIndex::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseTokenIndexDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(MainIndexNumber());
  writer.WriteBoolean(IgnoreCase);
}

void InMainIndex::LoadFromReader(TnxReader& reader) {
  TnxBaseTokenIndexDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  SetMainIndexNumber(reader.ReadInteger());
  IgnoreCase = reader.ReadBoolean();
}

}  // namespace nx
