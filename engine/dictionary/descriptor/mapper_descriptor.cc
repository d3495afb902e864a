/*
 * Builds, stores and reloads a tree of mappers that pairs the fields of an old table with those of
 * a new one, and does the same for nested tables. The tree comes either from comparing two table
 * descriptors, by name or by position, or from a stream. Both ways add field pairs through
 * AddMapping, which refuses a second mapping for the same target. Reader and writer must keep to
 * one order of values, as the stream doesn't label them.
 */
#include "engine/dictionary/descriptor/mapper_descriptor.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/dictionary/descriptor/item_stream.h"
#include "engine/dictionary/descriptor/table_descriptor.h"

// Table mapper:
//   Ident    "TnxTableMapperDescriptor", or "TnxBaseTableMapperDescriptor"
//   Int      1
//   Str x2   name, target
//   Bool     a record mapper follows
//   Int      count, and so many table mappers
//   Int      1, but for the base class
// Record mapper:
//   Ident    "TnxRecordMapperDescriptor"
//   Int      1
//   list     of field mappers, in the order of their targets' names
//   Bool     defaults for unmapped fields
// Field mapper:
//   Ident    "TnxFieldMapperDescriptor"
//   Str x3   source, target, data loss action
//   Int      1
//   Bool     default in place of null

namespace nx {
namespace {

// These names are part of the stream format: with a changed one, streams that were written before
// would no longer be accepted.
constexpr std::string_view kBaseTableClass = "TnxBaseTableMapperDescriptor";
constexpr std::string_view kTableClass = "TnxTableMapperDescriptor";
constexpr std::string_view kRecordClass = "TnxRecordMapperDescriptor";
constexpr std::string_view kFieldClass = "TnxFieldMapperDescriptor";
// Indexed by the value of TnxDataLossAction in both directions, so the order here must follow the
// enum.
constexpr std::array<std::string_view, 3> kActionNames = {"dlaFail", "dlaNull", "dlaBestFit"};

void CheckClass(std::string_view name, std::string_view known) {
  // The error gets the expected class without its first three characters, for example
  // "RecordMapperDescriptor".
  constexpr size_t kPrefix = std::string_view("Tnx").size();
  if (!EqualIgnoringAsciiCase(name, known)) RaiseUnknownClass(known.substr(kPrefix), name);
}

TnxDataLossAction ActionFromName(std::string_view name) {
  for (size_t i = 0; i < kActionNames.size(); ++i) {
    if (EqualIgnoringAsciiCase(name, kActionNames[i])) return static_cast<TnxDataLossAction>(i);
  }
  // An unknown name isn't an error but becomes dlaFail.
  return TnxDataLossAction::dlaFail;
}

void WriteRecordMapper(TnxWriter& writer, const TnxRecordMapperDescriptor& mapper) {
  writer.WriteIdent(kRecordClass);
  writer.WriteInteger(1);
  writer.WriteListBegin();
  for (const auto& [target, field] : mapper.rmdFieldMapperDescriptors) {
    writer.WriteIdent(kFieldClass);
    writer.WriteString(field.bfcdSourceName);
    writer.WriteString(target);
    writer.WriteString(kActionNames[static_cast<size_t>(field.bfcdDataLossAction)]);
    writer.WriteInteger(1);
    writer.WriteBoolean(field.bfcdApplyDefault);
  }
  writer.WriteListEnd();
  writer.WriteBoolean(mapper.rmdApplyDefaultForUnmapped);
}

void ReadRecordMapper(TnxReader& reader, TnxRecordMapperDescriptor& mapper) {
  CheckClass(reader.ReadIdent(), kRecordClass);
  ReadPartVersion(reader);
  reader.ReadListBegin();
  while (!reader.EndOfList()) {
    CheckClass(reader.ReadIdent(), kFieldClass);
    // Read into variables one by one, because C++ doesn't fix the order in which the arguments of
    // a call are evaluated, and the stream has the source before the target.
    const std::string source = reader.ReadString();
    const std::string target = reader.ReadString();
    const TnxDataLossAction action = ActionFromName(reader.ReadString());
    ReadPartVersion(reader);
    // The right side of an assignment is evaluated first, so the Bool is already read when
    // AddMapping runs. A target that occurs twice in the stream raises kNameNotUnique there.
    mapper.AddMapping(source, target, action).bfcdApplyDefault = reader.ReadBoolean();
  }
  reader.ReadListEnd();
  mapper.rmdApplyDefaultForUnmapped = reader.ReadBoolean();
}

void ReadTableMapper(TnxReader& reader, TnxTableMapperDescriptor& mapper, int depth) {
  // The outermost mapper has depth 0 and each nested level adds 1. The limit keeps a damaged
  // stream from driving the recursion until the stack runs out.
  if (depth > TnxReader::kMaxNesting) throw EnxBaseException(ErrorCode::kIncompatibleStream);
  const std::string name = reader.ReadIdent();
  // Remembered until the end, since the base class lacks the closing Int that the other class has
  // after its nested mappers.
  const bool is_base = EqualIgnoringAsciiCase(name, kBaseTableClass);
  if (!is_base) CheckClass(name, kTableClass);
  ReadPartVersion(reader);
  mapper.btmdName = reader.ReadString();
  mapper.btmdMapTo = reader.ReadString();
  if (reader.ReadBoolean()) ReadRecordMapper(reader, mapper.AddRecordMapper());
  // Each nested mapper is read to its end before the next one is appended, so the reference passed
  // down isn't used after the list grows again.
  for (int32_t count = ReadCount(reader); count > 0; --count)
    ReadTableMapper(reader, mapper.TableDescriptor.emplace_back(), depth + 1);
  if (!is_base) ReadPartVersion(reader);
}

}  // namespace

TnxFieldMapperDescriptor& TnxRecordMapperDescriptor::AddMapping(std::string_view source_name,
                                                                std::string_view target_name,
                                                                TnxDataLossAction action) {
  // An existing entry isn't overwritten by emplace, so the first mapping of a target is still
  // intact when the exception is thrown.
  const auto [mapping, added] = rmdFieldMapperDescriptors.emplace(
      target_name, TnxFieldMapperDescriptor{std::string(source_name), action});
  if (!added) {
    throw EnxBaseException(ErrorCode::kNameNotUnique,
                           fmt::format("Duplicated field name: {}", target_name));
  }
  return mapping->second;
}

void TnxRecordMapperDescriptor::MapAllFieldsByName(const TnxFieldsDescriptor& old_fields,
                                                   const TnxFieldsDescriptor& new_fields,
                                                   TnxDataLossAction action) {
  // Driven by the new fields: one without an old namesake gets no mapping, and an old field
  // without a new namesake is passed over. A negative number means that the name wasn't found.
  for (int32_t number = 0; number < new_fields.FieldCount(); ++number) {
    const std::string_view name = new_fields.FieldDescriptor(number).Name();
    const int32_t old_number = old_fields.GetFieldFromName(name);
    if (old_number >= 0) AddMapping(old_fields.FieldDescriptor(old_number).Name(), name, action);
  }
}

void TnxRecordMapperDescriptor::MapAllFieldsByPosition(const TnxFieldsDescriptor& old_fields,
                                                       const TnxFieldsDescriptor& new_fields,
                                                       TnxDataLossAction action) {
  // With 5 old and 3 new fields, numbers 0 to 2 are paired and the last two old fields are left
  // out. Names play no part in the pairing.
  const int32_t count = std::min(old_fields.FieldCount(), new_fields.FieldCount());
  for (int32_t number = 0; number < count; ++number) {
    AddMapping(old_fields.FieldDescriptor(number).Name(), new_fields.FieldDescriptor(number).Name(),
               action);
  }
}

TnxTableMapperDescriptor TnxTableMapperDescriptor::CreateFromReader(TnxReader& reader) {
  TnxTableMapperDescriptor mapper;
  ReadTableMapper(reader, mapper, 0);
  return mapper;
}

void TnxTableMapperDescriptor::WriteToWriter(TnxWriter& writer) const {
  // The class is the same for every mapper, so one that was read as the base class is written back
  // as this one, with the closing Int.
  writer.WriteIdent(kTableClass);
  writer.WriteInteger(1);
  writer.WriteString(btmdName);
  writer.WriteString(btmdMapTo);
  writer.WriteBoolean(RecordMapper.has_value());
  if (RecordMapper) WriteRecordMapper(writer, *RecordMapper);
  writer.WriteInteger(std::ssize(TableDescriptor));
  // Nested mappers stand inside their parent: with one of them, its closing 1 comes first and the
  // parent's own follows.
  for (const TnxTableMapperDescriptor& table : TableDescriptor) table.WriteToWriter(writer);
  writer.WriteInteger(1);
}

TnxTableMapperDescriptor& TnxTableMapperDescriptor::AddTable(std::string_view name) {
  // Compares only the tables directly below this mapper, so the same name may occur at another
  // level. The check precedes the insertion, so a refused name leaves the list as it was.
  for (const TnxTableMapperDescriptor& table : TableDescriptor) {
    if (EqualIgnoringAsciiCase(table.btmdName, name)) {
      throw EnxBaseException(ErrorCode::kNameNotUnique,
                             fmt::format("Duplicated table name: {}", name));
    }
  }
  TnxTableMapperDescriptor& table = TableDescriptor.emplace_back();
  table.btmdName = name;
  return table;
}

void TnxTableMapperDescriptor::MapAllTablesAndFieldsByName(const TnxBaseTableDescriptor& old_table,
                                                           const TnxBaseTableDescriptor& new_table,
                                                           TnxDataLossAction action) {
  AddRecordMapper().MapAllFieldsByName(old_table.FieldsDescriptor(), new_table.FieldsDescriptor(),
                                       action);
  const TnxTablesDescriptor& old_tables = old_table.TablesDescriptor();
  const TnxTablesDescriptor& new_tables = new_table.TablesDescriptor();
  // Sorts the old tables by name, so the order of the mappers doesn't depend on their order in
  // old_table. The map holds views and pointers into the old descriptors and lives only for this
  // call.
  std::map<std::string_view, const TnxNestedTableDescriptor*, LessIgnoringAsciiCase> by_name;
  for (int32_t number = 0; number < old_tables.TableCount(); ++number)
    by_name[old_tables.TableDescriptor(number).Name()] = &old_tables.TableDescriptor(number);
  // With old tables Lines and Addresses and new ones Addresses and Notes, only Addresses gets a
  // mapper. The call then repeats itself for that pair, and ends where no nested tables match.
  for (const auto& [name, table] : by_name) {
    const int32_t number = new_tables.GetTableIndexFromName(name);
    if (number >= 0)
      AddTable(name).MapAllTablesAndFieldsByName(*table, new_tables.TableDescriptor(number),
                                                 action);
  }
}

}  // namespace nx
