#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/service/registry.h"
#include "engine/dictionary/descriptor/item_list.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"

namespace nx {

// One stage on the way from a record to its tokens: an extractor, a filter or a token index.
//
// Follows the locale of its table; one of its own isn't stored.
class TokenStage : public TnxLocalizedDictionaryItem {
 public:
  // The stage's name in its hub. A hub that is in no other hub has none.
  [[nodiscard]] const std::string& Name() const { return name_; }

  // Called before the stage is removed. Removes what the stage has added to other descriptors.
  virtual void RemoveBelongings() {}

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  TokenStage(TnxDictionaryItem& parent, std::string_view name);

 private:
  std::string name_;
  int32_t depth_;  // stages around it
};

// Describes a class of extractors, filters or token indices.
template <typename Family>
struct TokenStageClass {
  template <typename Stage>
  static constexpr TokenStageClass Of(std::string_view name) {
    return {name, [](TnxDictionaryItem& parent, std::string_view stage) -> std::unique_ptr<Family> {
              return std::make_unique<Stage>(parent, stage);
            }};
  }

  std::string_view name;
  std::unique_ptr<Family> (*create)(TnxDictionaryItem& parent, std::string_view name);
};

// A list of stages of one family, which is a stage of that family itself.
template <typename Family>
class TokenHub : public Family {
 public:
  [[nodiscard]] const ItemList<Family>& Stages() const { return stages_; }

  // Nothing happens when there is none.
  void Remove(int32_t number) {
    this->CheckReadOnly();
    if (!stages_.Has(number)) return;
    stages_[number].RemoveBelongings();
    stages_.Remove(number);
  }
  void Remove(std::string_view name) { Remove(stages_.Find(name)); }
  void Clear() {
    while (stages_.Count() > 0) Remove(stages_.Count() - 1);
  }
  void RemoveBelongings() override {
    for (const auto& stage : stages_) stage->RemoveBelongings();
  }

  void CheckValid(bool for_build) override {
    Family::CheckValid(for_build);
    for (const auto& stage : stages_) stage->CheckValid(for_build);
  }
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override {
    return Family::IsEqual(other) && stages_.IsEqual(static_cast<const TokenHub&>(other).stages_);
  }

  // Hub part: the family's part, Int 1, a list with Str name, Str class and the part of each stage.
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override {
    Family::SaveToWriter(writer, client_version);
    writer.WriteInteger(1);
    writer.WriteListBegin();
    for (const auto& stage : stages_) {
      writer.WriteString(stage->Name());
      writer.WriteString(stage->ClassName());
      stage->SaveToWriter(writer, client_version);
    }
    writer.WriteListEnd();
  }
  void LoadFromReader(TnxReader& reader) override {
    Family::LoadFromReader(reader);
    ReadPartVersion(reader);
    stages_.Clear();
    for (reader.ReadListBegin(); !reader.EndOfList();) {
      const std::string name = reader.ReadString();
      Add(name, ReadClass(reader, Family::Classes(), Family::kKind)).LoadFromReader(reader);
    }
    reader.ReadListEnd();
  }

 protected:
  TokenHub(TnxDictionaryItem& parent, std::string_view name) : Family(parent, name) {}

  // Throws kInvalidName and kNameNotUnique.
  Family& Add(std::string_view name, const TokenStageClass<Family>& type) {
    this->CheckReadOnly();
    CheckIdentifier(name, ErrorCode::kInvalidName);
    if (stages_.Find(name) >= 0) throw EnxBaseException(ErrorCode::kNameNotUnique);
    return stages_.Add(type.create(*this, name));
  }

 private:
  ItemList<Family> stages_;
};

// Filters, token indices and full-text indices that are given no name have this one.
inline std::string_view NameOrDefault(std::string_view name) {
  return name.empty() ? "Default" : name;
}

}  // namespace nx
