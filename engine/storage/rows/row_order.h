#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/dictionary/key/segment_order.h"

namespace nx {

class TnxBaseTableDescriptor;
class TnxIndexDescriptor;
class TnxLocaleDescriptor;

// An order of rows by some of their fields, the same that an index on those fields has.
//
// Keeps nothing of the descriptors that it was made from, and changes nothing in them, so they may
// be shared. Once made, any number of threads may use it.
class RowOrder {
 public:
  struct Field {
    int32_t number;
    bool descending = false;
    bool nulls_last = false;  // whatever the direction
    bool ignore_case = false;
    bool guid_as_text = false;
    const TnxLocaleDescriptor* locale = nullptr;  // in place of the field's
  };

  // Finds all rows equal.
  RowOrder() = default;
  // Both throw kInvalidDescriptorNumber for a field that the table lacks, kNotSupported for a BLOB.
  RowOrder(const TnxBaseTableDescriptor& table, std::span<const Field> fields);
  // By the whole fields of an index, which need not belong to the table.
  RowOrder(const TnxBaseTableDescriptor& table, const TnxIndexDescriptor& index);

  // For rows that no table describes. Decides where all fields before it are equal.
  void Add(const FieldSlot& slot, const SegmentOrder& order, bool nulls_last);

  // -1, 0 or 1.
  [[nodiscard]] int Compare(const std::byte* a, const std::byte* b) const {
    return parts_.empty() ? 0 : parts_.front()(a, b);
  }
  [[nodiscard]] std::span<const KeyPart> Parts() const { return parts_; }

 private:
  void Add(const TnxBaseTableDescriptor& table, const Field& field);

  std::vector<KeyPart> parts_;
};

}  // namespace nx
