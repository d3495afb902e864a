#include "engine/sql/table/table_dependents.h"

#include <fmt/format.h>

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

// Null if there is no such CHECK.
const TnxSqlCheckValidationDescriptor* FindCheck(const TnxBaseTableDescriptor& table,
                                                 FunctionRef<bool(TnxSqlNode&)> test) {
  for (const TnxSqlCheckValidationDescriptor* check : ChecksOf(table)) {
    if (test(*ParseSqlCondition(check->Constraint()))) return check;
  }
  return nullptr;
}

// Whether one of the table's foreign keys refers to the master.
bool HasMaster(const TnxDataDictionary& table, std::string_view master) {
  return FindReference(table, [&](const TnxReferenceDescriptor& reference) {
           return LeadsTo(reference, master) && reference.DemandsMaster();
         }) != nullptr;
}

// Whether a foreign key may refer to the table.
bool HasUniqueKey(const TnxSqlDatabaseProxy& database, std::string_view table) {
  if (!database.TableExists(table)) return false;  // a view
  TnxDataDictionary dictionary;
  database.Database().sdTableGetDictionary(table, {}, dictionary);
  const TnxMainIndicesDescriptor* indices = dictionary.IndicesDescriptor();
  for (int32_t i = 0; indices != nullptr && i < indices->IndexCount(); ++i) {
    const TnxIndexDescriptor& index = indices->IndexDescriptor(i);
    // That by the numbers of the records has no segments.
    if (index.idDups != TnxIndexDups::idAll && !IndexInfo::Of(index).segments.empty()) return true;
  }
  return false;
}

// Throws if a table can't be read, since its foreign keys may refer to this one.
std::string FindOtherTable(TnxSqlDatabaseProxy& database, std::string_view table,
                           FunctionRef<bool(const TnxDataDictionary&)> test) {
  for (const std::string& name : database.TableNames()) {
    if (EqualIgnoringAsciiCase(name, table)) continue;
    TnxDataDictionary dictionary;
    try {
      database.Database().sdTableGetDictionary(name, {}, dictionary);
    } catch (const EnxBaseException& error) {
      if (StopsOperation(error)) throw;
      const bool has_ended = error.Code() == ErrorCode::kTableDoesNotExist;  // since it was listed
      if (has_ended || !HasUniqueKey(database, table)) continue;
      throw EnxBaseException(error.Code(),
                             fmt::format("{}: {}", name, error.ProcessedErrorString()));
    }
    if (test(dictionary)) return name;
  }
  return {};
}

}  // namespace

std::string FindReferencingTable(TnxSqlDatabaseProxy& database, std::string_view table) {
  return FindOtherTable(database, table, [&](const TnxDataDictionary& other) {
    const auto refers = [&](TnxSqlNode& check) { return check.ReferencesTable(table); };
    return HasMaster(other, table) || FindCheck(other, refers) != nullptr;
  });
}

std::string FindDetail(TnxSqlDatabaseProxy& database, std::string_view table) {
  if (!HasUniqueKey(database, table)) return {};
  return FindOtherTable(database, table,
                        [&](const TnxDataDictionary& other) { return HasMaster(other, table); });
}

std::string FindReferencingColumnTable(TnxSqlDatabaseProxy& database, std::string_view table,
                                       std::string_view column) {
  return FindOtherTable(database, table, [&](const TnxDataDictionary& other) {
    const auto refers = [&](TnxSqlNode& check) {
      // A name without a table before it would fit a column of any table.
      return check.ReferencesTable(table) && check.ReferencesField(table, column);
    };
    return FindCheck(other, refers) != nullptr;
  });
}

std::string FindCheckOnColumn(const TnxSqlTableProxy& table, std::string_view column) {
  const auto refers = [&](TnxSqlNode& check) {
    return check.ReferencesField(table.Name(), column);
  };
  const TnxSqlCheckValidationDescriptor* check = FindCheck(table.Descriptor(), refers);
  return check == nullptr ? "" : std::string(check->Name());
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
