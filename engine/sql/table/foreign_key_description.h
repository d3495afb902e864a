#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/dictionary/rules/ref_integrity_descriptor.h"

namespace nx {

class TnxDataDictionary;

// A foreign key is described in two tables. The detail, which refers, has an index on its columns
// and a reference that demands the master's row. The master has a reference to that index, with the
// rules for changes and deletions.
//
// The functions here change such descriptions. None of them opens a table.

// What happens to the detail's rows. The numbers are stored in routines.
enum class ReferentialAction : uint8_t {
  kCascade,
  kRestrict,
  kSetNull,
  kSetDefault,
  kLast = kSetDefault
};

struct TnxSqlForeignKeyConstraint {
  std::string name;                  // may be empty
  std::vector<std::string> columns;  // of the detail
  std::string master_table;
  std::vector<std::string> master_columns = {};  // empty for the master's primary key
  ReferentialAction on_update = ReferentialAction::kRestrict;
  ReferentialAction on_delete = ReferentialAction::kRestrict;
};

struct TableAndIndex {
  std::string_view table;
  std::string_view index;
};

// Adds the index and the reference to the detail, and sets the master's columns if the constraint
// names none. Returns the name of the new index, whose number is at least `first_number`. Throws
// when the master has no key that fits.
std::string DescribeDetail(TnxDataDictionary& detail, std::string_view detail_name,
                           TnxSqlForeignKeyConstraint& key, const TnxBaseTableDescriptor& master,
                           int first_number);
void DescribeMaster(TnxDataDictionary& master, const TnxSqlForeignKeyConstraint& key,
                    TableAndIndex detail);
// Copies each reference that leads from a master to the table `from`, and lets the copy lead to
// `to`.
void CopyReferences(TnxDataDictionary& master, std::string_view master_name, std::string_view from,
                    std::string_view to);

// IsDetailIndexName tells whether an index was made for a foreign key. MasterNameIn gives the name
// that the master had at that time.
bool IsDetailIndexName(std::string_view name);
std::string_view MasterNameIn(std::string_view detail_index);

using ReferenceTest = FunctionRef<bool(const TnxReferenceDescriptor&)>;
bool LeadsTo(const TnxReferenceDescriptor& reference, std::string_view table);
// The table that has such a reference: this one or one inside it. Null if there is none.
const TnxBaseTableDescriptor* FindReference(const TnxBaseTableDescriptor& table,
                                            ReferenceTest test);
// Asks from the last reference to the first. Returns false when none was removed.
bool RemoveReferences(TnxDataDictionary& table, ReferenceTest test);

[[noreturn]] void RaiseUnknownConstraintColumn(std::string_view column, std::string_view table);

}  // namespace nx
