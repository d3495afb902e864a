#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/locale/character_category.h"
#include "engine/dictionary/fulltext/token_stage.h"

namespace nx {

// Makes other tokens of tokens: splits them into words, or spells them in one way.
class TnxBaseTokenFilterDescriptor : public TokenStage {
 public:
  using Class = TokenStageClass<TnxBaseTokenFilterDescriptor>;
  static ClassRegistry<Class>& Classes();
  static constexpr std::string_view kKind = "TokenFilterDescriptor";

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  TnxBaseTokenFilterDescriptor(TnxDictionaryItem& parent, std::string_view name)
      : TokenStage(parent, name) {}
};

// Splits tokens at some characters, which belong to none of the pieces.
class TnxBaseSeparatorTokenFilterDescriptor : public TnxBaseTokenFilterDescriptor {
 public:
  TnxBaseSeparatorTokenFilterDescriptor(TnxDictionaryItem& parent, std::string_view name)
      : TnxBaseTokenFilterDescriptor(parent, name) {}

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  int32_t SeparatorDistance = 1;  // between the pieces; no token index keeps distances
};

class TnxWideCharSeparatorTokenFilterDescriptor final
    : public TnxBaseSeparatorTokenFilterDescriptor {
 public:
  static const Class kClass;
  using TnxBaseSeparatorTokenFilterDescriptor::TnxBaseSeparatorTokenFilterDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  char16_t SeparatorChar = u' ';
};

class TnxCategorySeparatorTokenFilterDescriptor final
    : public TnxBaseSeparatorTokenFilterDescriptor {
 public:
  static const Class kClass;
  using TnxBaseSeparatorTokenFilterDescriptor::TnxBaseSeparatorTokenFilterDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  // White space, and punctuation other than dashes and connectors.
  TnxCharacterCategories SeparatorCategories = 0x20'30'00'03'E0'0E'00;
};

// Spells each token anew, by MapText or by FoldText. The six classes differ in nothing but which of
// the two they call and where the flags come from.
class SpellingTokenFilterDescriptor final : public TnxBaseTokenFilterDescriptor {
 public:
  static const Class kLowercase;
  static const Class kUppercase;
  static const Class kCustomMapping;
  static const Class kPreCompose;
  static const Class kDecompose;
  static const Class kCustomFold;

  // The custom classes begin without flags.
  SpellingTokenFilterDescriptor(TnxDictionaryItem& parent, std::string_view name, const Class& type,
                                uint32_t flags)
      : TnxBaseTokenFilterDescriptor(parent, name), class_(type), flags_(flags) {}

  [[nodiscard]] std::string_view ClassName() const override { return class_.name; }
  // The flags are FoldFlags, else MapFlags.
  [[nodiscard]] bool Folds() const;
  [[nodiscard]] uint32_t Flags() const { return flags_; }
  // Throws kNotSupported unless the class is a custom one.
  void SetFlags(uint32_t flags);

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  [[nodiscard]] bool IsCustom() const;

  const Class& class_;
  uint32_t flags_;
};

// Each filter takes what the one before it gives.
class TnxTokenFilterHubDescriptor final : public TokenHub<TnxBaseTokenFilterDescriptor> {
 public:
  static const Class kClass;

  explicit TnxTokenFilterHubDescriptor(TnxDictionaryItem& parent, std::string_view name = {})
      : TokenHub(parent, name) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  TnxBaseTokenFilterDescriptor& AddTokenFilter(
      std::string_view name,
      const Class& type = TnxWideCharSeparatorTokenFilterDescriptor::kClass) {
    return Add(NameOrDefault(name), type);
  }
};

// A stage with filters of its own: behind it if it gives tokens, before it if it takes them.
class FilteredTokenStage : public TokenStage {
 public:
  [[nodiscard]] TnxTokenFilterHubDescriptor& TokenFilterHub() { return filters_; }
  [[nodiscard]] const TnxTokenFilterHubDescriptor& TokenFilterHub() const { return filters_; }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;

 protected:
  FilteredTokenStage(TnxDictionaryItem& parent, std::string_view name) : TokenStage(parent, name) {}

 private:
  TnxTokenFilterHubDescriptor filters_{*this};
};

}  // namespace nx
