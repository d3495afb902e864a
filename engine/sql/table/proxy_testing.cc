#include "engine/sql/table/proxy_testing.h"

#include "engine/sql/register_classes.h"

namespace nx {

std::string RowText(const TnxSqlTableProxy& table) {
  std::string text;
  for (const TnxSqlFieldProxy& field : table.Fields()) {
    if (field.Number() > 0) text += ',';
    text += field.IsNull() ? "-" : ToUtf8(field.GetValue().ToText());
  }
  return text;
}

TextRows RowsOf(TnxSqlTableProxy& table, Direction direction) {
  TextRows rows;
  const auto add = [&] {
    rows.push_back(RowText(table));
    return true;
  };
  table.Iterate(add, direction);
  return rows;
}

void InsertRows(TnxSqlTableProxy& table, const TextRows& rows) {
  for (std::string_view rest : rows) {
    table.InitRecord();
    for (const TnxSqlFieldProxy& field : table.Fields()) {
      std::string_view value;
      std::tie(value, rest) = SplitAtFirst(rest, ',');
      if (!value.empty() && value != "-") field.SetValue(Variant(ToUtf16(value)));
    }
    table.InsertRecord();
  }
}

TnxSqlFieldDefList ColumnsOf(std::vector<TnxSqlColumnDef> columns) {
  TnxSqlFieldDefList list;
  for (TnxSqlColumnDef& column : columns) list.AddField(std::move(column));
  return list;
}

ProxyTest::ProxyTest() : database_(Connect()) {}

TnxSqlDatabaseProxy& ProxyTest::Connect(const SqlSettings& settings) {
  RegisterSqlClasses();
  return AcquireDatabaseProxy(*server_.Connect(), settings);
}

TableDef ProxyTest::Pupils() {
  using enum TnxFieldType;
  TableDef table;
  table.name = "Pupils";
  table.columns = ColumnsOf(
      {{"id", nxtInt32}, {"name", nxtNullString, 10}, {"grade", nxtInt32}, {"notes", nxtBlobMemo}});
  table.keys = {{.columns = {{0}}, .primary = true}};
  return table;
}

std::unique_ptr<TnxSqlTableProxy> ProxyTest::Create(const TableDef& table, const TextRows& rows) {
  CreateTable(database_, table);
  auto proxy = Open(table.name, OpenKind::kWrite);
  database_.StartTransaction();
  InsertRows(*proxy, rows);
  database_.CommitTransaction();
  return proxy;
}

std::unique_ptr<TnxSqlTableProxy> ProxyTest::Open(std::string_view name, OpenKind kind) {
  return database_.OpenTable(name, {kind});
}

std::unique_ptr<TnxSqlTableProxy> ProxyTest::Result(std::vector<TnxSqlColumnDef> columns,
                                                    const TextRows& rows) {
  auto result = database_.CreateResultTable(ColumnsOf(std::move(columns)));
  InsertRows(*result, rows);
  return result;
}

}  // namespace nx
