#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/error.h"
#include "engine/dictionary/descriptor/field_rule.h"
#include "engine/dictionary/record/fields_source.h"

namespace nx {

class TnxAbstractCursor;
class TnxBaseFieldValidationDescriptor;
class TnxFieldsDescriptor;

// A record before and after a change. Without an old one it is being inserted, without a new one
// deleted. The values are those of the field in question, null where it has none.
struct RecordChange {
  const std::byte* old_record = nullptr;
  const std::byte* new_record = nullptr;
  const std::byte* old_value = nullptr;
  const std::byte* new_value = nullptr;
};

// Checks one condition.
class TnxBaseValidationEngine {
 public:
  TnxBaseValidationEngine() = default;
  TnxBaseValidationEngine(const TnxBaseValidationEngine&) = delete;
  TnxBaseValidationEngine& operator=(const TnxBaseValidationEngine&) = delete;
  virtual ~TnxBaseValidationEngine() = default;

  // kSuccess, or the code that stands for the failure.
  [[nodiscard]] virtual ErrorCode Validate(const RecordChange& change) const = 0;
  // A message that explains the failure; empty for the standard message of the code.
  [[nodiscard]] virtual std::string_view FailureText() const { return {}; }
};

// What becomes of records under an SQL condition while no SQL engine runs.
enum class WithoutSql : bool { kRefuse, kAccept };

// Refuses records that don't meet the conditions of their table.
//
// Made for a cursor and used by it. The table's description outlives it.
class TnxValidationsHandler {
 public:
  // Null when there is nothing to check at this end. The cursor may be missing: it only serves SQL
  // conditions, to read BLOBs.
  static std::unique_ptr<TnxValidationsHandler> CreateFor(
      const TnxFieldsDescriptor& fields, TnxApplyAt apply_at, TnxAbstractCursor* cursor,
      WithoutSql without_sql = WithoutSql::kRefuse);

  // Checks the table's conditions, then those of each field. Throws at the first that fails.
  void ValidateRecord(const std::byte* old_record, const std::byte* new_record) const;
  // Checks only the conditions of one field, or those of the table for -1.
  void ValidateField(const std::byte* old_record, const std::byte* new_record, int32_t field) const;

 private:
  struct Validation {
    int32_t field;  // -1 for a condition on whole records
    FieldSlot slot;
    std::string name;
    std::unique_ptr<TnxBaseValidationEngine> engine;

    void Run(const TnxFieldsDescriptor& fields, RecordChange change) const;
  };

  explicit TnxValidationsHandler(const TnxFieldsDescriptor& fields) : fields_(fields) {}
  void Add(int32_t field, std::string_view name, std::unique_ptr<TnxBaseValidationEngine> engine);

  const TnxFieldsDescriptor& fields_;
  std::vector<Validation> validations_;
};

}  // namespace nx
