#pragma once

#include <string>
#include <string_view>

#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/interval_literal.h"

namespace nx {

// The functions of texts and dates that have words between their arguments.

// Positions and lengths count units of UTF-16, from 1; in octets, those of a wide text count twice.
enum class LengthUnit { kCharacters, kOctets, kLast = kOctets };

// POSITION(needle IN haystack): 0 when it isn't there, or either is NULL.
class TnxSqlsfPosition final : public TnxSqlSimpleFunc {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfPosition"; }
  NodeMembers Members() override { return {needle, haystack, unit}; }
  void Print(SqlText& sql) const override;
  void Stream(RoutineStream& stream) override;
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "POSITION"; }

  Child<TnxSqlSimpleExpression> needle{this};
  OptionalChild<TnxSqlSimpleExpression> haystack{this};  // stored as optional, but always there
  LengthUnit unit = LengthUnit::kCharacters;

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
};

// A function that gives a part of a text, and has its type. Only a part of a single character is a
// text of variable length, since it may be empty.
class PartOfText : public TnxSqlSimpleFunc {
 public:
  int32_t GetSize(TnxSqlContext& context) override { return Source().GetSize(context); }
  const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context) override {
    return Source().GetLocale(context);
  }
  void CheckResultType(TnxSqlContext& context, TnxFieldType expected) override;

 protected:
  TnxFieldType TypeOfPart(TnxSqlContext& context);

 private:
  [[nodiscard]] virtual TnxSqlSimpleExpression& Source() const = 0;
};

// SUBSTRING(source FROM start [FOR length]). A start below 1 counts as 1.
class TnxSqlsfSubString final : public PartOfText {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfSubString"; }
  NodeMembers Members() override { return {source, start, length, unit}; }
  void Print(SqlText& sql) const override;
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "SUBSTRING"; }

  Child<TnxSqlSimpleExpression> source{this};
  Child<TnxSqlSimpleExpression> start{this};
  OptionalChild<TnxSqlSimpleExpression> length{this};
  LengthUnit unit = LengthUnit::kCharacters;

 private:
  struct Part {
    size_t start;
    size_t length;
  };

  [[nodiscard]] TnxSqlSimpleExpression& Source() const override { return *source; }
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
  void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                     Values& values) override;
  // Evaluates start and length. Returns nothing if one of them is NULL.
  std::optional<Part> WantedPart(TnxSqlContext& context);
};

// TRIM(kind character FROM source), or TRIM(kind source) for blanks.
class TnxSqlsfTrim final : public PartOfText {
 public:
  enum class Kind { kBoth, kLeading, kTrailing, kLast = kTrailing };

  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfTrim"; }
  NodeMembers Members() override { return {first, from, kind}; }
  void Print(SqlText& sql) const override;
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "TRIM"; }
  [[nodiscard]] bool IsAggregate(bool strict) const override {
    return first->IsAggregate(strict) || (from && from->IsAggregate(strict));
  }

  Child<TnxSqlSimpleExpression> first{this};
  OptionalChild<TnxSqlSimpleExpression> from{this};
  Kind kind = Kind::kBoth;

 private:
  [[nodiscard]] TnxSqlSimpleExpression& Source() const override { return from ? *from : *first; }
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
  bool FirstIsOneCharacter(TnxSqlContext& context);
};

// EXTRACT(field FROM argument). Seconds come with their fraction.
class TnxSqlsfExtract final : public TnxSqlSimpleFunc {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfExtract"; }
  NodeMembers Members() override { return {argument, field}; }
  void Print(SqlText& sql) const override {
    sql << " EXTRACT(" << DateTimeFieldName(field) << " FROM " << argument << ")";
  }
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "EXTRACT"; }

  Child<TnxSqlSimpleExpression> argument{this};
  DateTimeField field = DateTimeField::kNone;

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
  Variant ComputeValue(TnxSqlContext& context) override;
};

// The length of a text, or the bytes of a byte array.
class LengthOfText : public TnxSqlSimpleFunc {
 public:
  [[nodiscard]] bool IsAggregate(bool strict) const override {
    return argument->IsAggregate(strict);
  }

  Child<TnxSqlSimpleExpression> argument{this};

 protected:
  Variant Length(TnxSqlContext& context, LengthUnit length_unit);

 private:
  TnxFieldType DetermineType(TnxSqlContext& context) override;
};

class TnxSqlsfCharLen final : public LengthOfText {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfCharLen"; }
  NodeMembers Members() override { return {argument, unit}; }
  void Print(SqlText& sql) const override;
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "CHARACTER_LENGTH"; }

  LengthUnit unit = LengthUnit::kCharacters;

 private:
  Variant ComputeValue(TnxSqlContext& context) override { return Length(context, unit); }
};

class TnxSqlsfOctetLen final : public LengthOfText {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfOctetLen"; }
  NodeMembers Members() override { return {argument}; }
  void Print(SqlText& sql) const override { sql << " OCTET_LENGTH(" << argument << ")"; }
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "OCTET_LENGTH"; }

 private:
  Variant ComputeValue(TnxSqlContext& context) override {
    return Length(context, LengthUnit::kOctets);
  }
};

// SYSTEM_ROW# is NULL. As the first column of a SELECT it asks for the rows to be numbered.
class TnxSqlsfSystemRow final : public TnxSqlSimpleFunc {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlsfSystemRow"; }
  NodeMembers Members() override { return {}; }
  void Print(SqlText& sql) const override { sql << " SYSTEM_ROW#"; }
  [[nodiscard]] std::string GetDefaultColumnName(bool) const override { return "SYSTEM_ROW#"; }
  bool IsRowIndependent(TnxSqlContext& /*context*/, bool /*columns*/) override { return false; }

 private:
  TnxFieldType DetermineType(TnxSqlContext& /*context*/) override {
    return TnxFieldType::nxtWord32;
  }
  Variant ComputeValue(TnxSqlContext& /*context*/) override { return Variant::Null(); }
};

}  // namespace nx
