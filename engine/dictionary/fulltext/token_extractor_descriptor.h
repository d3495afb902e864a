#pragma once

#include <cstdint>
#include <string_view>

#include "engine/dictionary/fulltext/token_filter_descriptor.h"

namespace nx {

// Takes text out of a record.
class TnxBaseTokenExtractorDescriptor : public FilteredTokenStage {
 public:
  using Class = TokenStageClass<TnxBaseTokenExtractorDescriptor>;
  static ClassRegistry<Class>& Classes();
  static constexpr std::string_view kKind = "TokenExtractorDescriptor";

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  TnxBaseTokenExtractorDescriptor(TnxDictionaryItem& parent, std::string_view name)
      : FilteredTokenStage(parent, name) {}
};

// Gives the whole text of a string or memo field as one token, and keeps the field from being
// removed.
class TnxFieldTokenExtractorDescriptor final : public TnxBaseTokenExtractorDescriptor {
 public:
  static const Class kClass;

  TnxFieldTokenExtractorDescriptor(TnxDictionaryItem& parent, std::string_view name);

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  // -1 for none, with which the table isn't valid. Throws kInvalidDescriptorNumber.
  [[nodiscard]] int32_t FieldNumber() const { return field_.Get(); }
  void SetFieldNumber(int32_t number);
  // Throws kInvalidDescriptorNumber if the extractor has no field.
  [[nodiscard]] const TnxFieldDescriptor& Field() const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  ItemReference field_;
};

// The tokens of all its extractors, one after the other.
class TnxTokenExtractorHubDescriptor final : public TokenHub<TnxBaseTokenExtractorDescriptor> {
 public:
  static const Class kClass;

  explicit TnxTokenExtractorHubDescriptor(TnxDictionaryItem& parent, std::string_view name = {})
      : TokenHub(parent, name) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  TnxBaseTokenExtractorDescriptor& AddTokenExtractor(
      std::string_view name, const Class& type = TnxFieldTokenExtractorDescriptor::kClass) {
    return Add(name, type);
  }
  // Named after the field unless told otherwise.
  TnxFieldTokenExtractorDescriptor& AddFieldTokenExtractor(int32_t field,
                                                           std::string_view name = {});
  TnxTokenExtractorHubDescriptor& AddTokenExtractorHub(std::string_view name) {
    return static_cast<TnxTokenExtractorHubDescriptor&>(Add(name, kClass));
  }
};

}  // namespace nx
