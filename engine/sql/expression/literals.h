#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/sql/expression/expr_node.h"
#include "engine/sql/value/letters.h"

namespace nx {

// A value that is written in the SQL text. A literal keeps its text as it was written. An error in
// that text is thrown when the value is first needed.
class TnxSqlLiteral : public TnxSqlExprNode {
 public:
  [[nodiscard]] std::string GetDefaultColumnName(bool /*with_table*/) const override {
    return "LIT";
  }
  [[nodiscard]] bool IsAggregate(bool strict) const override { return !strict; }
};

// Has a type only as the argument of a call.
class TnxSqlNullLiteral final : public TnxSqlLiteral {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlNullLiteral"; }
  NodeMembers Members() override { return {}; }
  void Print(SqlText& sql) const override { sql << "NULL"; }
  void CheckResultType(TnxSqlContext& /*context*/, TnxFieldType /*expected*/) override {}

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& /*context*/) override { return Variant::Null(); }
};

// TRUE, FALSE or UNKNOWN. The first two are stored as one byte, the last as version 2 with none.
class TnxSqlBooleanLiteral final : public TnxSqlLiteral {
 public:
  TnxSqlBooleanLiteral() = default;
  explicit TnxSqlBooleanLiteral(bool truth) : value(truth) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlBooleanLiteral"; }
  NodeMembers Members() override { return {value, unknown}; }
  void Print(SqlText& sql) const override;
  [[nodiscard]] int32_t GetStreamVersion() const override { return unknown ? 2 : 1; }
  void Stream(RoutineStream& stream) override;

  bool value = false;
  bool unknown = false;

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
};

class TnxSqlIntegerLiteral final : public TnxSqlLiteral {
 public:
  TnxSqlIntegerLiteral() = default;
  explicit TnxSqlIntegerLiteral(int64_t number) : value(number) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlIntegerLiteral"; }
  NodeMembers Members() override { return {value}; }
  void Print(SqlText& sql) const override { sql << " " << value; }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

  int64_t value = 0;

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& /*context*/) override { return Variant(value); }
};

// A literal that is stored as one text.
template <TnxFieldType kType>
class WrittenLiteral : public TnxSqlLiteral {
 public:
  NodeMembers Members() override { return {text}; }

  WrittenText text;  // that of a date or a time with its quotes

 private:
  TnxFieldType DetermineType(TnxSqlContext& /*context*/) override { return kType; }
};

class TnxSqlFloatLiteral final : public WrittenLiteral<TnxFieldType::nxtDouble> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlFloatLiteral"; }
  void Print(SqlText& sql) const override { sql << text.Text(); }
  int32_t GetSize(TnxSqlContext& /*context*/) override { return 4; }
  int32_t GetDecimals(TnxSqlContext& /*context*/) override { return 4; }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

 private:
  Variant ComputeValue(TnxSqlContext& context) override;
};

class TnxSqlDateLiteral final : public WrittenLiteral<TnxFieldType::nxtDate> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlDateLiteral"; }
  void Print(SqlText& sql) const override { sql << " DATE " << text.Text(); }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

 private:
  Variant ComputeValue(TnxSqlContext& context) override;
};

class TnxSqlTimeLiteral final : public WrittenLiteral<TnxFieldType::nxtTime> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTimeLiteral"; }
  void Print(SqlText& sql) const override { sql << " TIME " << text.Text(); }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

 private:
  Variant ComputeValue(TnxSqlContext& context) override;
};

class TnxSqlTimestampLiteral final : public WrittenLiteral<TnxFieldType::nxtDateTime> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlTimestampLiteral"; }
  void Print(SqlText& sql) const override { sql << " TIMESTAMP " << text.Text(); }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

 private:
  Variant ComputeValue(TnxSqlContext& context) override;
};

// Keeps its text in upper case, which is also its value.
class TnxSqlGuidLiteral final : public WrittenLiteral<TnxFieldType::nxtGuid> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlGuidLiteral"; }
  void Print(SqlText& sql) const override { (sql << " GUID ").Literal(text.Text()); }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

 private:
  Variant ComputeValue(TnxSqlContext& context) override;
};

// X'0A1B' or [0A1B]
class TnxSqlBlobLiteral final : public TnxSqlLiteral {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlBlobLiteral"; }
  NodeMembers Members() override { return {quoted, bracketed}; }
  void Print(SqlText& sql) const override;
  int32_t GetSize(TnxSqlContext& context) override;
  void CheckResultType(TnxSqlContext& /*context*/, TnxFieldType /*expected*/) override {}

  // Only one of these two has the digits, together with the quotes or brackets around them.
  WrittenText quoted;
  WrittenText bracketed;

 private:
  TnxFieldType DetermineType(TnxSqlContext& /*context*/) override { return TnxFieldType::nxtBlob; }
  Variant ComputeValue(TnxSqlContext& /*context*/) override { return Decode(); }
  [[nodiscard]] Variant Decode() const;
};

// What the two literals of characters share.
class CharacterLiteral : public TnxSqlLiteral {
 public:
  int32_t GetSize(TnxSqlContext& context) override;
  int32_t GetDecimals(TnxSqlContext& context) override { return GetSize(context); }
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override { return context.Locale(); }
  bool HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page) override {
    return HasLettersOf(page, GetValue(context).Text());
  }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

  WrittenText text;  // all pieces in one, with the quotes inside still doubled
};

// 'text' or N'text'
class TnxSQLStringLiteral final : public CharacterLiteral {
 public:
  TnxSQLStringLiteral() = default;
  explicit TnxSQLStringLiteral(std::u16string_view value);

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSQLStringLiteral"; }
  NodeMembers Members() override { return {Exact(Wide(text)), national}; }
  void Print(SqlText& sql) const override { sql << (national ? "N'" : "'") << text.Text() << "'"; }

  bool national = false;

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
};

// U&'\0041 \+01F600' [UESCAPE '\']
class TnxSqlUnicodeLiteral final : public CharacterLiteral {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlUnicodeLiteral"; }
  NodeMembers Members() override { return {Exact(Wide(text)), Exact(Wide(escape))}; }
  void Print(SqlText& sql) const override;

  WrittenText escape{"\\"};

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
};

// "[0A1B]"
std::string BlobLiteralText(Bytes bytes);
// A point in time as the literal of a type writes it, without quotes and down to milliseconds;
// empty for a type that is none of the three.
std::string DateTimeLiteralText(VariantDate date, TnxFieldType type);

}  // namespace nx
