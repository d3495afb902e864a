/*
 * Keeps the rules by which text is sorted and the code page in which it is stored, and finds the
 * rules that apply to an item. The lookup takes an item's own descriptor first and otherwise
 * climbs to the nearest localized item above, unless a cached result answers at once. A check for
 * a build notes the current sort version, the stream carries it to peers that know it, and a later
 * comparison tells whether the rules have changed since.
 */
#include "engine/dictionary/descriptor/locale_descriptor.h"

#include <fmt/format.h>

#include <array>

#include "engine/base/locale/code_page.h"
#include "engine/base/process_settings.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

// The flags that a locale can have, in the order in which they are stored.
constexpr std::array<uint32_t, 5> kStoredFlags = {kIgnoreKanaType, kIgnoreNonSpace, kIgnoreSymbols,
                                                  kIgnoreWidth, kUseStringSort};
// Must name the same flags as kStoredFlags. A flag that stood only here would pass SetFlags but be
// lost on saving.
constexpr uint32_t kAllFlags =
    kIgnoreKanaType | kIgnoreNonSpace | kIgnoreSymbols | kIgnoreWidth | kUseStringSort;

}  // namespace

TnxLocaleDescriptor::TnxLocaleDescriptor(TnxDictionaryItem* parent)
    : TnxDictionaryItem(parent), locale_(ConvertDefaultLocale(kSystemDefaultLocale)) {}

void TnxLocaleDescriptor::SetLocale(LocaleId locale) {
  CheckReadOnly();
  locale_ = ConvertDefaultLocale(locale);
}

void TnxLocaleDescriptor::SetFlags(uint32_t flags) {
  CheckReadOnly();
  // Bits outside the mask vanish without an error, so flags_ never holds one that WriteFlags could
  // not store.
  flags_ = flags & kAllFlags;
}

uint16_t TnxLocaleDescriptor::CompareCodepage() const {
  return locale_ == 0 ? 0 : nxLocaleAnsiCodePage(locale_);
}

uint16_t TnxLocaleDescriptor::StorageCodepage() const {
  return ldOverrideStorageCodepage != 0 ? ldOverrideStorageCodepage : CompareCodepage();
}

bool TnxLocaleDescriptor::CurrentLocaleVersionEqualToBuildVersion() const {
  // Without a locale or a recorded version there is nothing to compare, and that counts as equal.
  // So a descriptor that was read from a part of version 1 gives true.
  return locale_ == 0 || !build_version_ || *build_version_ == CurrentSortVersion(locale_);
}

void TnxLocaleDescriptor::CheckValid(bool for_build) {
  if (locale_ != 0 && !nxIsKnownLocale(locale_)) {
    throw EnxBaseException(ErrorCode::kInvalidLocale,
                           fmt::format("Locale not supported/installed: {}", locale_));
  }
  if (ldOverrideStorageCodepage != 0 && !nxIsKnownCodePage(ldOverrideStorageCodepage)) {
    throw EnxBaseException(ErrorCode::kInvalidLocale,
                           fmt::format("Invalid codepage: {}", ldOverrideStorageCodepage));
  }
  if (!for_build) return;
  // Cleared before the test below, so a build with disable_locale_fixes set ends with no version
  // instead of keeping that of an earlier build. A check that isn't for a build returns above and
  // leaves the recorded version alone.
  build_version_.reset();
  if (locale_ != 0 && !GetProcessSettings().disable_locale_fixes)
    build_version_ = CurrentSortVersion(locale_);
}

bool TnxLocaleDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxDictionaryItem::IsEqual(other)) return false;
  const auto& locale = static_cast<const TnxLocaleDescriptor&>(other);
  // The sort version is left out: two descriptors with the same settings are equal even if they
  // were built under different sort rules.
  return locale_ == locale.locale_ && flags_ == locale.flags_ &&
         ldOverrideStorageCodepage == locale.ldOverrideStorageCodepage;
}

// Locale descriptor part:
//   item part
//   Int      2, or 1 without the sort version
//   Int      locale
//   Bool x5  kana type, non-spacing marks, symbols and width ignored; string sort
//   Int      storage code page in place of the locale's, or 0
//   Bool     with sort version           from 2 on, as what follows if it is true
//   Int x3   version, defined version, effective locale
//   Guid     custom version
void TnxLocaleDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  RefuseOldPeer(client_version < kPeerWithItemIds);
  // Part version 1 ends after the code page, so a peer that gets it sees a descriptor without a
  // recorded sort version.
  const bool with_version =
      client_version >= kPeerWithSortVersions && !GetProcessSettings().disable_locale_fixes;
  writer.WriteInteger(with_version ? 2 : 1);
  writer.WriteInteger(static_cast<int32_t>(locale_));
  WriteFlags(writer, flags_);
  writer.WriteInteger(ldOverrideStorageCodepage);
  if (!with_version) return;
  writer.WriteBoolean(build_version_.has_value());
  if (!build_version_) return;
  writer.WriteInteger(static_cast<int32_t>(build_version_->nls_version));
  writer.WriteInteger(static_cast<int32_t>(build_version_->defined_version));
  writer.WriteInteger(static_cast<int32_t>(build_version_->effective_locale));
  writer.WriteGuid(build_version_->custom_version);
}

void TnxLocaleDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  const auto read_unsigned = [&] { return static_cast<uint32_t>(reader.ReadInteger()); };
  const int32_t version = ReadPartVersion(reader, 2);
  // Set directly and not through SetLocale, so the number stays as it was stored. Whether this
  // system knows the locale is found out only in CheckValid.
  locale_ = read_unsigned();
  flags_ = ReadFlags(reader);
  ldOverrideStorageCodepage = static_cast<uint16_t>(reader.ReadInteger());
  build_version_.reset();
  // The order of the two tests matters: version 1 has no Bool here, and reading one would consume
  // a value that belongs to whatever follows.
  if (version == 1 || !reader.ReadBoolean()) return;
  SortVersion sort;
  sort.nls_version = read_unsigned();
  sort.defined_version = read_unsigned();
  sort.effective_locale = read_unsigned();
  sort.custom_version = reader.ReadGuid();
  build_version_ = sort;
}

void TnxLocaleDescriptor::WriteFlags(TnxWriter& writer, uint32_t flags) {
  for (const uint32_t flag : kStoredFlags) writer.WriteBoolean((flags & flag) != 0);
}

uint32_t TnxLocaleDescriptor::ReadFlags(TnxReader& reader) {
  uint32_t flags = 0;
  // Goes through the same array as WriteFlags, so position alone decides the meaning: false, true,
  // false, false, true gives kIgnoreNonSpace | kUseStringSort.
  for (const uint32_t flag : kStoredFlags) {
    if (reader.ReadBoolean()) flags |= flag;
  }
  return flags;
}

TnxLocaleDescriptor& TnxLocalizedDictionaryItem::AddLocaleDescriptor() {
  CheckReadOnly();
  // Destroys the former descriptor, so pointers and references to it end here.
  locale_ = std::make_unique<TnxLocaleDescriptor>(this);
  return *locale_;
}

const TnxLocaleDescriptor* TnxLocalizedDictionaryItem::UsedLocaleDescriptor() const {
  // Tests whether there is a cached result, not whether it has a locale: a cached null means that
  // no locale applies, and it too spares the climb.
  if (used_) return used_->locale;
  return locale_ != nullptr ? locale_.get() : FindInheritedLocaleDescriptor();
}

uint16_t TnxLocalizedDictionaryItem::UsedStorageCodePage() const {
  if (used_) return used_->storage_code_page;
  const TnxLocaleDescriptor* locale = UsedLocaleDescriptor();
  return locale == nullptr ? 0 : locale->StorageCodepage();
}

const TnxLocaleDescriptor* TnxLocalizedDictionaryItem::FindInheritedLocaleDescriptor() const {
  const auto* above = FindParentOfType<TnxLocalizedDictionaryItem>();
  // The item above repeats the whole lookup, with its own cache, own locale and parents in turn,
  // so the nearest locale wins.
  return above == nullptr ? nullptr : above->UsedLocaleDescriptor();
}

void TnxLocalizedDictionaryItem::CheckValid(bool for_build) {
  // An inherited locale isn't checked here, and a build records no version in it through this
  // item.
  if (locale_ != nullptr) locale_->CheckValid(for_build);
}

bool TnxLocalizedDictionaryItem::IsEqual(const TnxDictionaryItem& other) const {
  return TnxDictionaryItem::IsEqual(other) &&
         SameParts(LocaleDescriptor(),
                   static_cast<const TnxLocalizedDictionaryItem&>(other).LocaleDescriptor());
}

void TnxLocalizedDictionaryItem::SaveLocaleToWriter(TnxWriter& writer,
                                                    int32_t client_version) const {
  RefuseOldPeer(client_version < kPeerWithItemIds);
  writer.WriteInteger(1);
  WriteOptional(writer, locale_.get(), client_version);
}

void TnxLocalizedDictionaryItem::LoadLocaleFromReader(TnxReader& reader) {
  ReadPartVersion(reader);
  // Removed before the Bool is read, so an item that had a locale ends without one if the stream
  // holds none.
  RemoveLocaleDescriptor();
  if (!reader.ReadBoolean()) return;
  ReadClassName(reader, "LocaleDescriptor", {"TnxLocaleDescriptor"});
  AddLocaleDescriptor().LoadFromReader(reader);
}

void TnxLocalizedDictionaryItem::ActivateCache() {
  // While used_ is set, this lookup returns the cached locale again, so DeactivateCache must run
  // before a changed locale can be picked up. The cache holds a bare pointer, perhaps into an item
  // above, and so relies on that descriptor staying in place.
  const TnxLocaleDescriptor* locale = UsedLocaleDescriptor();
  used_ = {locale, locale == nullptr ? uint16_t{0} : locale->StorageCodepage()};
  TnxDictionaryItem::ActivateCache();
}

void TnxLocalizedDictionaryItem::DeactivateCache() {
  used_.reset();
  TnxDictionaryItem::DeactivateCache();
}

}  // namespace nx
