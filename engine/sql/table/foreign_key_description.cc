#include "engine/sql/table/foreign_key_description.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/interface/names.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using Action = TnxBaseActionDescriptor;
using Constraint = TnxSqlForeignKeyConstraint;
using Fields = std::vector<const TnxFieldDescriptor*>;

// A number, "$" and the master's name follow.
constexpr std::string_view kDetailIndexPrefix = "$SQL$FOREIGNKEY$DETAIL$INDEX#";

// Finding the master's key

bool Takes(const TnxFieldDescriptor* key, const TnxFieldDescriptor* column) {
  return SqlTypeUnion(key->FieldType(), column->FieldType()).has_value();
}

const TnxFieldDescriptor* FindField(const TnxBaseTableDescriptor& table, std::string_view name) {
  const int32_t number = table.GetFieldFromName(name);
  return number < 0 ? nullptr : &table.FieldsDescriptor().FieldDescriptor(number);
}

Fields FieldsOf(const TnxBaseTableDescriptor& table, const TnxIndexDescriptor& index) {
  Fields fields;
  for (const TnxSqlIndexSegmentInfo& segment : IndexInfo::Of(index).segments)
    fields.push_back(&table.FieldsDescriptor().FieldDescriptor(segment.field));
  return fields;
}

const TnxIndexDescriptor& FindNamedKey(const TnxBaseTableDescriptor& master, const Constraint& key,
                                       std::string_view detail_name, const Fields& columns) {
  Fields fields;
  for (const std::string& name : key.master_columns) {
    if (fields.emplace_back(FindField(master, name)) != nullptr) continue;
    throw EnxInternalSQLException(fmt::format(
        "Error: Table \"{}\" does not contain a column named \"{}\"", key.master_table, name));
  }
  std::string reason;
  const TnxMainIndicesDescriptor* indices = master.IndicesDescriptor();
  for (int32_t i = 0; indices != nullptr && i < indices->IndexCount(); ++i) {
    const TnxIndexDescriptor& index = indices->IndexDescriptor(i);
    if (index.idDups == TnxIndexDups::idAll || index.KeyDescriptor().Filter != nullptr ||
        FieldsOf(master, index) != fields)
      continue;
    if (std::ranges::equal(fields, columns, Takes)) return index;
    if (fields.size() == columns.size()) reason = ". The columns that refer to it have other types";
  }
  throw EnxInternalSQLException(fmt::format(
      "Table \"{}\" does not have a unique key, which matches the constraint column list. "
      "Referring table:{}. Column(s):{}. Constraint name:{}{}",
      key.master_table, detail_name, fmt::join(key.master_columns, ", "), key.name, reason));
}

// Sets the master's columns in `key` if the constraint names none.
const TnxIndexDescriptor& FindPrimaryKey(const TnxBaseTableDescriptor& master, Constraint& key,
                                         std::string_view detail_name, const Fields& columns) {
  const TnxMainIndicesDescriptor* indices = master.IndicesDescriptor();
  const auto* index =
      indices == nullptr ? nullptr : &indices->IndexDescriptor(indices->DefaultIndex());
  const Fields fields = index == nullptr ? Fields() : FieldsOf(master, *index);
  if (index == nullptr || fields.size() != columns.size()) {
    throw EnxInternalSQLException(fmt::format(
        "Error: Table {} does not have a primary key, which matches the requested implicit foreign "
        "key reference. Referring table:{}. Constraint name:{}",
        key.master_table, detail_name, key.name));
  }
  for (size_t i = 0; i < fields.size(); ++i) {
    if (!Takes(fields[i], columns[i])) {
      throw EnxInternalSQLException(fmt::format(
          "Type mismatch on foreign reference key. Column:\"{}\" (Column type: {} - referring "
          "type: {})",
          fields[i]->Name(), nxFieldTypeSqlName(fields[i]->FieldType()),
          nxFieldTypeSqlName(columns[i]->FieldType())));
    }
    key.master_columns.emplace_back(fields[i]->Name());
  }
  return *index;
}

const TnxIndexDescriptor& ResolveForeignKey(const TnxBaseTableDescriptor& master, Constraint& key,
                                            std::string_view detail_name, const Fields& columns) {
  return key.master_columns.empty() ? FindPrimaryKey(master, key, detail_name, columns)
                                    : FindNamedKey(master, key, detail_name, columns);
}

// Describing both sides

TnxReferenceDescriptor& AddReference(TnxDataDictionary& from, std::string_view from_name,
                                     TableAndIndex to) {
  using Target = TnxBaseTargetCursorDescriptor;
  const auto root = [](std::string_view name) { return name.substr(0, name.find(':')); };
  const bool itself = EqualIgnoringAsciiCase(from_name, to.table);
  const bool relative = EqualIgnoringAsciiCase(root(from_name), root(to.table));
  TnxReferenceDescriptor& reference =
      nxEnsureRefIntegrityDescriptor(from).AddReference(itself     ? Target::kClone
                                                        : relative ? Target::kRelative
                                                                   : Target::kTable);
  if (!itself) reference.TargetCursor().SetTableName(to.table);
  reference.TargetIndex = to.index;
  return reference;
}

// The rules for a change of the master's row, and for its deletion.
std::array<const Action::Class*, 2> RulesOf(const Constraint& key) {
  // In the order of ReferentialAction.
  static constexpr std::array kOnUpdate = {&Action::kCascadeModify, &Action::kBlockModify,
                                           &Action::kClearModify, &Action::kSetDefaultModify};
  static constexpr std::array kOnDelete = {&Action::kCascadeDelete, &Action::kBlockDelete,
                                           &Action::kClearDelete, &Action::kSetDefaultDelete};
  return {kOnUpdate.at(static_cast<size_t>(key.on_update)),
          kOnDelete.at(static_cast<size_t>(key.on_delete))};
}

// Whether the master has a reference to such a detail already, but for a different key. Several
// sessions may each have a "##" table of this name, and only those with the same key can share a
// reference. The others need another name for their index.
bool ServesAnotherKey(const TnxBaseTableDescriptor& master, const Constraint& key,
                      TableAndIndex detail) {
  const auto same_column = [&](const auto& source, const std::string& column) {
    return source->FieldNumber() == master.GetFieldFromName(column);
  };
  const auto same_rule = [](const auto& action, const Action::Class* rule) {
    return &action->GetClass() == rule;
  };
  const auto differs = [&](const TnxReferenceDescriptor& reference) {
    return LeadsTo(reference, detail.table) && reference.TargetIndex == detail.index &&
           !(std::ranges::equal(reference.Sources(), key.master_columns, same_column) &&
             std::ranges::equal(reference.Actions(), RulesOf(key), same_rule));
  };
  return IsDatabaseTemporaryTableName(detail.table) && FindReference(master, differs) != nullptr;
}

// Orders text as the master's key does, so that the rows that refer to one master are neighbours.
void AddDetailKeyField(TnxCompKeyDescriptor& key, const TnxFieldDescriptor& field,
                       const TnxSqlIndexSegmentInfo& master) {
  if (IsBlobType(field.FieldType())) RaiseLargeObjectInKey(field.Name());
  const auto order_of = [](const TnxLocaleDescriptor* locale) {
    return locale == nullptr || locale->Locale() == 0
               ? std::nullopt
               : std::optional(LocaleDef{locale->Locale(), locale->Flags()});
  };
  const bool is_text = IsCharacterFieldType(field.FieldType());
  std::optional<LocaleDef> order = is_text ? order_of(master.locale) : std::nullopt;
  if (order == order_of(field.UsedLocaleDescriptor())) order.reset();
  AddKeyField(key, field.Number(), order, is_text && master.ignore_case);
}

}  // namespace

bool IsDetailIndexName(std::string_view name) { return name.find(kDetailIndexPrefix) != name.npos; }

std::string_view MasterNameIn(std::string_view detail_index) {
  const size_t number = detail_index.find(kDetailIndexPrefix) + kDetailIndexPrefix.size();
  return SplitAtFirst(detail_index.substr(number), '$').second;
}

bool LeadsTo(const TnxReferenceDescriptor& reference, std::string_view table) {
  return EqualIgnoringAsciiCase(reference.TargetCursor().ReferencedTableName(), table);
}

const TnxBaseTableDescriptor* FindReference(const TnxBaseTableDescriptor& table,
                                            ReferenceTest test) {
  const TnxRefIntegrityDescriptor* references = nxFindRefIntegrityDescriptor(table);
  for (int32_t i = 0; references != nullptr && i < references->ReferenceCount(); ++i) {
    if (test(references->Reference(i))) return &table;
  }
  for (int32_t i = 0; i < table.TablesDescriptor().TableCount(); ++i) {
    if (const auto* found = FindReference(table.TablesDescriptor().TableDescriptor(i), test))
      return found;
  }
  return nullptr;
}

bool RemoveReferences(TnxDataDictionary& table, ReferenceTest test) {
  TnxRefIntegrityDescriptor* references = nxFindRefIntegrityDescriptor(table);
  if (references == nullptr) return false;
  const int32_t count = references->ReferenceCount();
  for (int32_t i = count; i-- > 0;) {
    if (test(references->Reference(i))) references->RemoveReference(i);
  }
  const int32_t left = references->ReferenceCount();
  if (left == 0) table.CustomDescsDescriptor().RemoveCustom(TnxRefIntegrityDescriptor::kName);
  return left < count;
}

void RaiseUnknownConstraintColumn(std::string_view column, std::string_view table) {
  throw EnxInternalSQLException(
      fmt::format("Column {} referenced in table constraint not found in table {}", column, table));
}

std::string DescribeDetail(TnxDataDictionary& detail, std::string_view detail_name, Constraint& key,
                           const TnxBaseTableDescriptor& master, int first_number) {
  Fields fields;
  for (const std::string& name : key.columns) {
    if (fields.emplace_back(FindField(detail, name)) == nullptr)
      RaiseUnknownConstraintColumn(name, detail_name);
  }
  const IndexInfo master_key = IndexInfo::Of(ResolveForeignKey(master, key, detail_name, fields));
  TnxReferenceDescriptor& reference =
      AddReference(detail, detail_name, {key.master_table, master_key.name});
  for (const TnxFieldDescriptor* field : fields)
    reference.AddSource(field->Number()).SetSkipOnNull(true);
  reference.AddAction(Action::kTargetRequired).SetSkipOnNull(true);

  std::string index;
  do {
    index = fmt::format("{}{}${}", kDetailIndexPrefix, first_number++, key.master_table);
  } while (detail.GetIndexFromName(index) >= 0 ||
           ServesAnotherKey(master, key, {detail_name, index}));
  if (detail.GetConstraintByName(key.name) != nullptr)
    throw EnxInternalSQLException("Duplicate constraint name:" + key.name);
  TnxIndexDescriptor& descriptor = AddKeyTo(detail, index, TnxIndexDups::idAll, {});
  descriptor.SetConstraintName(key.name.empty() ? index : key.name);
  for (size_t i = 0; i < fields.size(); ++i)
    AddDetailKeyField(static_cast<TnxCompKeyDescriptor&>(descriptor.KeyDescriptor()), *fields[i],
                      master_key.segments[i]);
  return index;
}

void DescribeMaster(TnxDataDictionary& master, const Constraint& key, TableAndIndex detail) {
  // A temporary table may have ended without telling its masters. Then the reference to it is still
  // here.
  RemoveReferences(master, [&](const TnxReferenceDescriptor& earlier) {
    return LeadsTo(earlier, detail.table) && earlier.TargetIndex == detail.index;
  });
  TnxReferenceDescriptor& reference = AddReference(master, key.master_table, detail);
  for (const std::string& column : key.master_columns)
    reference.AddSource(master.GetFieldFromName(column)).SetSkipOnNull(true);
  for (const Action::Class* rule : RulesOf(key)) reference.AddAction(*rule).SetSkipOnNull(true);
}

void CopyReferences(TnxDataDictionary& master, std::string_view master_name, std::string_view from,
                    std::string_view to) {
  // An earlier temporary table of that name may have left references for the same indices.
  RemoveReferences(master, [&](const TnxReferenceDescriptor& earlier) {
    const auto has_twin = [&](const TnxReferenceDescriptor& original) {
      return LeadsTo(original, from) && original.TargetIndex == earlier.TargetIndex;
    };
    return LeadsTo(earlier, to) && FindReference(master, has_twin) != nullptr;
  });
  TnxRefIntegrityDescriptor& references = nxEnsureRefIntegrityDescriptor(master);
  for (int32_t i = 0, count = references.ReferenceCount(); i < count; ++i) {
    const TnxReferenceDescriptor& original = references.Reference(i);
    if (!LeadsTo(original, from) || !IsDetailIndexName(original.TargetIndex)) continue;
    TnxReferenceDescriptor& twin = AddReference(master, master_name, {to, original.TargetIndex});
    for (const auto& source : original.Sources())
      twin.AddSource(source->FieldNumber()).SetSkipOnNull(source->SkipOnNull());
    for (const auto& action : original.Actions())
      twin.AddAction(action->GetClass()).SetSkipOnNull(action->SkipOnNull());
  }
}

}  // namespace nx
