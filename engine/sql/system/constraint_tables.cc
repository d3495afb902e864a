// The system tables about CHECKs and foreign keys.

#include <array>
#include <vector>

#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/server/integrity/reference_engine.h"
#include "engine/sql/system/definitions.h"
#include "engine/sql/system/stored_tables.h"
#include "engine/sql/table/table_definition.h"
#include "engine/sql/table/table_indices.h"

namespace nx {
namespace {

using Action = TnxBaseActionDescriptor;

struct CheckRow {
  const StoredTable& table;
  const TnxSqlCheckValidationDescriptor& check;
};

void CheckRows(const SystemQuery& query, EachRow<CheckRow> add) {
  ForEachReadableTable(query, [&](const StoredTable& table) {
    for (const auto* check : ChecksOf(*table.dictionary)) add({table, *check});
  });
}

struct ReferencesRow {
  const StoredTable& table;
  // All references but those to temporary tables that have ended or belong to other sessions.
  std::vector<const TnxReferenceDescriptor*> references = {};
};

bool IsInForce(TnxSqlDatabaseProxy& database, const TnxReferenceDescriptor& reference) {
  if (!LeadsToTemporaryDetail(reference)) return true;
  const auto detail = ReadDictionary(database, reference.TargetCursor().ReferencedTableName());
  return detail != nullptr && detail->GetIndexFromName(reference.TargetIndex) >= 0;
}

void ReferencesRows(const SystemQuery& query, EachRow<ReferencesRow> add) {
  ForEachReadableTable(query, [&](const StoredTable& table) {
    const TnxRefIntegrityDescriptor* stored = nxFindRefIntegrityDescriptor(*table.dictionary);
    if (stored == nullptr) return;
    ReferencesRow row{table};
    for (int32_t i = 0; i < stored->ReferenceCount(); ++i) {
      if (IsInForce(query.database, stored->Reference(i)))
        row.references.push_back(&stored->Reference(i));
    }
    if (!row.references.empty() || stored->ReferenceCount() == 0) add(row);
  });
}

// A foreign key, found by the reference that its master has.
struct ForeignKeyRow {
  const StoredTable& master;
  const TnxReferenceDescriptor& reference;
  const TnxIndexDescriptor* detail_index = nullptr;
};

Variant RuleOf(const TnxReferenceDescriptor& reference, Action::Event event) {
  static constexpr std::array kRules = {"CASCADE", "SET NULL", "SET DEFAULT", "RESTRICT"};
  for (const auto& action : reference.Actions()) {
    if (action->GetClass().event == event)
      return ToCell(kRules[static_cast<size_t>(action->GetClass().effect)]);
  }
  return Variant::Null();
}

void ForeignKeyRows(const SystemQuery& query, EachRow<ForeignKeyRow> add) {
  ReferencesRows(query, [&](const ReferencesRow& master) {
    for (const TnxReferenceDescriptor* listed : master.references) {
      const TnxReferenceDescriptor& reference = *listed;
      if (RuleOf(reference, Action::Event::kDelete).IsNull() &&
          RuleOf(reference, Action::Event::kModify).IsNull()) {
        continue;
      }
      ForeignKeyRow row{master.table, reference};
      const auto detail =
          ReadDictionary(query.database, reference.TargetCursor().ReferencedTableName());
      if (detail != nullptr && detail->IndicesDescriptor() != nullptr)
        row.detail_index =
            detail->IndicesDescriptor()->GetDescriptorFromName(reference.TargetIndex);
      add(row);
    }
  });
}

Variant ConstraintNameOf(const TnxIndexDescriptor* index) {
  if (index == nullptr) return Variant::Null();
  return ToCell(index->ConstraintName().empty() ? index->Name() : index->ConstraintName());
}

const TnxIndexDescriptor* MasterKeyOf(const ForeignKeyRow& row) {
  const auto same_field = [](const auto& source, const TnxSqlIndexSegmentInfo& segment) {
    return source->FieldNumber() == segment.field;
  };
  const TnxMainIndicesDescriptor* indices = row.master.dictionary->IndicesDescriptor();
  for (int32_t i = 0; indices != nullptr && i < indices->IndexCount(); ++i) {
    const IndexInfo index = IndexInfo::Of(indices->IndexDescriptor(i));
    if (index.dups != TnxIndexDups::idAll && !index.segments.empty() &&
        std::ranges::equal(row.reference.Sources(), index.segments, same_field)) {
      return index.descriptor;
    }
  }
  return nullptr;
}

template <typename Row>
void AddKeyColumns(SystemTable<Row>& t) {
  t.Text("FK_CONSTRAINT_TABLE_NAME",
         [](auto& r) { return r.reference.TargetCursor().ReferencedTableName(); });
  t.Text("FK_CONSTRAINT_NAME", [](auto& r) { return ConstraintNameOf(r.detail_index); });
}

struct KeyColumnRow : ForeignKeyRow {
  int32_t position;
  std::string_view name;
};

void ReferencingColumnRows(const SystemQuery& query, EachRow<KeyColumnRow> add) {
  ForeignKeyRows(query, [&](const ForeignKeyRow& key) {
    if (key.detail_index == nullptr) return;
    const TnxFieldsDescriptor& fields = *key.detail_index->Fields();
    const IndexInfo index = IndexInfo::Of(*key.detail_index);
    for (int32_t position = 0; const TnxSqlIndexSegmentInfo& segment : index.segments)
      add({key, position++, fields.FieldDescriptor(segment.field).Name()});
  });
}

void ReferencedColumnRows(const SystemQuery& query, EachRow<KeyColumnRow> add) {
  ForeignKeyRows(query, [&](const ForeignKeyRow& key) {
    for (const auto& source : key.reference.Sources())
      add({key, source->Number(), source->Field().Name()});
  });
}

SystemTableDef KeyColumnsTable(SystemTable<KeyColumnRow>::Rows rows, const std::string& prefix) {
  SystemTable<KeyColumnRow> t(std::move(rows));
  AddKeyColumns(t);
  t.Column(prefix + "_INDEX", TnxFieldType::nxtInt32, 0, [](auto& r) { return r.position; });
  t.Text(prefix + "_NAME", [](auto& r) { return r.name; });
  return t.Done();
}

}  // namespace

SystemTableDef ChecksTable() {
  SystemTable<CheckRow> t(CheckRows);
  t.Text("CHECK_CONSTRAINT_NAME", [](auto& r) { return r.check.Name(); });
  t.Text("CHECK_CONSTRAINT_TABLE_NAME", [](auto& r) { return r.table.name; });
  t.Memo("CHECK_CONSTRAINT_CHECK_CLAUSE", [](auto& r) { return Trim(r.check.Constraint()); });
  t.Text("CHECK_CONSTRAINT_DATABASEALIAS", [](auto& r) { return r.table.schema; });
  return t.Done();
}

SystemTableDef ReferencesTable() {
  SystemTable<ReferencesRow> t(ReferencesRows);
  t.Text("REFERENCING_TABLE", [](auto& r) { return r.table.name; });
  t.Column("REFERENCE_COUNT", TnxFieldType::nxtInt32, 4,
           [](auto& r) { return r.references.size(); });
  t.Text("TABLE_SCHEMA", [](auto& r) { return r.table.schema; });
  return t.Done();
}

SystemTableDef ForeignKeysTable() {
  SystemTable<ForeignKeyRow> t(ForeignKeyRows);
  AddKeyColumns(t);
  t.Text("FK_CONSTRAINT_REFERENCES_TABLE_NAME", [](auto& r) { return r.master.name; });
  t.Text("FK_CONSTRAINT_REFERENCES_CONSTRAINT_NAME",
         [](auto& r) { return ConstraintNameOf(MasterKeyOf(r)); });
  t.Text("FK_CONSTRAINT_UPDATE_RULE",
         [](auto& r) { return RuleOf(r.reference, Action::Event::kModify); });
  t.Text("FK_CONSTRAINT_DELETE_RULE",
         [](auto& r) { return RuleOf(r.reference, Action::Event::kDelete); });
  return t.Done();
}

SystemTableDef ReferencingColumnsTable() {
  return KeyColumnsTable(ReferencingColumnRows, "FK_CONSTRAINT_REFERENCING_COLUMNS");
}

SystemTableDef ReferencedColumnsTable() {
  return KeyColumnsTable(ReferencedColumnRows, "FK_CONSTRAINT_REFERENCED_COLUMNS");
}

}  // namespace nx
