#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "engine/base/value/variant.h"
#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/dictionary/rules/validation_engine.h"

namespace nx {

// In a CHECK, "OLD$" before the name of a column means its value before the change. Takes that away
// and returns whether it was there.
bool TakeOldPrefix(std::string_view& name);

// A parsed CHECK condition; the SQL engine has the class for it.
class TnxBaseSqlCheckStatement {
 public:
  // `field` is the one that the condition belongs to; null for a condition of the table.
  TnxBaseSqlCheckStatement(const TnxFieldsDescriptor& fields, const TnxFieldDescriptor* field)
      : fields_(fields), field_(field) {}
  TnxBaseSqlCheckStatement(const TnxBaseSqlCheckStatement&) = delete;
  TnxBaseSqlCheckStatement& operator=(const TnxBaseSqlCheckStatement&) = delete;
  virtual ~TnxBaseSqlCheckStatement() = default;

  // False only when the condition is false; true and unknown pass.
  [[nodiscard]] virtual bool Evaluate(const RecordChange& change) const = 0;

 protected:
  // A column that a condition names: a field of the new record, or with "OLD$" before its name of
  // the old one. A field's own condition calls its values NEW and OLD.
  struct Column {
    const TnxFieldDescriptor* field = nullptr;  // null when there is no such column
    bool old = false;
  };
  // BLOBs are no columns where they can't be read.
  [[nodiscard]] Column FindColumn(std::string_view name) const;
  [[nodiscard]] Variant ColumnValue(const RecordChange& change, const Column& column) const;

  [[nodiscard]] virtual bool BlobsReadable() const { return false; }
  [[nodiscard]] virtual Variant BlobValue(const Column& /*column*/, int64_t /*blob*/) const {
    return Variant::Null();
  }

 private:
  const TnxFieldsDescriptor& fields_;
  const TnxFieldDescriptor* field_;
};

// Set by the SQL engine as long as it runs; null without one. Throws for a text that is no
// condition.
using SqlCheckStatementFactory = std::unique_ptr<TnxBaseSqlCheckStatement> (*)(
    const TnxFieldsDescriptor& fields, const TnxFieldDescriptor* field, TnxAbstractCursor* cursor,
    std::string_view condition);
extern SqlCheckStatementFactory SqlCheckStatementClass;

}  // namespace nx
