// The system tables about tables, their fields, indices and files.

#include <array>

#include "engine/base/locale/code_page.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/session/server_engine.h"
#include "engine/sql/system/definitions.h"
#include "engine/sql/system/stored_tables.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// The columns that several tables have. Their rows have a `table`, and a `locale` that may be null.

template <typename Row>
void AddTableColumns(SystemTable<Row>& t) {
  t.Number("TABLE_INDEX", [](auto& r) { return r.table.position; });
  t.Text("TABLE_NAME", [](auto& r) { return r.table.name; });
}

// The prefix goes into the column names alone, as the functions may not capture it: "FIELD" gives
// FIELD_LOCALE, FIELD_COLLATION and so on. Without a locale the numbers are 0 and the names
// "<Default>".
template <typename Row>
void AddLocaleColumns(SystemTable<Row>& t, const std::string& prefix) {
  t.Number(prefix + "_LOCALE", [](auto& r) { return r.locale ? r.locale->Locale() : 0; });
  t.Text(prefix + "_COLLATION",
         [](auto& r) { return r.locale ? nxLocaleName(r.locale->Locale()) : "<Default>"; });
  t.Number(prefix + "_CODEPAGE",
           [](auto& r) { return r.locale ? r.locale->StorageCodepage() : 0; });
  t.Text(prefix + "_CHARACTERSET", [](auto& r) {
    return r.locale ? nxCodePageName(r.locale->StorageCodepage()) : "<Default>";
  });
}

// Without a locale the flag is unknown, so it is null and not false.
Variant FlagOf(const TnxLocaleDescriptor* locale, CompareFlags flag) {
  return locale == nullptr ? Variant::Null() : Variant((locale->Flags() & flag) != 0);
}

// Needs nothing of the row but its `locale`, which may be null.
template <typename Row>
void AddLocaleFlags(SystemTable<Row>& t) {
  t.Flag("IGNORE_KANA_TYPE", [](auto& r) { return FlagOf(r.locale, kIgnoreKanaType); });
  t.Flag("IGNORE_NONSPACE", [](auto& r) { return FlagOf(r.locale, kIgnoreNonSpace); });
  t.Flag("IGNORE_SYMBOLS", [](auto& r) { return FlagOf(r.locale, kIgnoreSymbols); });
  t.Flag("IGNORE_WIDTH", [](auto& r) { return FlagOf(r.locale, kIgnoreWidth); });
  t.Flag("USE_STRING_SORT", [](auto& r) { return FlagOf(r.locale, kUseStringSort); });
}

// #TABLES

struct TableRow {
  // Rows are made from the table alone, and the members below are worked out from it. They are
  // initialized in the order of their declaration, so `dictionary` has to stay above `locale`.
  const StoredTable& table;
  const TnxDataDictionary* dictionary = table.dictionary.get();
  const TnxLocaleDescriptor* locale = dictionary ? dictionary->LocaleDescriptor() : nullptr;
  TnxServerTableStats stats = {};
  uint32_t record_count = 0;

  // Without a dictionary just the first two columns, the table's index and name, can be given.
  // SystemTable then makes the rest null without calling their functions, which is why those may
  // use `dictionary` unchecked. A column that needs no dictionary still shows null there if it
  // comes after these two.
  [[nodiscard]] size_t KnownColumns() const { return dictionary == nullptr ? 2 : SIZE_MAX; }
  // The sizes of a table are those of its first file. Needs a dictionary, as BytesOf and Counter
  // do.
  [[nodiscard]] const TnxFileDescriptor& File() const {
    return dictionary->FilesDescriptor().FileDescriptor(0);
  }
  // Sizes beyond the column's range show as its largest value.
  [[nodiscard]] int64_t BytesOf(int32_t blocks) const {
    // Multiplied in 64 bits, so that the product is right before it is limited: 1,000,000 blocks
    // of 8,192 bytes are 8,192,000,000, which shows as 4,294,967,295.
    return std::min<int64_t>(int64_t{blocks} * File().GetBlockSizeBytes(), UINT32_MAX);
  }
  // Takes the getter to call, so that the starting value and the step share the same rules. A
  // table without a counter gives null, and one whose descriptor isn't the advanced kind gives 1
  // for both.
  [[nodiscard]] Variant Counter(uint32_t (TnxAdvAutoIncDescriptor::*setting)() const) const {
    if (dictionary->AutoIncDescriptor() == nullptr) return Variant::Null();
    const auto* own = dynamic_cast<const TnxAdvAutoIncDescriptor*>(dictionary->AutoIncDescriptor());
    return ToCell(own == nullptr ? 1 : (own->*setting)());
  }
};

// The figures of a table that can't be opened stay 0.
void TableRows(const SystemQuery& query, EachRow<TableRow> add) {
  ForEachTable(query, [&](const StoredTable& table) {
    // Refers to `table`, so the row is valid only during this visit.
    TableRow row{table};
    try {
      // The opened table is released at the end of the try block, before the row is added, so it
      // isn't held any longer than its figures are needed.
      const auto opened = query.database.OpenTable(table.name, {.raise = false});
      if (opened != nullptr) {
        // Taken before the count, so these figures are kept when counting the records fails.
        row.stats = opened->Cursor().sbcGetStats();
        row.record_count = opened->GetRecordCount();
      }
    } catch (const EnxBaseException& error) {
      // Swallowing these would let an operation that should end go on with the next table.
      if (StopsOperation(error)) throw;
    }
    add(row);
  });
}

// A missing part means the default engine. The result is a view of the part's own string, so the
// getter has to return a reference; a view of a returned copy would dangle.
template <typename Part>
std::string_view EngineOf(const Part* part, const std::string& (Part::*name)() const) {
  return part == nullptr ? kDefaultEngine : std::string_view((part->*name)());
}

void AddEngineColumns(SystemTable<TableRow>& t) {
  t.Text("ENCRYPTION_ENGINE", [](auto& r) { return r.dictionary->EncryptionEngine; });
  t.Text("STREAM_ENGINE", [](auto& r) {
    return EngineOf(r.dictionary->StreamDescriptor(), &TnxBaseStreamDescriptor::StreamEngine);
  });
  // Unlike the other parts, a missing counter gives null and not the default engine, since the
  // table then has no counter at all.
  t.Text("AUTOINC_ENGINE", [](auto& r) {
    const auto* counter = r.dictionary->AutoIncDescriptor();
    return counter ? ToCell(counter->AutoIncEngine()) : Variant::Null();
  });
  t.Text("RECORD_ENGINE", [](auto& r) {
    const auto name =
        EngineOf(r.dictionary->RecordDescriptor(), &TnxBaseRecordDescriptor::RecordEngine);
    // The default record engine is listed by the name "Static", whether the part is missing or
    // names the default itself.
    return name == kDefaultEngine ? "Static" : name;
  });
  t.Text("INDEX_ENGINE", [](auto& r) {
    const auto* indices = r.dictionary->IndicesDescriptor();
    // The engine is a field here and not a getter, so EngineOf can't be used. The conversion gives
    // both branches the same type.
    return indices ? std::string_view(indices->IndicesEngine) : kDefaultEngine;
  });
}

void AddStatisticsColumns(SystemTable<TableRow>& t) {
  t.Number("RECORD_COUNT", [](auto& r) { return r.record_count; });
  t.Number("USED_BLOCKS", [](auto& r) { return r.stats.stsUsedBlocks; });
  t.Number("AVAILABLE_BLOCKS", [](auto& r) { return r.stats.stsAvailableBlocks; });
  t.Text("PHYSICAL_FILE_NAME", 270, [](auto& r) { return r.stats.stsMainFileName; });
  // Number would make a 32-bit column, which ends at 4,294,967,295 bytes, so the file size gets 64
  // bits.
  t.Column("FILE_SIZE", TnxFieldType::nxtInt64, 4, [](auto& r) { return r.stats.stsMainFileSize; });
  t.Number("OPEN_CURSORS", [](auto& r) { return r.stats.stsOpenCursors; });
  t.Number("OPEN_BY_DATABASES_COUNT", [](auto& r) { return r.stats.stsOpenByDatabases; });
  t.Number("OPEN_BY_SESSIONS_COUNT", [](auto& r) { return r.stats.stsOpenBySessions; });
  t.Number("NAMED_STREAM_COUNT", [](auto& r) { return r.stats.stsNamedStreamCount; });
  t.Number("FILE_VERSION", [](auto& r) { return r.stats.stsFileVersion; });
  t.Text("HEADER_SIGNATURE", 4, [](auto& r) {
    // The signature is read as characters, byte by byte in the order they have in memory, and not
    // as a number.
    const Bytes signature = std::as_bytes(std::span(&r.stats.stsHeaderSignature, 1));
    return Variant(AnsiText(FieldText(TnxFieldType::nxtNullString, signature)));
  });
}

// Goes by the name alone: "Orders" is a base table, "#Orders" and "##Orders" are local,
// "###Orders" is global. "###" with nothing after it counts as local, hence the test of the size.
std::string_view TableType(std::string_view name) {
  if (!name.starts_with('#')) return "BASE TABLE";
  return name.size() > 3 && name.starts_with("###") ? "GLOBAL TEMPORARY" : "LOCAL TEMPORARY";
}

// The others

struct FieldRow {
  // Borrows from the dictionary that the table owns. `locale` is the one in use for the field,
  // which need not be its own; LOCALE_DEFINED_AT tells the two apart.
  const StoredTable& table;
  const TnxFieldDescriptor& field;
  const TnxLocaleDescriptor* locale = field.UsedLocaleDescriptor();
};

// Tables without a dictionary have no rows here, so the columns need no KnownColumns.
void FieldRows(const SystemQuery& query, EachRow<FieldRow> add) {
  ForEachReadableTable(query, [&](const StoredTable& table) {
    const TnxFieldsDescriptor& fields = table.dictionary->FieldsDescriptor();
    for (int32_t i = 0; i < fields.FieldCount(); ++i) add({table, fields.FieldDescriptor(i)});
  });
}

// A row implies that the table has a dictionary with an indices descriptor, and the columns rely
// on that.
struct IndexRow {
  const StoredTable& table;
  const TnxIndexDescriptor& index;
};

void IndexRows(const SystemQuery& query, EachRow<IndexRow> add) {
  ForEachReadableTable(query, [&](const StoredTable& table) {
    const TnxMainIndicesDescriptor* indices = table.dictionary->IndicesDescriptor();
    // A table without an indices descriptor gives no rows. The null test has to come before the
    // count.
    for (int32_t i = 0; indices != nullptr && i < indices->IndexCount(); ++i)
      add({table, indices->IndexDescriptor(i)});
  });
}

// Extends IndexRow, so the columns reach the table and the index as they do in #INDICES. `text` is
// null for a segment that isn't a text one.
struct SegmentRow : IndexRow {
  const TnxKeyFieldDescriptor& segment;
  const TnxTextKeyFieldDescriptor* text = dynamic_cast<const TnxTextKeyFieldDescriptor*>(&segment);
  const TnxLocaleDescriptor* locale = segment.UsedLocaleDescriptor();
};

// Builds on IndexRows and so has its rules: the same tables, in the same order, with the segments
// of an index next to each other.
void SegmentRows(const SystemQuery& query, EachRow<SegmentRow> add) {
  IndexRows(query, [&](const IndexRow& row) {
    // Only composite keys have segments. An index with another kind of key is in #INDICES but has
    // no rows here.
    const auto* key = dynamic_cast<const TnxCompKeyDescriptor*>(&row.index.KeyDescriptor());
    for (int32_t i = 0; key != nullptr && i < key->KeyFieldCount(); ++i)
      add({row, key->KeyFields(i)});
  });
}

struct FileRow {
  const StoredTable& table;
  const TnxFileDescriptor& file;
};

// Gives a row for each file in a table's dictionary, by its number there.
void FileRows(const SystemQuery& query, EachRow<FileRow> add) {
  ForEachReadableTable(query, [&](const StoredTable& table) {
    const TnxFilesDescriptor& files = table.dictionary->FilesDescriptor();
    for (int32_t i = 0; i < files.FileCount(); ++i) add({table, files.FileDescriptor(i)});
  });
}

// By their enumerations.
constexpr std::array kDuplicates = {"NO", "NO (NULLS IGNORED)", "YES"};
// The enumeration's value is the index, so a new one needs its text at the same place. The longest
// has 16 characters, within the 24 of its column.
constexpr std::array kNullBehaviours = {"NULLS AT TOP", "NULLS AT BOTTOM", "NULLS AS ASCEND",
                                        "FILTER NULLS", "FILTER NON-NULLS"};

}  // namespace

// Needs the database because the name column is as wide as the longest table name: with "Orders"
// and "Customers" it gets 9 units. The definition thus fits one state of one database and can't be
// shared as those of the other tables here are.
SystemTableDef TablesTable(TnxSqlDatabaseProxy& database) {
  // Starts at 1, so that the column has a width even when there are no tables.
  size_t longest_name = 1;
  for (const std::string& name : database.TableNames())
    longest_name = std::max(longest_name, Utf16Length(name));

  SystemTable<TableRow> t(TableRows);
  // These two must stay first and use nothing but the table, as KnownColumns counts on it.
  // AddTableColumns would add the same ones, but with the default width for the name.
  t.Number("TABLE_INDEX", [](auto& r) { return r.table.position; });
  t.Text("TABLE_NAME", static_cast<int32_t>(longest_name), [](auto& r) { return r.table.name; });
  t.Number("RECORD_LENGTH",
           [](auto& r) { return r.dictionary->FieldsDescriptor().RecordLength(); });
  t.Number("FILES", [](auto& r) { return r.dictionary->FilesDescriptor().FileCount(); });
  t.Number("COLUMNS", [](auto& r) { return r.dictionary->FieldsDescriptor().FieldCount(); });
  // A table without an indices descriptor has 0 indices, not null.
  t.Number("INDICES", [](auto& r) {
    return r.dictionary->IndicesDescriptor() ? r.dictionary->IndicesDescriptor()->IndexCount() : 0;
  });
  AddEngineColumns(t);
  t.Text("TABLE_DESCRIPTION", [](auto& r) { return r.File().fdDesc; });
  t.Text("TABLE_SCHEMA", [](auto& r) { return r.table.schema; });
  t.Text("TABLE_TYPE", 20, [](auto& r) { return TableType(r.table.name); });
  t.Text("IS_INSERTABLE_INTO", 5, [](auto&) { return "YES"; });
  // Tells temporary tables by the # before their name, as TableType does. Others have no commit
  // action, so null.
  t.Text("COMMIT_ACTION", 10, [](auto& r) {
    return r.table.name.starts_with('#') ? ToCell("PRESERVE") : Variant::Null();
  });
  // The size of a single block, under the same limit as the sizes below.
  t.Number("BLOCK_SIZE", [](auto& r) { return r.BytesOf(1); });
  t.Number("INITIAL_SIZE", [](auto& r) { return r.BytesOf(r.File().fdInitialSize); });
  t.Number("GROW_SIZE", [](auto& r) { return r.BytesOf(r.File().fdGrowSize); });
  AddLocaleColumns(t, "DEFAULT");
  // The getter is named inside the function, which therefore captures nothing.
  t.Number("AUTOINC_STARTING_VALUE",
           [](auto& r) { return r.Counter(&TnxAdvAutoIncDescriptor::InitialValue); });
  t.Number("AUTOINC_INCREMENT_VALUE",
           [](auto& r) { return r.Counter(&TnxAdvAutoIncDescriptor::Step); });
  AddLocaleFlags(t);
  AddStatisticsColumns(t);
  return t.Done();
}

SystemTableDef FieldsTable() {
  SystemTable<FieldRow> t(FieldRows);
  AddTableColumns(t);
  t.Number("FIELD_INDEX", [](auto& r) { return r.field.Number(); });
  t.Text("FIELD_NAME", [](auto& r) { return r.field.Name(); });
  // The decimal places are passed along because the SQL name can depend on them.
  t.Text("FIELD_TYPE_SQL", 64,
         [](auto& r) { return SqlTypeName(r.field.FieldType(), r.field.DecPl()); });
  t.Text("FIELD_TYPE_VOVEV", 64, [](auto& r) { return nxFieldTypeName(r.field.FieldType()); });
  t.Number("FIELD_LENGTH", [](auto& r) { return r.field.Length(); });
  t.Number("FIELD_UNITS", [](auto& r) { return static_cast<uint32_t>(r.field.Units()); });
  t.Number("FIELD_DECIMALS", [](auto& r) { return static_cast<uint32_t>(r.field.DecPl()); });
  t.Number("FIELD_OFFSET", [](auto& r) { return r.field.Offset(); });
  t.Flag("FIELD_REQUIRED", [](auto& r) { return r.field.Required(); });
  t.Text("FIELD_DESC", [](auto& r) { return r.field.fdDesc; });
  // Can be true while FIELD_DEFAULTVALUE is null: a constant that is null, or the current date and
  // time on a field of another type, has no text.
  t.Flag("FIELD_HASDEFAULT", [](auto& r) { return r.field.DefaultValue() != nullptr; });
  AddLocaleColumns(t, "FIELD");
  t.Text("FIELD_DATABASEALIAS", [](auto& r) { return r.table.schema; });
  t.Text("FIELD_DEFAULTVALUE", [](auto& r) { return DefaultValueText(r.field); });
  AddLocaleFlags(t);
  // Asks for the field's own descriptor, not for the one in use. It says TABLE whenever the field
  // has none of its own, even if `locale` is null.
  t.Text("LOCALE_DEFINED_AT", 6,
         [](auto& r) { return r.field.LocaleDescriptor() ? "COLUMN" : "TABLE"; });
  return t.Done();
}

SystemTableDef IndicesTable() {
  SystemTable<IndexRow> t(IndexRows);
  // The position among all tables, but 0 when the query asked for one table by name. The third
  // table shows 2 in a full listing and 0 in a narrowed one, while AddTableColumns gives 2 in
  // both.
  t.Number("TABLE_INDEX", [](auto& r) { return r.table.narrowed ? 0 : r.table.position; });
  t.Text("TABLE_NAME", [](auto& r) { return r.table.name; });
  t.Number("INDEX_INDEX", [](auto& r) { return r.index.Number(); });
  t.Text("INDEX_NAME", [](auto& r) { return r.index.Name(); });
  t.Text("INDEX_ALLOWSDUPS", 20,
         [](auto& r) { return kDuplicates[static_cast<size_t>(r.index.idDups)]; });
  t.Number("INDEX_FILENUMBER", [](auto& r) { return r.index.FileNumber(); });
  t.Text("INDEX_ENGINE", [](auto& r) { return r.index.idIndexEngine; });
  t.Text("INDEX_KEYDESCRIPTOR", [](auto& r) { return r.index.KeyDescriptor().ClassName(); });
  t.Text("INDEX_DATABASEALIAS", [](auto& r) { return r.table.schema; });
  // The descriptor isn't tested for null, since the index of this row came out of it.
  t.Flag("INDEX_ISDEFAULT", [](auto& r) {
    return r.index.Number() == r.table.dictionary->IndicesDescriptor()->DefaultIndex();
  });
  t.Text("CONSTRAINT_NAME", [](auto& r) { return r.index.ConstraintName(); });
  return t.Done();
}

// AddLocaleColumns isn't used, because a missing locale shows as null here and not as 0 and
// "<Default>".
SystemTableDef IndexFieldsTable() {
  SystemTable<SegmentRow> t(SegmentRows);
  AddTableColumns(t);
  t.Number("INDEX_INDEX", [](auto& r) { return r.index.Number(); });
  t.Text("INDEX_NAME", [](auto& r) { return r.index.Name(); });
  t.Number("SEGMENT_INDEX", [](auto& r) { return r.segment.Number(); });
  t.Text("SEGMENT_FIELD", [](auto& r) { return r.segment.GetField()->Name(); });
  t.Flag("SEGMENT_ASCENDING", [](auto& r) { return r.segment.kfdAscend; });
  t.Text("SEGMENT_NULLBEHAVIOR", 24,
         [](auto& r) { return kNullBehaviours[static_cast<size_t>(r.segment.kfdNullBehaviour)]; });
  // A segment that isn't text can't ignore case, so it gives false and not null.
  t.Flag("SEGMENT_IGNORECASE", [](auto& r) { return r.text && r.text->tkfIgnoreCase; });
  t.Number("LOCALE",
           [](auto& r) { return r.locale ? ToCell(r.locale->Locale()) : Variant::Null(); });
  t.Text("COLLATION", [](auto& r) {
    return r.locale ? ToCell(nxLocaleName(r.locale->Locale())) : Variant::Null();
  });
  AddLocaleFlags(t);
  // Null without a locale. INDEXSEGMENT means that the segment has its own descriptor; OTHER means
  // that the locale in use comes from elsewhere.
  t.Text("LOCALE_DEFINED_AT", 12, [](auto& r) {
    if (r.locale == nullptr) return Variant::Null();
    return ToCell(r.text && r.text->LocaleDescriptor() ? "INDEXSEGMENT" : "OTHER");
  });
  return t.Done();
}

SystemTableDef FilesTable() {
  SystemTable<FileRow> t(FileRows);
  AddTableColumns(t);
  t.Number("FILE_INDEX", [](auto& r) { return r.file.Number(); });
  // The first file, number 0, has the extension that the engine uses for tables, while the others
  // give their own name. The return type is spelled out so that both branches agree on it.
  t.Text("FILE_EXTENSION", 3, [](auto& r) -> std::string {
    if (r.file.Number() > 0) return r.file.Name();
    return r.table.database.Database().ServerEngine().TableExtension();
  });
  t.Number("FILE_BLOCKSIZE", [](auto& r) { return r.file.GetBlockSizeBytes(); });
  return t.Done();
}

}  // namespace nx
