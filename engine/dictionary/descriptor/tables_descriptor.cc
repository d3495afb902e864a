/*
 * Keeps the list of tables that lie directly inside one table, and gives such a table its full
 * name. Changes go through a read-only check first, then name checks, and only then reach the
 * list. Loading from a stream doesn't pass through AddTable, so the nested table's constructor
 * checks the name again. A nested table is itself a table with such a list, so saving, loading and
 * comparing go down level by level.
 */
#include <fmt/format.h>

#include "engine/dictionary/descriptor/item_stream.h"
#include "engine/dictionary/descriptor/table_descriptor.h"

namespace nx {
namespace {

// How deep tables that come from a stream may lie inside each other.
constexpr int kDeepestTable = 32;

[[noreturn]] void RaiseDuplicate(std::string_view name) {
  throw EnxBaseException(ErrorCode::kNameNotUnique, fmt::format("Duplicated table name: {}", name));
}

}  // namespace

TnxTablesDescriptor::TnxTablesDescriptor(TnxBaseTableDescriptor& parent)
    : TnxDictionaryItem(&parent) {}

// Defined here because the list owns its tables, and their class is complete only after the header
// has declared this one.
TnxTablesDescriptor::~TnxTablesDescriptor() = default;

int32_t TnxTablesDescriptor::GetTableIndexFromName(std::string_view name) const {
  return tables_.Find(name);
}

TnxNestedTableDescriptor& TnxTablesDescriptor::GetTableDescriptorFromName(std::string_view name) {
  const int32_t number = tables_.Find(name);
  if (number < 0) throw EnxBaseException(ErrorCode::kTableDoesNotExist);
  return tables_[number];
}

TnxNestedTableDescriptor& TnxTablesDescriptor::AddTable(std::string_view name) {
  CheckReadOnly();
  CheckIdentifier(name, ErrorCode::kInvalidTableName);
  if (tables_.Find(name) >= 0) RaiseDuplicate(name);
  return tables_.Add(std::make_unique<TnxNestedTableDescriptor>(*this, name));
}

// The overload that takes a name passes -1 for an unknown one, which Has turns away. A read-only
// dictionary is refused even then.
void TnxTablesDescriptor::RemoveTable(int32_t number) {
  CheckReadOnly();
  if (tables_.Has(number)) tables_.Remove(number);
}

void TnxTablesDescriptor::RenameTable(std::string_view old_name, std::string_view name) {
  CheckReadOnly();
  if (name == old_name) return;
  CheckIdentifier(name, ErrorCode::kInvalidTableName);
  // The new name is checked before the old one is looked up, so a bad or taken name is reported
  // ahead of a missing table.
  if (tables_.Find(name) >= 0) RaiseDuplicate(name);
  GetTableDescriptorFromName(old_name).name_ = name;
}

void TnxTablesDescriptor::Clear() {
  CheckReadOnly();
  tables_.Clear();
}

void TnxTablesDescriptor::CheckValid(bool for_build) {
  tables_.CheckValid(for_build, [](std::string_view name) {
    throw EnxBaseException(ErrorCode::kNameNotUnique,
                           fmt::format("Duplicated table descriptor name: {}", name));
  });
}

bool TnxTablesDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxDictionaryItem::IsEqual(other) &&
         tables_.IsEqual(static_cast<const TnxTablesDescriptor&>(other).tables_);
}

// Tables part: item part, Int 1, list of named items.
void TnxTablesDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  RefuseOldPeer(client_version < kPeerWithItemIds);
  writer.WriteInteger(1);
  tables_.Save(writer, client_version);
}

void TnxTablesDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  // Counts the tables around this list, its owner included: 1 for a list directly in the outermost
  // table. The limit is tested per item, so a list at depth 33 may exist as long as it is empty.
  int depth = 0;
  for (const TnxBaseTableDescriptor* table = Table(); table != nullptr;
       table = table->FindParentOfType<TnxBaseTableDescriptor>())
    ++depth;
  tables_.Load(reader, [&] {
    if (depth > kDeepestTable) throw EnxBaseException(ErrorCode::kIncompatibleStream);
    ReadClassName(reader, "TableDescriptor", {"TnxNestedTableDescriptor"});
    return std::make_unique<TnxNestedTableDescriptor>(*this, reader.ReadString());
  });
}

TnxNestedTableDescriptor::TnxNestedTableDescriptor(TnxTablesDescriptor& parent,
                                                   std::string_view name)
    : TnxBaseTableDescriptor(&parent), name_(name) {
  CheckIdentifier(name, ErrorCode::kInvalidTableName);
}

// The enclosing table builds its own name first: for Notes it returns "Orders:Lines", to which
// ":Notes" is added.
std::string TnxNestedTableDescriptor::btdFullName() const {
  return fmt::format("{}:{}", FindParentOfType<TnxBaseTableDescriptor>()->btdFullName(), name_);
}

bool TnxNestedTableDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxBaseTableDescriptor::IsEqual(other) &&
         EqualIgnoringAsciiCase(name_, static_cast<const TnxNestedTableDescriptor&>(other).name_);
}

}  // namespace nx
