#pragma once

#include <cstddef>
#include <memory>
#include <string_view>

#include "engine/base/value/variant.h"

namespace nx {

class InxFieldsSource;

// A condition or an expression over the fields of one record, as a filter or a calculated column
// has it. The SQL engine implements it. Used by one thread at a time.
class RecordCondition {
 public:
  // The source outlives it. Where that is a cursor of this process, the text may use the tables and
  // functions of its database. Throws for a text that is no condition, and for unknown names.
  RecordCondition(std::string_view text, const InxFieldsSource& source);
  ~RecordCondition();

  [[nodiscard]] Variant Value(const std::byte* record);
  [[nodiscard]] bool IsTrue(const std::byte* record);
  // Needs nothing that only a query can give it.
  [[nodiscard]] bool StandsAlone();

 private:
  class Fields;
  std::unique_ptr<Fields> fields_;
};

}  // namespace nx
