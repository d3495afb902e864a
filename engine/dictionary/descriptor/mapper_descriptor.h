#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/text.h"

namespace nx {

class TnxBaseTableDescriptor;
class TnxFieldsDescriptor;
class TnxReader;
class TnxWriter;

// Mapper descriptors say how the records of an old table become those of a new one. They are plain
// values of names and options, which clients send along with a new dictionary. Names ignore case.

// What happens to a value that its new field can't hold.
enum class TnxDataLossAction : uint8_t {
  dlaFail,     // the mapping fails with kInvalidFieldTransformation
  dlaNull,     // the field gets its default value where that applies, else none
  dlaBestFit,  // it gets the nearest value that it can hold
};

// Where one field of the new table has its value from.
struct TnxFieldMapperDescriptor {
  std::string bfcdSourceName;  // empty for no field
  TnxDataLossAction bfcdDataLossAction = TnxDataLossAction::dlaFail;
  bool bfcdApplyDefault = false;  // uses the default value in place of null

  friend bool operator==(const TnxFieldMapperDescriptor&,
                         const TnxFieldMapperDescriptor&) = default;
};

// The mappings of one table's fields.
struct TnxRecordMapperDescriptor {
  // Throws kNameNotUnique when the target has a mapping.
  TnxFieldMapperDescriptor& AddMapping(std::string_view source_name, std::string_view target_name,
                                       TnxDataLossAction action);
  void MapAllFieldsByName(const TnxFieldsDescriptor& old_fields,
                          const TnxFieldsDescriptor& new_fields, TnxDataLossAction action);
  // Maps the first field to the first and so on, as far as both have fields.
  void MapAllFieldsByPosition(const TnxFieldsDescriptor& old_fields,
                              const TnxFieldsDescriptor& new_fields, TnxDataLossAction action);

  // By the name of the target field.
  std::map<std::string, TnxFieldMapperDescriptor, LessIgnoringAsciiCase> rmdFieldMapperDescriptors;
  bool rmdApplyDefaultForUnmapped = true;

  friend bool operator==(const TnxRecordMapperDescriptor&,
                         const TnxRecordMapperDescriptor&) = default;
};

// The mappings of a table and of the tables inside it.
struct TnxTableMapperDescriptor {
  // Throws kIncompatibleStream, kUnsupportedDescriptor, kNameNotUnique or EnxReadError.
  static TnxTableMapperDescriptor CreateFromReader(TnxReader& reader);
  void WriteToWriter(TnxWriter& writer) const;

  // In place of an existing one.
  TnxRecordMapperDescriptor& AddRecordMapper() { return RecordMapper.emplace(); }
  // Throws kNameNotUnique when the table has a mapper.
  TnxTableMapperDescriptor& AddTable(std::string_view name);
  // Maps every field and inner table that both have to its namesake.
  void MapAllTablesAndFieldsByName(const TnxBaseTableDescriptor& old_table,
                                   const TnxBaseTableDescriptor& new_table,
                                   TnxDataLossAction action);

  std::string btmdName = ".";  // names an inner table of the source
  // The path to the target table. If the path is empty or begins with ".", it starts at the
  // target's table of the same name, else at the outermost table.
  std::string btmdMapTo = ".";
  std::optional<TnxRecordMapperDescriptor> RecordMapper;  // without one no record is copied
  std::list<TnxTableMapperDescriptor> TableDescriptor;

  friend bool operator==(const TnxTableMapperDescriptor&,
                         const TnxTableMapperDescriptor&) = default;
};

}  // namespace nx
