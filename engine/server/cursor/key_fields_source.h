#pragma once

#include "engine/server/cursor/table_cursor.h"

namespace nx {

// What a cursor's key filters see: the fields of the keys of whichever index it has at the moment.
// Owned by the cursor. Without an index it throws kNoAssociatedIndex.
class TnxKeyFieldsSource final : public InxFieldsSource {
 public:
  explicit TnxKeyFieldsSource(TnxServerTableCursor& owner) : owner_(owner) {}

  [[nodiscard]] int32_t GetFieldForFilter(int32_t number, std::string_view name) const override {
    return Keys().GetFieldForFilter(number, name);
  }
  [[nodiscard]] FieldSlot SlotAt(int32_t field) const override { return Keys().SlotAt(field); }
  [[nodiscard]] const InxFieldDescriptor& FieldDescriptorAt(int32_t field) const override {
    return Keys().FieldDescriptorAt(field);
  }
  [[nodiscard]] Variant FieldByIndexAsVariant(const std::byte* key, int32_t field) const override {
    return Keys().FieldByIndexAsVariant(key, field);
  }
  [[nodiscard]] int32_t MaxFieldCount() const override { return Keys().MaxFieldCount(); }
  [[nodiscard]] int32_t GetFieldFromName(std::string_view name) const override {
    return Keys().GetFieldFromName(name);
  }
  [[nodiscard]] TnxAbstractCursor* SourceCursor() const override { return &owner_; }

 private:
  [[nodiscard]] const TnxBaseKeyEngine& Keys() const {
    const auto* index = owner_.IndexPath().IndexEngine();
    if (index == nullptr) throw EnxServerException(ErrorCode::kNoAssociatedIndex);
    return index->KeyEngine();
  }

  TnxServerTableCursor& owner_;
};

}  // namespace nx
