#include "engine/sql/host/sql_testing.h"

#include <fmt/format.h>

namespace nx {

TextRows RowsOf(Query& query) {
  TextRows rows;
  while (query.HasRows() && query.Next()) {
    std::string& row = rows.emplace_back();
    for (size_t i = 0; i < query.Columns().size(); ++i) {
      const Variant value = query.Value(i);
      if (i > 0) row += ',';
      row += value.IsEmptyOrNull() ? "-" : FullText(value, query.Columns()[i].type);
    }
  }
  return rows;
}

std::string RunSql(TnxAbstractDatabase& database, std::string_view text,
                   const Query::Parameters& parameters) {
  Query query = Query::RunOnce(database, text, parameters);
  return RowsText(query);
}

std::string RowsText(Query& query) { return fmt::format("{}", fmt::join(RowsOf(query), "; ")); }

std::string ErrorOfSql(TnxAbstractDatabase& database, std::string_view text) {
  try {
    RunSql(database, text);
  } catch (const EnxBaseException& error) {
    return PlainMessage(error);
  }
  return {};
}

TextRows SqlTest::Rows(std::string_view text) {
  SCOPED_TRACE(text);
  Query query(*database, text);
  query.Execute();
  return RowsOf(query);
}

std::string SqlTest::LogOf(std::string_view text) {
  Query query(*database, text);
  query.Execute();
  std::string log;
  for (const std::string_view line : query.Log())
    log += fmt::format("{}\n", Trim(line.substr(line.find(']') + 1)));
  return log;
}

std::string NumbersSql(std::string_view table, int digits) {
  std::string sql = fmt::format(
      "CREATE TABLE {0}(n INT); INSERT INTO {0} VALUES (0), (1), (2), (3), (4), (5), (6), (7), "
      "(8), (9);",
      table);
  for (int64_t unit = 10; --digits > 0; unit *= 10) {
    sql += fmt::format(
        "INSERT INTO {0} SELECT low.n + {1} * high.n FROM {0} low, {0} high "
        "WHERE high.n > 0 AND high.n < 10;",
        table, unit);
  }
  return sql;
}

std::string Stored(TnxSqlNode& node) {
  TnxSqlPSMWriter writer;
  writer.WriteNode(node);
  return {reinterpret_cast<const char*>(writer.Code().data()), writer.Code().size()};
}

std::unique_ptr<TnxSqlNode> Loaded(std::string_view code) {
  return TnxSqlPSMReader(std::as_bytes(std::span(code))).ReadNode();
}

std::string StoredInt(char number) { return {number, 0, 0, 0}; }

std::string StoredNode(const std::string& name, char version) {
  return "\xFF" + StoredInt(version) + static_cast<char>(name.size()) + name;
}

}  // namespace nx
