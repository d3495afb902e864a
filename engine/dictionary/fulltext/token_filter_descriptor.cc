/*
 * Gives the token filters their class records, their comparison and their stream form. The stream
 * form nests: a SaveToWriter has its base class write first, then adds the integer 1 and its own
 * settings, and LoadFromReader takes them back in the same order, so a change to one needs the
 * same change to the other. Six spelling classes share one C++ type and are told apart by the
 * address of their class record, which also decides whether flags can be set and are stored. A
 * stage with filters of its own passes checks and comparisons on to the hub that holds them.
 */
#include "engine/dictionary/fulltext/token_filter_descriptor.h"

#include <array>

#include "engine/base/bytes.h"
#include "engine/base/locale/text_mapping.h"

namespace nx {
namespace {

using Class = TnxBaseTokenFilterDescriptor::Class;
using ByCharacter = TnxWideCharSeparatorTokenFilterDescriptor;
using ByCategory = TnxCategorySeparatorTokenFilterDescriptor;
using Spelling = SpellingTokenFilterDescriptor;

// The set is stored as its first seven bytes, which hold bits 0 to 55 when the lowest byte comes
// first. A category at bit 56 or above would be lost on saving.
constexpr size_t kCategoryBytes = 7;

// A factory gets no more than the parent and the name, so the class and its flags are bound as
// template arguments. The item keeps a reference to the class, which works because the record has
// static storage.
template <const Class& type, uint32_t flags>
std::unique_ptr<TnxBaseTokenFilterDescriptor> Make(TnxDictionaryItem& parent,
                                                   std::string_view name) {
  return std::make_unique<Spelling>(parent, name, type, flags);
}

}  // namespace

constinit const Class ByCharacter::kClass =
    Class::Of<ByCharacter>("TnxWideCharSeparatorTokenFilterDescriptor");
constinit const Class ByCategory::kClass =
    Class::Of<ByCategory>("TnxCategorySeparatorTokenFilterDescriptor");
constinit const Class TnxTokenFilterHubDescriptor::kClass =
    Class::Of<TnxTokenFilterHubDescriptor>("TnxTokenFilterHubDescriptor");
// The record names itself in its own factory, so the items made by it refer back to this very
// object. Folds and IsCustom compare that address; a copy of the record wouldn't match.
constinit const Class Spelling::kLowercase = {"TnxLowercaseLocaleMappingTokenFilterDescriptor",
                                              Make<kLowercase, kMapLowercase>};
constinit const Class Spelling::kUppercase = {"TnxUppercaseLocaleMappingTokenFilterDescriptor",
                                              Make<kUppercase, kMapUppercase>};
constinit const Class Spelling::kCustomMapping = {"TnxCustomLocaleMappingTokenFilterDescriptor",
                                                  Make<kCustomMapping, 0>};
constinit const Class Spelling::kPreCompose = {"TnxPreComposeFoldStringTokenFilterDescriptor",
                                               Make<kPreCompose, kFoldPrecompose>};
constinit const Class Spelling::kDecompose = {"TnxDecomposeFoldStringTokenFilterDescriptor",
                                              Make<kDecompose, kFoldDecompose>};
constinit const Class Spelling::kCustomFold = {"TnxCustomFoldStringTokenFilterDescriptor",
                                               Make<kCustomFold, 0>};

// The registry is built on the first call, so it is ready even for code that runs while static
// objects of other files are still being set up.
ClassRegistry<Class>& TnxBaseTokenFilterDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}

// Filter part: stage part, Int 1 x2.
void TnxBaseTokenFilterDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TokenStage::SaveToWriter(writer, client_version);
  // These two integers are matched by the two ReadPartVersion calls in LoadFromReader. With one
  // fewer on either side, the values after them would be read from the wrong place.
  writer.WriteInteger(1);
  writer.WriteInteger(1);
}

void TnxBaseTokenFilterDescriptor::LoadFromReader(TnxReader& reader) {
  TokenStage::LoadFromReader(reader);
  ReadPartVersion(reader);
  ReadPartVersion(reader);
}

// Separator part: filter part, Int 1, Int distance.
void TnxBaseSeparatorTokenFilterDescriptor::SaveToWriter(TnxWriter& writer,
                                                         int32_t client_version) const {
  TnxBaseTokenFilterDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteInteger(SeparatorDistance);
}

void TnxBaseSeparatorTokenFilterDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseTokenFilterDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  SeparatorDistance = reader.ReadInteger();
}

// The cast comes after TokenStage::IsEqual and relies on it to have refused an item of another
// class. SeparatorDistance isn't compared, so filters that differ in nothing else are equal.
bool ByCharacter::IsEqual(const TnxDictionaryItem& other) const {
  return TokenStage::IsEqual(other) &&
         SeparatorChar == static_cast<const ByCharacter&>(other).SeparatorChar;
}

// Separator part, Int 1, Int character.
void ByCharacter::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseSeparatorTokenFilterDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  // A char16_t fits into the integer without loss, a space as 32. On loading, the cast keeps the
  // low 16 bits.
  writer.WriteInteger(int32_t{SeparatorChar});
}

void ByCharacter::LoadFromReader(TnxReader& reader) {
  TnxBaseSeparatorTokenFilterDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  SeparatorChar = static_cast<char16_t>(reader.ReadInteger());
}

bool ByCategory::IsEqual(const TnxDictionaryItem& other) const {
  return TokenStage::IsEqual(other) &&
         SeparatorCategories == static_cast<const ByCategory&>(other).SeparatorCategories;
}

// Separator part, Int 1, raw the seven bytes of the set.
void ByCategory::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseSeparatorTokenFilterDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  std::array<std::byte, sizeof(SeparatorCategories)> set;
  Store<TnxCharacterCategories>(set.data(), SeparatorCategories);
  writer.Write(Bytes(set).first(kCategoryBytes));
}

void ByCategory::LoadFromReader(TnxReader& reader) {
  TnxBaseSeparatorTokenFilterDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  // Read fills seven bytes. Zeroing the array first keeps a byte beyond them from reaching the set
  // with an undefined value.
  std::array<std::byte, sizeof(SeparatorCategories)> set{};
  reader.Read(MutableBytes(set).first(kCategoryBytes));
  SeparatorCategories = Load<TnxCharacterCategories>(set.data());
}

bool Spelling::Folds() const {
  return &class_ == &kPreCompose || &class_ == &kDecompose || &class_ == &kCustomFold;
}

bool Spelling::IsCustom() const { return &class_ == &kCustomMapping || &class_ == &kCustomFold; }

// Both checks come before the assignment, so a refused call leaves the flags as they were.
void Spelling::SetFlags(uint32_t flags) {
  CheckReadOnly();
  if (!IsCustom()) throw EnxBaseException(ErrorCode::kNotSupported);
  flags_ = flags;
}

// Two filters of one class can differ in flags only if the class is a custom one, since nothing
// changes the flags of the other four after construction.
bool Spelling::IsEqual(const TnxDictionaryItem& other) const {
  return TokenStage::IsEqual(other) && flags_ == static_cast<const Spelling&>(other).flags_;
}

// Filter part, Int 1; the custom classes go on with Int 1, Int flags.
void Spelling::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseTokenFilterDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  // The flags of the four fixed classes follow from the class and aren't stored. LoadFromReader
  // must stop at the same place, or it would take integers that belong to the next part.
  if (!IsCustom()) return;
  writer.WriteInteger(1);
  writer.WriteInteger(static_cast<int32_t>(flags_));
}

void Spelling::LoadFromReader(TnxReader& reader) {
  TnxBaseTokenFilterDescriptor::LoadFromReader(reader);
  ReadPartVersion(reader);
  if (!IsCustom()) return;
  ReadPartVersion(reader);
  // Flags pass through the signed integer bit for bit: 0x80000000 is written as -2147483648 and
  // comes back unchanged.
  flags_ = static_cast<uint32_t>(reader.ReadInteger());
}

void FilteredTokenStage::CheckValid(bool for_build) {
  TokenStage::CheckValid(for_build);
  filters_.CheckValid(for_build);
}

bool FilteredTokenStage::IsEqual(const TnxDictionaryItem& other) const {
  return TokenStage::IsEqual(other) &&
         filters_.IsEqual(static_cast<const FilteredTokenStage&>(other).filters_);
}

}  // namespace nx
