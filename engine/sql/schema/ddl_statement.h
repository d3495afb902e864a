#pragma once

#include <memory>
#include <string_view>

#include "engine/sql/tree/root_node.h"

namespace nx {

class TnxSqlDatabaseProxy;

// A statement that changes the schema. It leaves the old schema or the new one, whatever fails on
// the way. What it holds is stored as it was written, and keeps no table from being dropped.
class TnxSqlDDLRootNode : public TnxSqlRootNode {
 public:
  [[nodiscard]] bool IsDDL() const override { return true; }
  bool ReferencesTable(std::string_view /*table*/) override { return false; }
  bool ReferencesField(std::string_view /*table*/, std::string_view /*field*/) override {
    return false;
  }
  bool Simplify(TnxSqlContext& /*context*/) override { return false; }
  bool AnyNode(FunctionRef<bool(TnxSqlNode&)> question, bool /*enter_queries*/) override {
    return question(*this);
  }

 protected:
  // Throws inside an ATOMIC block, and in a routine that such a block calls. The block couldn't
  // undo the change.
  static void CheckNotInAtomicBlock(const TnxSqlContext& context);
};

// Throws when there is no such table, and when somebody else uses it.
std::unique_ptr<TnxSqlTableProxy> OpenForChange(TnxSqlDatabaseProxy& database,
                                                std::string_view table,
                                                std::string_view position = {});

}  // namespace nx
