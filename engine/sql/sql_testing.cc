#include "engine/sql/sql_testing.h"

#include <fmt/format.h>

namespace nx {

std::string RunSql(TnxAbstractDatabase& database, std::string_view text,
                   std::initializer_list<Variant> parameters) {
  Query query(database, text);
  query.Execute(parameters);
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
