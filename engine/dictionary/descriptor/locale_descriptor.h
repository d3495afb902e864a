#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "engine/base/locale/collator.h"
#include "engine/base/locale/locale.h"
#include "engine/dictionary/descriptor/dictionary_item.h"

namespace nx {

// How text is ordered and stored: for the localized item that owns it, and for everything below
// that has no locale of its own.
class TnxLocaleDescriptor final : public TnxDictionaryItem {
 public:
  // The system's default locale, without flags.
  explicit TnxLocaleDescriptor(TnxDictionaryItem* parent);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxLocaleDescriptor"; }

  // 0 for no locale.
  [[nodiscard]] LocaleId Locale() const { return locale_; }
  void SetLocale(LocaleId locale);

  // The CompareFlags that a locale can have: all but kIgnoreCase, which each key decides itself.
  // Others are dropped.
  [[nodiscard]] uint32_t Flags() const { return flags_; }
  void SetFlags(uint32_t flags);

  // The code page that belongs to the locale; 0 without a locale.
  [[nodiscard]] uint16_t CompareCodepage() const;
  // The code page in which 8-bit text is stored.
  [[nodiscard]] uint16_t StorageCodepage() const;

  // False when the table's text was sorted by rules that have changed since.
  [[nodiscard]] bool CurrentLocaleVersionEqualToBuildVersion() const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  // The flags as five Bools.
  static void WriteFlags(TnxWriter& writer, uint32_t flags);
  static uint32_t ReadFlags(TnxReader& reader);

  uint16_t ldOverrideStorageCodepage = 0;       // in place of the locale's own; 0 for none
  bool ldIsDefaultStringLiteralLocale = false;  // a mark for SQL; neither stored nor compared

 private:
  LocaleId locale_;
  uint32_t flags_ = 0;
  std::optional<SortVersion> build_version_;  // of the rules when the table was built
};

// An item that text belongs to, and so may have a locale.
class TnxLocalizedDictionaryItem : public TnxDictionaryItem {
 public:
  // The item's own locale, or null.
  [[nodiscard]] TnxLocaleDescriptor* LocaleDescriptor() { return locale_.get(); }
  [[nodiscard]] const TnxLocaleDescriptor* LocaleDescriptor() const { return locale_.get(); }
  TnxLocaleDescriptor& AddLocaleDescriptor();  // in place of an existing one
  void RemoveLocaleDescriptor() { RemovePart(locale_); }

  // The item's own or the inherited one; null when no locale applies.
  [[nodiscard]] const TnxLocaleDescriptor* UsedLocaleDescriptor() const;
  // The code page of 8-bit text below this item; 0 when no locale applies.
  [[nodiscard]] uint16_t UsedStorageCodePage() const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;

 protected:
  using TnxDictionaryItem::TnxDictionaryItem;

  [[nodiscard]] virtual const TnxLocaleDescriptor* FindInheritedLocaleDescriptor() const;

  // The item's own locale as a part of the stream.
  void SaveLocaleToWriter(TnxWriter& writer, int32_t client_version) const;
  void LoadLocaleFromReader(TnxReader& reader);

  void ActivateCache() override;
  void DeactivateCache() override;

 private:
  std::unique_ptr<TnxLocaleDescriptor> locale_;
  // The cached results of UsedLocaleDescriptor and UsedStorageCodePage, while the dictionary is
  // read-only.
  struct Used {
    const TnxLocaleDescriptor* locale;
    uint16_t storage_code_page;
  };
  std::optional<Used> used_;
};

}  // namespace nx
