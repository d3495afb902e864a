#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/locale/locale.h"
#include "engine/base/value/field_types.h"
#include "engine/base/value/variant.h"

namespace nx {

class CodePage;
class TnxFieldDescriptor;
class TnxFieldsDescriptor;
class TnxLocaleDescriptor;
class TnxLocalizedDictionaryItem;

// The content of a locale descriptor as a value that can be copied.
struct LocaleDef {
  LocaleId locale = kSystemDefaultLocale;
  uint32_t flags = 0;      // CompareFlags
  uint16_t code_page = 0;  // in place of the locale's own; 0 for none

  // Returns nothing for null.
  static std::optional<LocaleDef> Of(const TnxLocaleDescriptor* descriptor);
  // Gives the item a new locale descriptor with these values.
  void AddTo(TnxLocalizedDictionaryItem& item) const;
  // The code page in which text of 8-bit characters is stored.
  [[nodiscard]] uint16_t StorageCodepage() const;

  friend bool operator==(const LocaleDef&, const LocaleDef&) = default;
};

// What a column gets where no value is given. The numbers are stored in routines.
enum class DefaultKind : uint8_t {
  kNone,
  kConstant,
  kEmpty,
  kCurrentDate,
  kCurrentTime,
  kCurrentTimestamp,
  kNewGuid,
  kCurrentUser,
  kLast = kCurrentUser,
};

// One column of a table that is still to be made.
struct TnxSqlColumnDef {
  std::string name;
  TnxFieldType type = TnxFieldType::nxtBoolean;
  int32_t units = 0;
  int32_t decimals = 0;  // of a text: above 0, it is padded with blanks
  std::optional<LocaleDef> locale = std::nullopt;
  bool no_client_access = false;

  // Result tables have none of the following.
  std::string description = {};
  bool required = false;
  DefaultKind default_kind = DefaultKind::kNone;
  Variant default_value = {};
  uint32_t auto_inc_start = 1;
  uint32_t auto_inc_step = 1;

  // The code page in which text of 8-bit characters is stored.
  [[nodiscard]] const CodePage& Page() const;
  friend bool operator==(const TnxSqlColumnDef&, const TnxSqlColumnDef&) = default;
};

// The columns of a table that is still to be made, in their order. Names are unique, whatever
// their case.
class TnxSqlFieldDefList {
 public:
  // A string without a length gets 255. Throws for a name that the list has already, and for an
  // auto-increment column whose start or step is 0.
  void AddField(TnxSqlColumnDef column) { InsertField(GetCount(), std::move(column)); }
  void InsertField(size_t position, TnxSqlColumnDef column);

  [[nodiscard]] size_t GetCount() const { return columns_.size(); }
  [[nodiscard]] const TnxSqlColumnDef& GetField(size_t index) const { return columns_[index]; }
  [[nodiscard]] auto begin() const { return columns_.begin(); }
  [[nodiscard]] auto end() const { return columns_.end(); }
  // -1 when there is none.
  [[nodiscard]] int32_t IndexOf(std::string_view name) const;
  [[nodiscard]] bool HasField(std::string_view name) const { return IndexOf(name) >= 0; }

  // Throws for an unknown name.
  void MarkRequired(std::string_view name);

  // For UNION, EXCEPT and INTERSECT: widens each column so that it can also hold the values of the
  // other list's column at the same place. Throws where no type can. The other list must be at
  // least as long.
  void CheckUnionCompatible(const TnxSqlFieldDefList& other);

  friend bool operator==(const TnxSqlFieldDefList&, const TnxSqlFieldDefList&) = default;

 private:
  std::vector<TnxSqlColumnDef> columns_;
};

// Adds a column to a table's fields with everything that its definition says. If it counts, the
// table gets its counter too.
TnxFieldDescriptor& AddColumnTo(TnxFieldsDescriptor& fields, const TnxSqlColumnDef& column);
// Replaces the field's default value. A constant without a value means that there is no default.
void SetDefaultOf(TnxFieldDescriptor& field, DefaultKind kind, const Variant& value);

}  // namespace nx
