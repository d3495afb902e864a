#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/value/field_types.h"
#include "engine/sql/expression/literals.h"
#include "engine/sql/table/field_def_list.h"
#include "engine/sql/tree/node.h"

namespace nx {

// What columns, variables, parameters and CAST say about a value. The structs are parts of a node,
// which lists their members among its own, in the order in which it stores them.

// IGNORE KANA TYPE and the other words behind a collation.
class TnxSqlCompareFlags final : public TnxSqlNode {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlCompareFlags"; }
  NodeMembers Members() override {
    return {IgnoreKanaType, IgnoreNonSpace, IgnoreSymbols, IgnoreWidth, UseStringSort};
  }
  void Print(SqlText& sql) const override;
  // As CompareFlags.
  [[nodiscard]] uint32_t Flags() const;

  bool IgnoreKanaType = false;
  bool IgnoreNonSpace = false;
  bool IgnoreSymbols = false;
  bool IgnoreWidth = false;
  bool UseStringSort = false;
};

// COLLATE 'name' or LOCALE number, and the flags behind either; or nothing at all.
struct SqlCollation {
  explicit SqlCollation(TnxSqlNode* owner) : flags(owner) {}

  // Sets the number too, if a locale has this name.
  void SetName(WrittenText collation);
  // 0 for none. Throws for a name that no locale has.
  [[nodiscard]] uint32_t GetLocale() const;
  // As CompareFlags.
  [[nodiscard]] uint32_t Flags() const { return flags ? flags->Flags() : 0; }
  void Print(SqlText& sql) const;

  WrittenText name;
  int32_t locale = 0;
  OptionalChild<TnxSqlCompareFlags> flags;
};

// CHARACTER SET 'name' or CODEPAGE number; or nothing at all.
struct SqlCharacterSet {
  // Sets the number too, if a code page has this name.
  void SetName(WrittenText character_set);
  // 0 for none. Throws for a name that no code page has.
  [[nodiscard]] uint16_t GetCodePage() const;
  void Print(SqlText& sql) const;

  WrittenText name;
  int32_t code_page = 0;
};

// Null if there is neither a character set nor a collation. Throws for unknown names.
std::unique_ptr<TnxLocaleDescriptor> MakeLocaleDescriptor(
    const SqlCollation& collation, const SqlCharacterSet& character_set = {});

struct SqlDataType {
  explicit SqlDataType(TnxSqlNode* owner) : collation(owner) {}

  // With character set and collation; without start and step.
  void Print(SqlText& sql) const;

  TnxFieldType type = TnxFieldType::nxtBoolean;
  int32_t units = 0;
  int32_t decimals = 0;  // of a text: 1 when its length is fixed
  SqlCharacterSet character_set;
  SqlCollation collation;
  uint32_t auto_inc_start = 1;
  uint32_t auto_inc_step = 1;
};

// " DECIMAL(10, 2)", as the parser reads it back.
std::string FieldTypeToSqlText(TnxFieldType type, int32_t units, int32_t decimals);

// What stands behind DEFAULT.
struct SqlDefaultValue {
  explicit SqlDefaultValue(TnxSqlNode* owner) : literal(owner) {}

  // The kind and, only behind kConstant, the literal.
  void Stream(RoutineStream& stream);
  // What a variable begins with; NULL for kEmpty.
  [[nodiscard]] Variant GetValue(TnxSqlContext& context) const;

  DefaultKind kind = DefaultKind::kNone;
  OptionalChild<TnxSqlLiteral> literal;
};

}  // namespace nx
