#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/error.h"
#include "engine/dictionary/descriptor/default_value_descriptor.h"
#include "engine/dictionary/record/fields_source.h"

namespace nx {

// Finds the default value of one field.
class TnxBaseDefaultValueEngine {
 public:
  // The user is that of the session which changes the records. Throws kSubEngineNotSupported for a
  // class of default values without an engine.
  TnxBaseDefaultValueEngine(const TnxBaseDefaultValueDescriptor& descriptor,
                            std::string_view user_name);

  // Never writes more than the field holds. The value isn't null.
  void SetDefaultValue(MutableBytes field) const;

 private:
  std::vector<std::byte> value_;  // as long as the field; unused where each record has its own
  void (*make_value_)(TnxFieldType type, MutableBytes field) = nullptr;
  TnxFieldType type_;
};

// Fills the default values of a table into records.
//
// Made for a cursor and the user of its session, and used by that cursor. The table's description
// outlives it.
class TnxDefaultValueHandler {
 public:
  // Null when the table has no default values that apply at this end.
  static std::unique_ptr<TnxDefaultValueHandler> CreateFor(const TnxFieldsDescriptor& fields,
                                                           TnxApplyAt apply_at,
                                                           std::string_view user_name);

  // First fields that are null, then those whose default values take the place of given ones.
  void SetDefaultValuesInsert(std::byte* record) const;
  void SetDefaultValuesModify(std::byte* record) const;
  // Sets one field to its default value, also if the field has a value. Returns false if there is
  // no default value.
  bool SetDefaultValue(std::byte* record, int32_t field) const;

 private:
  struct Field {
    int32_t number;
    FieldSlot slot;
    TnxBaseDefaultValueDescriptor::Rules rules;
    TnxBaseDefaultValueEngine engine;

    void Fill(std::byte* record) const;
  };

  void Fill(std::byte* record, bool TnxBaseDefaultValueDescriptor::Rules::*applies) const;

  std::vector<Field> fields_;
};

}  // namespace nx
