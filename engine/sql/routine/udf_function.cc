#include "engine/sql/routine/udf_function.h"

#include <array>

#include "engine/sql/expression/builtin_functions.h"

namespace nx {
namespace {

class ListedBuiltin final : public InxUdfFunction {
 public:
  explicit ListedBuiltin(const TnxSqlBuiltinFunc& function) : function_(function) {}

  [[nodiscard]] std::string_view Name() const override { return function_.name; }
  [[nodiscard]] const FunctionStorage& Storage() const override { return kBuiltinStorage; }

 private:
  const TnxSqlBuiltinFunc& function_;
};

}  // namespace

std::string_view FunctionStorage::KindName() const {
  constexpr std::array kNames = {"Internal", ".NET Assembly", "STORED PROCEDURES",
                                 "SCRIPT Assembly"};
  return kNames[static_cast<size_t>(kind)];
}

void ForEachFunction(FunctionRef<void(const InxUdfFunction&)> visit) {
  for (const TnxSqlBuiltinFunc& function : BuiltinFunctions()) visit(ListedBuiltin(function));
}

}  // namespace nx
