#include "engine/sql/condition/like_predicate.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>

#include "engine/base/locale/code_page.h"
#include "engine/dictionary/record/fields_source.h"
#include "engine/sql/condition/comparer.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

// Removes blanks and control characters from both ends, but leaves a text that has nothing else.
std::u16string_view TrimmedUnlessBlank(std::u16string_view text) {
  const auto counts = [](char16_t c) { return c > u' '; };
  const auto first = std::find_if(text.begin(), text.end(), counts);
  if (first == text.end()) return text;
  return {first, std::find_if(text.rbegin(), text.rend(), counts).base()};
}

// Compares the beginning first, since it takes time to find the end of a stored text.
RowSet SelectByBytes(const LikePieces<char>& pattern, const BatchColumn& column, RowSet rows,
                     bool match, RowList& room) {
  const FieldSlot slot = *column.slot;
  const size_t length_byte = slot.shape.type == TnxFieldType::nxtShortString ? 1 : 0;
  const auto characters = [](Bytes bytes) {
    return std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  };
  return KeepRows(rows, room, [&](RowNumber row) {
    const std::byte* record = column.records[row];
    const Bytes field = slot.Value(record);
    return !slot.IsNull(record) &&
           (pattern.MayBegin(characters(field.subspan(length_byte))) &&
            pattern.Match(characters(FieldText(slot.shape.type, field)))) == match;
  });
}

}  // namespace

void TnxSqlCPLike::Print(SqlText& sql) const {
  sql << tested << (negated ? " NOT" : "") << " LIKE " << pattern;
  if (escape) sql << " ESCAPE" << escape;
  if (ignore_case) sql << " IGNORE CASE";
}

std::optional<KeyCondition> TnxSqlCPLike::GetKeyRelation(TnxSqlContext& context,
                                                         const TnxSqlTableProxy& table,
                                                         bool follow_functions) {
  if (escape || negated) return std::nullopt;
  const auto use = ColumnOf(context, *tested, table, follow_functions);
  // A padded text is matched without the blanks before it, but the keys of an index have them.
  if (use.column == nullptr || !pattern->IsConstant(context) || IsPadded(context, *tested))
    return std::nullopt;
  const std::u16string text = pattern->GetValue(context).ToText();
  const size_t wildcard = text.find(u'%');
  if (wildcard == 0 || text.find(u'_') != std::u16string::npos) return std::nullopt;
  if (!key_)
    key_ = LiteralExpression(std::make_unique<TnxSQLStringLiteral>(text.substr(0, wildcard)));
  const auto operation =
      wildcard == std::u16string::npos ? SqlOperator::kEqual : SqlOperator::kStartsWith;
  return KeyCondition{use.column, operation, key_.get(), use.same_case && !ignore_case,
                      false,      false};
}

bool TnxSqlCPLike::IsExpensive(TnxSqlContext& context) {
  if (escape || pattern->As<CharacterLiteral>() == nullptr) return true;
  const std::u16string text = pattern->GetValue(context).ToText();
  const size_t wildcard = text.find(u'%');
  return wildcard == 0 || wildcard == std::u16string::npos ||
         text.find(u'_') != std::u16string::npos;
}

void TnxSqlCPLike::Prepare(TnxSqlContext& context) {
  const TnxFieldType type = tested->GetType(context);
  if (!IsCharacterOrBlobFieldType(type)) {
    RaiseStatementError(fmt::format("The LIKE operator cannot be applied to columns of type {}",
                                    nxFieldTypeDisplayName(type)));
  }
  pattern->CheckResultType(context, IsBlobType(type) ? TnxFieldType::nxtNullString : type);
  trim_ = IsPadded(context, *tested);
  steadiness_ = std::max(pattern->GetSteadiness(context),
                         escape ? escape->GetSteadiness(context) : Steadiness::kConstant);
  compiled_.reset();
}

TnxSqlTriState TnxSqlCPLike::Decide(TnxSqlContext& context) {
  Variant value = tested->GetValue(context);
  if (value.IsEmptyOrNull()) return TnxSqlTriState::kUnknown;
  if (value.GetKind() == Variant::Kind::kBytes) {
    if (pattern->GetValue(context).ToText() != u"%") throw EnxInternalSQLException("Type mismatch");
    return Truth(!negated);
  }
  if (value.GetKind() != Variant::Kind::kText) value = Variant(value.ToText());
  const std::u16string_view text = trim_ ? TrimmedUnlessBlank(value.Text()) : value.Text();
  return Truth(Compiled(context).Matches(text) != negated);
}

RowSet TnxSqlCPLike::SelectRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                                bool wanted, RowList& room) {
  const BatchColumn column(context, *tested, batch);
  if (trim_ || steadiness_ == Steadiness::kRow || !column ||
      !StoredTexts::CanRead(column.slot->shape) || !column.HasValue(rows))
    return TnxSqlCP::SelectRows(context, batch, rows, wanted, room);

  TnxSqlLikePattern& compiled = Compiled(context);
  const bool match = wanted != negated;
  const FieldShape& shape = column.slot->shape;
  if (shape.type != TnxFieldType::nxtWideString) {
    if (const LikePieces<char>* bytes = compiled.ForBytesOf(CodePage::For(shape.code_page)))
      return SelectByBytes(*bytes, column, rows, match, room);
  }
  Values values;
  values.Read(rows, *column.slot, column.records);
  StoredTexts texts(values);
  return KeepRows(values.NotNull(rows, room), room,
                  [&](RowNumber row) { return compiled.Matches(texts.At(row)) == match; });
}

bool TnxSqlCPLike::SimplifyStep(TnxSqlContext& context) {
  if (TnxSqlCP::SimplifyStep(context)) return true;
  const auto* call = tested->As<TnxSqlFieldRef>();
  const TnxSqlSimpleExpression* argument = call ? call->GetUpperArg() : nullptr;
  if (argument == nullptr) return false;
  tested = nx::Clone(*argument);
  ignore_case = true;
  ClearBinding();
  return true;
}

TnxSqlLikePattern& TnxSqlCPLike::Compiled(TnxSqlContext& context) {
  const bool valid = steadiness_ == Steadiness::kConstant ||
                     (steadiness_ == Steadiness::kRun && compiled_run_ == context.Run());
  if (compiled_ && valid) return *compiled_;
  const std::u16string text = pattern->GetValue(context).ToText();
  std::optional<char16_t> escape_character;
  if (escape) {
    const std::u16string written = escape->GetValue(context).ToText();
    if (written.empty()) RaiseStatementError("The ESCAPE character of LIKE must not be empty");
    escape_character = written[0];
  }
  compiled_run_ = context.Run();
  return compiled_.emplace(text, ignore_case, escape_character);
}

}  // namespace nx
