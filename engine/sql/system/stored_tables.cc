/*
 * Finds the tables that the system tables report on, and writes the default values of their fields
 * as SQL. ForEachTable narrows the names to the one asked for, reads the dictionary of each that
 * is left and passes both to a visitor; ForEachReadableTable drops those without a dictionary.
 * What a visitor gets lives only until it returns, so rows that refer to it must be used up by
 * then. DefaultValueText goes by the kind of the default and leaves constants to Literal, which
 * goes by the field's type.
 */
#include "engine/sql/system/stored_tables.h"

#include <fmt/format.h>

#include "engine/base/locale/letter_case.h"
#include "engine/base/value/date_time.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

// A quote inside the text is doubled, so it's becomes 'it''s'.
std::string Quoted(std::string_view text) {
  std::string quoted = "'";
  for (const char c : text) quoted.append(c == '\'' ? 2 : 1, c);
  return quoted + "'";
}

// 15 significant digits without the zeros at their end: "-2.5E-1", "2E0".
std::string InExponentForm(double value) {
  // For -0.25 this is "-2.50000000000000E-01".
  const std::string text = fmt::format("{:.14E}", value);
  const size_t exponent = text.find('E');
  // Infinities and NaN have no exponent and are returned as they are.
  if (exponent == text.npos) return text;
  // The search starts before the E, so zeros of the exponent stay. For 2 it leaves "2.", and the
  // next line takes the point away.
  std::string_view digits(text.data(), text.find_last_not_of('0', exponent - 1) + 1);
  if (digits.ends_with('.')) digits.remove_suffix(1);
  // Going through a number drops the plus sign and the leading zeros: "+00" becomes 0 and "-01"
  // becomes -1.
  return fmt::format("{}E{}", digits, std::stoi(text.substr(exponent + 1)));
}

std::string DateTimeLiteral(TnxFieldType type, VariantDate value) {
  const CivilTime at = ToCivilTime(ToTimeStamp(value));
  const std::string date = fmt::format("{:04}-{:02}-{:02}", at.year, at.month, at.day);
  const std::string time = fmt::format("{:02}:{:02}:{:02}", at.hour, at.minute, at.second);
  if (type == nxtDate) return fmt::format("DATE'{}'", date);
  if (type == nxtTime) return fmt::format("TIME'{}.{:03}'", time, at.millisecond);
  return fmt::format("TIMESTAMP'{} {}'", date, time);
}

// The first test that fits decides, so their order matters. What fits none of them, and text blobs
// too, comes out as plain text without quotes.
std::string Literal(TnxFieldType type, const Variant& value) {
  if (type == nxtBoolean) return value.ToBoolean() ? "TRUE" : "FALSE";
  if (IsIntegerFieldType(type)) return std::to_string(value.ToInt64());
  if (IsNumericFieldType(type)) return InExponentForm(value.ToDouble());
  if (IsDateTimeFieldType(type)) return DateTimeLiteral(type, value.ToDate());
  const std::string text = ToUtf8(value.ToText());
  if (type == nxtGuid) return "GUID" + Quoted(text);
  return IsCharacterFieldType(type) && !IsBlobType(type) ? Quoted(text) : text;
}

}  // namespace

std::unique_ptr<TnxDataDictionary> ReadDictionary(TnxSqlDatabaseProxy& database,
                                                  std::string_view table) {
  auto dictionary = std::make_unique<TnxDataDictionary>();
  try {
    database.Database().sdTableGetDictionary(table, {}, *dictionary);
  } catch (const EnxBaseException& error) {
    // Errors that are to end the whole operation go on to the caller. Others cost just this
    // table's dictionary, so one damaged table doesn't spoil the listing.
    if (StopsOperation(error)) throw;
    return nullptr;
  }
  return dictionary;
}

void ForEachTable(const SystemQuery& query, EachRow<StoredTable> visit) {
  TnxSqlDatabaseProxy& database = query.database;
  const std::vector<std::string> names = database.TableNames();
  for (size_t i = 0; i < names.size(); ++i) {
    // Skipped before the dictionary is read, which keeps a query about one table cheap. The
    // position still counts the skipped names: the third table has 2 either way.
    if (query.table && UpperCase(ToUtf16(*query.table)) != UpperCase(ToUtf16(names[i]))) continue;
    visit({database, names[i], database.GetAliasName(), i, query.table.has_value(),
           ReadDictionary(database, names[i])});
  }
}

void ForEachReadableTable(const SystemQuery& query, EachRow<StoredTable> visit) {
  ForEachTable(query, [&](const StoredTable& table) {
    if (table.dictionary != nullptr) visit(table);
  });
}

Variant DefaultValueText(const TnxFieldDescriptor& field) {
  using Default = TnxBaseDefaultValueDescriptor;
  const Default* value = field.DefaultValue();
  if (value == nullptr) return Variant::Null();
  const TnxFieldType type = field.FieldType();
  // Constants are known by their C++ type, the other kinds by their class name.
  if (const auto* constant = dynamic_cast<const TnxConstDefaultValueDescriptor*>(value)) {
    const Variant stored = constant->GetAsVariant();
    return stored.IsNull() ? Variant::Null() : ToCell(Literal(type, stored));
  }
  const std::string_view kind = value->ClassName();
  if (kind == Default::kAutoGuid.name) return ToCell("NEWGUID");
  if (kind == Default::kEmpty.name) return ToCell("EMPTY");
  if (kind == Default::kCurrentUser.name) return ToCell("CURRENT_USER");
  // Past this line only the current date and time is left.
  if (kind != Default::kCurrentDateTime.name) return ToCell("<Unknown>");
  // Other types have no such SQL name, so the default shows as null.
  if (!IsDateTimeFieldType(type)) return Variant::Null();
  // A field whose type is called DATE gives CURRENT_DATE.
  return ToCell(fmt::format("CURRENT_{}", nxFieldTypeSqlName(type)));
}

}  // namespace nx
