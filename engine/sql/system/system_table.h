#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/base/value/variant.h"
#include "engine/sql/table/field_def_list.h"
#include "engine/sql/value/type_rules.h"

namespace nx {

class TnxSqlDatabaseProxy;
class TnxSqlTableProxy;

// The values that the columns of system tables give. What is missing is null.
inline Variant ToCell(Variant value) { return value; }
inline Variant ToCell(std::string_view text) { return Variant(ToUtf16(text)); }
template <std::integral Number>
Variant ToCell(Number number) {
  return Variant(
      static_cast<std::conditional_t<std::same_as<Number, bool>, bool, int64_t>>(number));
}
template <typename Value>
Variant ToCell(const std::optional<Value>& value) {
  return value ? ToCell(*value) : Variant::Null();
}

// What a system table is asked for.
struct SystemQuery {
  TnxSqlDatabaseProxy& database;
  std::optional<std::string_view> table;  // rows about other tables are of no use
};

// The columns of a system table, whatever its rows are made from.
class SystemColumns {
 public:
  virtual ~SystemColumns() = default;
  // A result that fills itself when it is first read. Text that is too long for its column is cut.
  static std::unique_ptr<TnxSqlTableProxy> Open(std::shared_ptr<const SystemColumns> columns,
                                                TnxSqlDatabaseProxy& database,
                                                std::string_view name);

 protected:
  using AddRow = FunctionRef<void(FunctionRef<Variant(size_t column)>)>;
  virtual void Fill(const SystemQuery& query, AddRow add_row) const = 0;

  TnxSqlFieldDefList definitions_;
};
using SystemTableDef = std::shared_ptr<const SystemColumns>;

template <typename Row>
using EachRow = FunctionRef<void(const Row&)>;

// A system table: a function that finds its rows, and for each column one that takes a value from a
// row. The latter capture nothing. A row may say in KnownColumns that it has only the first values.
template <typename Row>
class SystemTable final : public SystemColumns {
 public:
  using Rows = std::function<void(const SystemQuery&, EachRow<Row>)>;
  explicit SystemTable(Rows rows) : rows_(std::move(rows)) {}

  template <typename Value>
  void Column(std::string_view name, TnxFieldType type, int32_t units, Value /*value*/) {
    definitions_.AddField({std::string(name), type, units});
    values_.push_back([](const Row& row) { return ToCell(Value()(row)); });
  }
  void Text(std::string_view name, int32_t units, auto value) {
    Column(name, TnxFieldType::nxtWideString, units, value);
  }
  void Text(std::string_view name, auto value) { Text(name, 128, value); }
  void Memo(std::string_view name, auto value) {
    Column(name, TnxFieldType::nxtBlobWideMemo, 0, value);
  }
  void Number(std::string_view name, auto value) {
    Column(name, TnxFieldType::nxtWord32, 4, value);
  }
  void Flag(std::string_view name, auto value) { Column(name, TnxFieldType::nxtBoolean, 1, value); }

  // Moves everything there.
  [[nodiscard]] SystemTableDef Done() { return std::make_shared<SystemTable>(std::move(*this)); }

 private:
  void Fill(const SystemQuery& query, AddRow add_row) const override {
    rows_(query, [&](const Row& row) {
      size_t known = values_.size();
      if constexpr (requires { row.KnownColumns(); }) known = row.KnownColumns();
      add_row(
          [&](size_t column) { return column < known ? values_[column](row) : Variant::Null(); });
    });
  }

  Rows rows_;
  std::vector<Variant (*)(const Row&)> values_;
};

}  // namespace nx
