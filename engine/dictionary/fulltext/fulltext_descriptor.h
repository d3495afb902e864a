#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/dictionary/descriptor/custom_descriptor.h"
#include "engine/dictionary/fulltext/token_extractor_descriptor.h"
#include "engine/dictionary/fulltext/token_index_descriptor.h"

namespace nx {

// One way from records to tokens: what its extractors give passes its filters and goes to each of
// its token indices. docs/design/fulltext.md has an example.
class TnxFulltextIndexDescriptor final : public TnxLocalizedDictionaryItem {
 public:
  TnxFulltextIndexDescriptor(TnxDictionaryItem& parent, int32_t location_index,
                             std::string_view name);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxFulltextIndexDescriptor"; }
  [[nodiscard]] const std::string& Name() const { return name_; }

  // The index that gives each record its location, the number by which bit arrays know the record.
  // It must be unique and have a single field of the type nxtWord32 or nxtAutoInc. A negative
  // number chooses the default index if that is suitable, else the first suitable one. Throws
  // kInvalidDescriptor.
  [[nodiscard]] int32_t LocationIndexNumber() const { return location_index_.Get(); }
  void SetLocationIndexNumber(int32_t number);
  [[nodiscard]] int32_t LocationField() const;

  [[nodiscard]] TnxTokenExtractorHubDescriptor& TokenExtractorHub() { return extractors_; }
  [[nodiscard]] TnxTokenFilterHubDescriptor& TokenFilterHub() { return filters_; }
  [[nodiscard]] TnxTokenIndexHubDescriptor& TokenIndexHub() { return indices_; }
  [[nodiscard]] const TnxTokenExtractorHubDescriptor& TokenExtractorHub() const {
    return extractors_;
  }
  [[nodiscard]] const TnxTokenFilterHubDescriptor& TokenFilterHub() const { return filters_; }
  [[nodiscard]] const TnxTokenIndexHubDescriptor& TokenIndexHub() const { return indices_; }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  std::string name_;
  ItemReference location_index_;
  TnxTokenExtractorHubDescriptor extractors_{*this};
  TnxTokenFilterHubDescriptor filters_{*this};
  TnxTokenIndexHubDescriptor indices_{*this};
};

// The indices by which bit arrays are found.
class TnxTokenIndicesDescriptor final : public TnxBaseIndicesDescriptor {
 public:
  explicit TnxTokenIndicesDescriptor(TnxDictionaryItem& parent)
      : TnxBaseIndicesDescriptor(parent, "Fulltext$Indices") {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxTokenIndicesDescriptor"; }
};

// The full-text indices of a table, and where their bit arrays are stored. Counts when it stands
// among the table's custom descriptors under kName.
class TnxFulltextDescriptor final : public TnxBaseCustomDescriptor {
 public:
  static const Class kClass;
  static constexpr std::string_view kName = "Fulltext";

  static TnxFulltextDescriptor& AddTo(TnxBaseTableDescriptor& table);
  using TnxBaseCustomDescriptor::TnxBaseCustomDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  [[nodiscard]] const ItemList<TnxFulltextIndexDescriptor>& FulltextIndices() const {
    return fulltext_indices_;
  }
  // Throws kInvalidName, kNameNotUnique, and what SetLocationIndexNumber does.
  TnxFulltextIndexDescriptor& AddFulltextIndex(std::string_view name = {},
                                               int32_t location_index = -1);
  // Nothing happens when there is none.
  void RemoveFulltextIndex(int32_t number);
  void RemoveFulltextIndex(std::string_view name) {
    RemoveFulltextIndex(fulltext_indices_.Find(name));
  }

  // Both are null until a bit-array token index needs them.
  [[nodiscard]] const TnxBaseBlobDescriptor* BlobDescriptor() const { return blob_.get(); }
  TnxBaseBlobDescriptor& AddBlobDescriptor(
      const TnxBaseBlobDescriptor::Class& type = TnxHeapBlobDescriptor::kClass);
  void RemoveBlobDescriptor() { RemovePart(blob_); }
  [[nodiscard]] TnxTokenIndicesDescriptor* IndicesDescriptor() { return indices_.get(); }
  [[nodiscard]] const TnxTokenIndicesDescriptor* IndicesDescriptor() const {
    return indices_.get();
  }
  TnxTokenIndicesDescriptor& AddIndicesDescriptor() { return AddPart(indices_); }
  TnxTokenIndicesDescriptor& ForceIndicesDescriptor() {
    return indices_ == nullptr ? AddIndicesDescriptor() : *indices_;
  }
  void RemoveIndicesDescriptor() { RemovePart(indices_); }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  ItemList<TnxFulltextIndexDescriptor> fulltext_indices_;
  std::unique_ptr<TnxBaseBlobDescriptor> blob_;
  std::unique_ptr<TnxTokenIndicesDescriptor> indices_;
};

// Null for a table without full text.
const TnxFulltextDescriptor* FindFulltextDescriptor(const TnxBaseTableDescriptor& table);
TnxFulltextDescriptor* FindFulltextDescriptor(TnxBaseTableDescriptor& table);

}  // namespace nx
