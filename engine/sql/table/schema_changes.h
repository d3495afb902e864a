#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/base/function_ref.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/descriptor/mapper_descriptor.h"
#include "engine/sql/table/field_def_list.h"

namespace nx {

class TnxSqlDatabaseProxy;
class TnxSqlFieldProxy;
class TnxSqlTableProxy;

// The changes of a table's structure. They run in the calling thread. Where the engine refuses a
// change, they throw EnxBaseException with its code and leave the table as it was.

// Opens a table whose structure will change, and keeps everybody else out. Null if there is no such
// table. Throws kTableOpen while a transaction of another session holds it.
std::unique_ptr<TnxSqlTableProxy> OpenAlone(TnxSqlDatabaseProxy& database, std::string_view name);

// One column of a new index.
struct TnxIndexFieldDef {
  int32_t field = 0;
  bool descending = false;
  bool ignore_case = false;
  LocaleId locale = 0;
  uint32_t flags = 0;  // CompareFlags
  TnxNullBehaviour null_behaviour = TnxNullBehaviour::nbTop;
};

// Text is ordered by the locale of its column unless the key has one of its own.
TnxKeyFieldDescriptor& AddKeyField(TnxCompKeyDescriptor& key, int32_t field,
                                   const std::optional<LocaleDef>& locale, bool ignore_case);

// Whether the type can't be in a key: neither of an ORDER BY nor of an index made for a query.
constexpr bool IsLargeObjectType(TnxFieldType type) {
  return IsBlobType(type) || type == TnxFieldType::nxtByteArray;
}
// Describes an index that allows duplicates, on those of the columns that aren't large objects. The
// description belongs to no table yet.
std::unique_ptr<TnxIndexDescriptor> DescribeIndex(std::string_view name,
                                                  std::span<const TnxSqlFieldProxy* const> columns,
                                                  bool ignore_case);

// The table proxy stays open while these add and drop indices.

// A primary key makes its columns required. If one of them wasn't, the table is built anew.
void AddIndex(TnxSqlTableProxy& table, std::string_view name, TnxIndexDups dups, bool primary,
              std::span<const TnxIndexFieldDef> segments, std::string_view constraint_name = {});
// Throws when the table has a unique constraint on the same columns.
void CheckDuplicateUniqueConstraint(const TnxSqlTableProxy& table,
                                    std::span<const TnxIndexFieldDef> segments);
void DropIndex(TnxSqlTableProxy& table, std::string_view name);

struct ColumnIndexOptions {
  TnxIndexDups dups = TnxIndexDups::idAll;
  bool ignore_case = false;
};
// Replaces an index of the same name. Leaves large objects out of the key. Returns false when the
// table can't have such an index.
bool CreateIndexOnColumns(TnxSqlTableProxy& table, std::string_view name,
                          std::span<const std::string> columns, ColumnIndexOptions options = {});
// Adds an index as described, makes it the table's default index and selects it. An existing index
// of that name is only selected. Returns false when the key is too long for the table's blocks.
bool AddIndexDescriptor(TnxSqlTableProxy& table, TnxIndexDescriptor& index);

// The following functions build the table anew, unless there is nothing to change. That closes the
// proxy: it still gives its name and its former columns, but can only be destroyed.

void DropColumn(TnxSqlTableProxy& table, std::string_view name);
void RenameColumn(TnxSqlTableProxy& table, std::string_view name, std::string_view new_name);
// Takes the type, the units, the decimals and the locale of the definition.
void AlterColumnType(TnxSqlTableProxy& table, const TnxSqlColumnDef& column, bool allow_data_loss);
// DefaultKind::kNone drops the default.
void SetColumnDefault(TnxSqlTableProxy& table, std::string_view name, DefaultKind kind,
                      const Variant& value = {});
void SetColumnFlags(TnxSqlTableProxy& table, std::string_view name, bool required);
void SetColumnDescription(TnxSqlTableProxy& table, std::string_view name, std::string_view text);
void SetTableDescription(TnxSqlTableProxy& table, std::string_view text);
void AddCheckConstraint(TnxSqlTableProxy& table, std::string_view name, std::string_view condition);
// Returns false when there is no such constraint.
bool DropCheckConstraint(TnxSqlTableProxy& table, std::string_view name);

// The functions above use this: it changes a copy of the table's description, and then builds the
// table anew from it. Fields that keep their names keep their values.
class StructureChange {
 public:
  explicit StructureChange(TnxSqlTableProxy& table);
  // Like the functions of the same names, but also for columns that are new.
  void AddIndex(std::string_view name, TnxIndexDups dups, bool primary,
                std::span<const TnxIndexFieldDef> segments, std::string_view constraint_name);
  void AddCheck(std::string_view name, std::string_view condition);
  void SetRequired(int32_t field, bool required);
  void Apply();

  TnxDataDictionary dictionary;
  TnxDataLossAction data_loss = TnxDataLossAction::dlaFail;
  std::string renamed_from;  // a field that keeps its values under another name
  std::string renamed_to;

 private:
  TnxSqlTableProxy& table_;
};
void Restructure(TnxSqlTableProxy& table, FunctionRef<void(TnxDataDictionary&)> change_dictionary);

}  // namespace nx
