#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/dictionary/descriptor/index_descriptor.h"
#include "engine/dictionary/fulltext/token_filter_descriptor.h"

namespace nx {

class TnxFulltextDescriptor;

// Remembers which records have which tokens.
class TnxBaseTokenIndexDescriptor : public FilteredTokenStage {
 public:
  using Class = TokenStageClass<TnxBaseTokenIndexDescriptor>;
  static ClassRegistry<Class>& Classes();
  static constexpr std::string_view kKind = "TokenIndexDescriptor";

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  TnxBaseTokenIndexDescriptor(TnxDictionaryItem& parent, std::string_view name)
      : FilteredTokenStage(parent, name) {}
};

// Keeps for each token the locations of its records as bits. It does so once it has an index by
// which these bit arrays are found, from the beginning of the token or from its end.
class TnxBitArrayTokenIndexDescriptor final : public TnxBaseTokenIndexDescriptor {
 public:
  static const Class kClass;

  TnxBitArrayTokenIndexDescriptor(TnxDictionaryItem& parent, std::string_view name)
      : TnxBaseTokenIndexDescriptor(parent, name) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  // The indices by which bit arrays are found, from the beginning of a token or from its end. They
  // are stored among the indices of the full-text descriptor; null where there is none. Adding
  // takes the place of an existing one.
  [[nodiscard]] const TnxIndexDescriptor* IndexDescriptor() const { return FindIndex(false); }
  [[nodiscard]] const TnxIndexDescriptor* ReverseIndexDescriptor() const { return FindIndex(true); }
  TnxIndexDescriptor& AddIndex(int32_t file = 0) { return AddTokenKeyIndex(file, false); }
  TnxIndexDescriptor& AddReverseIndex(int32_t file = 0) { return AddTokenKeyIndex(file, true); }
  void RemoveIndex() { RemoveTokenKeyIndex(false); }
  void RemoveReverseIndex() { RemoveTokenKeyIndex(true); }
  void RemoveBelongings() override;

  [[nodiscard]] int32_t MaxTokenSize() const { return max_token_size_; }
  // Brought into the range from 1 to 1024.
  void SetMaxTokenSize(int32_t size);

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  bool PerFieldIndex = false;    // a bit array for the token in each extractor
  bool PerLocationIndex = true;  // and one for the token anywhere in the record
  bool SegmentIndex = false;     // a directory of the segments in which a token has bit arrays

 private:
  [[nodiscard]] TnxFulltextDescriptor& Fulltext() const;
  [[nodiscard]] std::string IndexName(bool reverse) const;
  [[nodiscard]] TnxIndexDescriptor* FindIndex(bool reverse) const;
  TnxIndexDescriptor& AddTokenKeyIndex(int32_t file, bool reverse);
  void RemoveTokenKeyIndex(bool reverse);
  void SetUpKey(TnxIndexDescriptor& index, bool reverse) const;

  int32_t max_token_size_ = 20;
};

// Keeps the tokens as keys of one of the table's own indices, where cursors and CONTAINS find them.
class TnxMainIndexTokenIndexDescriptor final : public TnxBaseTokenIndexDescriptor {
 public:
  static const Class kClass;

  TnxMainIndexTokenIndexDescriptor(TnxDictionaryItem& parent, std::string_view name);

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  // The index that holds the tokens. A negative number stands for none, with which the table isn't
  // valid. SetMainIndexNumber and MainIndex throw kIndexDoesNotExist, or kInvalidDescriptor for an
  // index without a TnxMainIndexTokenKeyDescriptor.
  [[nodiscard]] int32_t MainIndexNumber() const { return index_.Get(); }
  void SetMainIndexNumber(int32_t number);
  [[nodiscard]] const TnxIndexDescriptor& MainIndex() const;

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  bool IgnoreCase = true;  // counts where the table has a locale

 private:
  ItemReference index_;
};

// A group of token indices, which all get the same tokens.
class TnxTokenIndexHubDescriptor final : public TokenHub<TnxBaseTokenIndexDescriptor> {
 public:
  static const Class kClass;

  explicit TnxTokenIndexHubDescriptor(TnxDictionaryItem& parent, std::string_view name = {})
      : TokenHub(parent, name) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  template <typename Index = TnxBitArrayTokenIndexDescriptor>
  Index& AddTokenIndex(std::string_view name) {
    return static_cast<Index&>(Add(NameOrDefault(name), Index::kClass));
  }
};

// For an item of the full text that needs one of the table's own indices.
ItemReference ReferToMainIndex(TnxDictionaryItem& item);

}  // namespace nx
