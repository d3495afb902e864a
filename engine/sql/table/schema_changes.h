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

class TnxSqlFieldProxy;
class TnxSqlTableProxy;

// The changes of a table's structure. They run in the calling thread; what the engine refuses
// throws EnxBaseException with its code and leaves the table as it was.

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

// What neither an order nor an index made for a query can have in its key.
constexpr bool IsLargeObjectType(TnxFieldType type) {
  return IsBlobType(type) || type == TnxFieldType::nxtByteArray;
}
// A standalone index that allows duplicates, on those of the columns that aren't large objects.
std::unique_ptr<TnxIndexDescriptor> DescribeIndex(std::string_view name,
                                                  std::span<const TnxSqlFieldProxy* const> columns,
                                                  bool ignore_case);

// Indices come and go while the proxy stays open.

// A primary key makes its columns required. Where that is new to one, it builds the table anew.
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
// Takes the place of an index of the same name. Large objects are left out of the key. False when
// the table can't have such an index.
bool CreateIndexOnColumns(TnxSqlTableProxy& table, std::string_view name,
                          std::span<const std::string> columns, ColumnIndexOptions options = {});
// Makes a standalone description the table's default index and selects it; an index of that name
// that is there already is only selected. False when its key is too long for the table's blocks.
bool AddIndexDescriptor(TnxSqlTableProxy& table, TnxIndexDescriptor& index);

// All that follow build the table anew, unless there is nothing to change. The proxy is closed
// then: it still tells its name and its former columns, and can only be destroyed.

void DropColumn(TnxSqlTableProxy& table, std::string_view name);
void RenameColumn(TnxSqlTableProxy& table, std::string_view name, std::string_view new_name);
// Takes the type, the units, the decimals and the locale of the definition.
void AlterColumnType(TnxSqlTableProxy& table, const TnxSqlColumnDef& column, bool allow_data_loss);
// DefaultKind::kNone drops it.
void SetColumnDefault(TnxSqlTableProxy& table, std::string_view name, DefaultKind kind,
                      const Variant& value = {});
void SetColumnFlags(TnxSqlTableProxy& table, std::string_view name, bool required);
void SetColumnDescription(TnxSqlTableProxy& table, std::string_view name, std::string_view text);
void SetTableDescription(TnxSqlTableProxy& table, std::string_view text);
void AddCheckConstraint(TnxSqlTableProxy& table, std::string_view name, std::string_view condition);
// False when there is none.
bool DropCheckConstraint(TnxSqlTableProxy& table, std::string_view name);

// What they all do: a copy of the table's description is changed, and the table is built anew by
// it. The values of the fields that keep their names are carried over.
class StructureChange {
 public:
  explicit StructureChange(TnxSqlTableProxy& table);
  // As AddIndex and AddCheckConstraint, and maybe on new columns.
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
