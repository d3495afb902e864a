#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dictionary/record/record_layout.h"
#include "engine/dictionary/rules/default_value_engine.h"
#include "engine/server/mapping/field_mapper.h"

namespace nx {

// Turns the records of one table into those of another, as a descriptor says.
//
// The mapping is compiled when it is made: neighbouring fields that stay as they are become one
// copy, and so do their null flags. Used by the thread of the two cursors, which outlive it.
class TnxRecordMapperEngine {
 public:
  // Counting in an auto-increment field goes on from `source_counter` if the field has a source.
  // Throws kInvalidFieldName, and kInvalidFieldTransformation for fields that can't be mapped.
  TnxRecordMapperEngine(const TnxRecordMapperDescriptor& descriptor, TnxServerBaseCursor& source,
                        TnxServerBaseCursor& target, uint32_t source_counter);

  // Writes the whole target record. What it throws names the field, the table and the record's key.
  void MapRecord(const std::byte* source, std::byte* target);

  // The value that the target's counter must have after the records so far. Nothing if the target
  // has no auto-increment field.
  [[nodiscard]] std::optional<uint32_t> HighAutoInc() const;

 private:
  struct ByteRun {
    uint32_t source, target, size;
  };
  // Null flags that go from one byte to another, all by the same rotation.
  struct FlagRun {
    uint32_t source, target;
    uint8_t mask;
    int rotation;
  };
  // A field that takes more than a copy.
  struct Step {
    const TnxFieldDescriptor* source_field;  // null like the mapper where there is no source
    const TnxFieldDescriptor* target_field;
    FieldSlot source, target;
    std::optional<TnxFieldMapper> mapper;
    bool null_for_loss;
    std::optional<TnxBaseDefaultValueEngine> default_value;
  };
  struct Counter {
    FieldSlot slot;
    bool fills_nulls;
    uint32_t highest;
  };

  Step MakeStep(std::string_view target_name, const TnxFieldMapperDescriptor& mapping) const;
  void AddCopy(const FieldSlot& source, const FieldSlot& target);
  void MapField(const Step& step, const std::byte* source, std::byte* target) const;
  void Count(std::byte* target);
  [[noreturn]] void RaiseForRecord(const EnxBaseException& error, const std::byte* source) const;

  TnxServerBaseCursor& source_;
  TnxServerBaseCursor& target_;
  RecordLayout target_layout_;
  std::vector<ByteRun> byte_runs_;
  std::vector<FlagRun> flag_runs_;
  std::vector<Step> steps_;
  std::optional<Counter> counter_;
};

}  // namespace nx
