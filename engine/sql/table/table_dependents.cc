#include "engine/sql/table/table_dependents.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/foreign_key_description.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/parse.h"

namespace nx {
namespace {

bool AnyCheck(const TnxBaseTableDescriptor& table, FunctionRef<bool(TnxSqlNode&)> test) {
  return std::ranges::any_of(ChecksOf(table), [&](const TnxSqlCheckValidationDescriptor* check) {
    return test(*ParseSqlCondition(check->Constraint()));
  });
}

std::string FindOtherTable(TnxSqlDatabaseProxy& database, std::string_view table,
                           FunctionRef<bool(const TnxDataDictionary&)> test) {
  for (const std::string& name : database.TableNames()) {
    if (EqualIgnoringAsciiCase(name, table)) continue;
    TnxDataDictionary dictionary;
    try {
      database.Database().sdTableGetDictionary(name, {}, dictionary);
    } catch (const EnxBaseException& error) {
      if (error.Code() != ErrorCode::kTableDoesNotExist) throw;
      continue;  // it has ended since it was listed
    }
    if (test(dictionary)) return name;
  }
  return {};
}

}  // namespace

std::string FindReferencingTable(TnxSqlDatabaseProxy& database, std::string_view table) {
  const auto requires_table = [&](const TnxReferenceDescriptor& reference) {
    return LeadsTo(reference, table) && reference.DemandsMaster();
  };
  return FindOtherTable(database, table, [&](const TnxDataDictionary& other) {
    return FindReference(other, requires_table) != nullptr ||
           AnyCheck(other, [&](TnxSqlNode& check) { return check.ReferencesTable(table); });
  });
}

std::string FindReferencingColumnTable(TnxSqlDatabaseProxy& database, std::string_view table,
                                       std::string_view column) {
  return FindOtherTable(database, table, [&](const TnxDataDictionary& other) {
    return AnyCheck(other, [&](TnxSqlNode& check) {
      // A name without a table before it would fit a column of any table.
      return check.ReferencesTable(table) && check.ReferencesField(table, column);
    });
  });
}

bool HasCheckOnColumn(const TnxSqlTableProxy& table, std::string_view column) {
  return AnyCheck(table.Descriptor(),
                  [&](TnxSqlNode& check) { return check.ReferencesField(table.Name(), column); });
}

std::string CheckIndexNotReferenced(const TnxSqlTableProxy& table, std::string_view index) {
  const IndexInfo* info = GetIndexInfo(table, index);
  if (info == nullptr)
    throw EnxInternalSQLException(
        fmt::format("Index descriptor for index \"{}\" not found", index));
  std::string name;
  const auto search = [&](const TnxDataDictionary& dictionary) {
    const TnxBaseTableDescriptor* found = FindReference(
        dictionary, [&](const auto& reference) { return reference.References(*info->descriptor); });
    if (found == nullptr) return TnxIteratorResult::irContinue;
    name = found->btdFullName();
    return TnxIteratorResult::irStop;
  };
  table.Database().Database().sdIterateDictionaries(search, /*allow_system=*/false,
                                                    /*ignore_errors=*/true);
  return name;
}

}  // namespace nx
