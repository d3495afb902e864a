#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/sql/expression/expr_node.h"
#include "engine/sql/expression/values.h"
#include "engine/sql/table/field_def_list.h"
#include "engine/sql/table/record_copier.h"

namespace nx {

// Where the values of a result's column come from: from a column of a table or, if `field` is null,
// from an expression.
struct ColumnSource {
  static ColumnSource Of(TnxSqlContext& context, TnxSqlExprNode& expression);
  // Describes the column that takes the values. Throws for a NULL without a type.
  [[nodiscard]] TnxSqlColumnDef Define(TnxSqlContext& context, std::string name) const;

  TnxSqlFieldProxy* field = nullptr;
  TnxSqlExprNode* expression = nullptr;
};

// Makes the rows of a result, a batch at a time. Columns without a source stay NULL. The result and
// all sources must outlive this object.
class RowWriter {
 public:
  RowWriter(TnxSqlTableProxy& result, BlobCopy blobs) : result_(result), copier_(blobs) {}

  void Add(ColumnSource source, int32_t column);

  void Write(TnxSqlContext& context, const RowBatch& batch, RowSet rows);
  // Writes only those new records for which `wanted` is true.
  void Write(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
             FunctionRef<bool(const std::byte*)> wanted);
  // Writes one record, for the rows on which the tables stand.
  void WriteCurrent(TnxSqlContext& context) { Write(context, RowBatch(), FirstRows(1)); }

 private:
  struct Computed {
    TnxSqlExprNode* expression;
    const TnxSqlFieldProxy* target;
  };
  std::byte* MakeRecords(TnxSqlContext& context, const RowBatch& batch, RowSet rows);

  TnxSqlTableProxy& result_;
  TnxSqlRecordCopier copier_;
  std::vector<Computed> computed_;
  std::unique_ptr<Values> values_;  // made for the first batch that needs it
};

// As the switch #B says.
inline BlobCopy BlobCopyOf(const TnxSqlContext& context) {
  return context.copy_blobs ? BlobCopy::kByValue : BlobCopy::kLink;
}

}  // namespace nx
