#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "engine/dictionary/key/key_field_engine.h"
#include "engine/dictionary/record/fields_source.h"
#include "engine/server/mapping/field_mapper.h"

namespace nx {

// One field of a master's key, and the field of a detail that refers to it.
//
// A detail refers to a master when its value goes into the master's field without a loss, and is
// equal there by the order of the master's key. So 'ABC' refers to 'abc' where that key ignores
// case, and 'a ' in a VARCHAR refers to 'a' in a CHAR. A detail finds its master by this rule,
// because it searches the index of that key. A master searches the detail's index, which may be
// ordered in another way. So it looks wherever a detail of its own can stand, and asks
// IsReferredTo.
//
// The descriptors outlive it. Used by one thread at a time.
class MasterKeyField {
 public:
  MasterKeyField(const TnxKeyFieldDescriptor& master, const FieldSlot& master_slot,
                 const TnxKeyFieldDescriptor& detail, const FieldSlot& detail_slot);

  // Takes a record of each table. A null refers to nothing but a null.
  [[nodiscard]] bool IsReferredTo(const std::byte* master, const std::byte* detail);
  // Two records of the master have the same details.
  [[nodiscard]] bool IsSame(const std::byte* master_a, const std::byte* master_b) const;

  // Where the details of one master stand in their own index.
  enum class Details : uint8_t {
    kNone,       // no detail can hold the value
    kAlone,      // at one key, which they share with no others
    kTogether,   // between two keys, and others may stand among them
    kScattered,  // anywhere
  };
  // Writes the two keys into records of the detail, unless they are scattered.
  [[nodiscard]] Details FindDetails(const std::byte* master, std::byte* first,
                                    std::byte* last) const;

 private:
  TnxCompositeKeyFieldEngine key_;
  FieldSlot master_;
  FieldSlot detail_;
  std::optional<TnxFieldMapper> to_master_;
  std::optional<TnxFieldMapper> to_detail_;
  Details details_;  // of most masters
  bool descending_;
  std::vector<std::byte> converted_;
};

}  // namespace nx
