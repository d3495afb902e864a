#include "engine/sql/expression/builtin_functions.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>

#include "engine/base/guid.h"
#include "engine/base/locale/format_settings.h"
#include "engine/base/locale/letter_case.h"
#include "engine/base/process_settings.h"
#include "engine/base/random.h"
#include "engine/base/value/value_text.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/expression/literals.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/tree/sql_error.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/byte_text.h"
#include "engine/sql/value/interval.h"
#include "engine/sql/value/letters.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;
using enum TnxSqlBuiltinFunc::Traits;
using Call = TnxSqlBuiltinFunc::Call;
using Result = TnxSqlBuiltinFunc::Result;
using RowAction = TnxSqlContext::RowAction;

[[noreturn]] void Refuse(const TnxSqlBuiltinFunc& function, std::string_view reason) {
  throw EnxInternalSQLException(
      fmt::format("The {} function {}", function.name_in_messages, reason));
}

const Variant& First(const Call& call) { return call.arguments[0].value; }
const Variant& Second(const Call& call) { return call.arguments[1].value; }

// Numbers

Variant Real(double result) { return Variant(CheckedDouble(result)); }

Variant Abs(const Call& call) {
  const Variant& x = First(call);
  if (x.GetKind() == Variant::Kind::kSingle) return Variant(std::fabs(x.ToDouble()));
  return Sign(x) < 0 ? Negate(x) : x;
}

Variant Atan(const Call& call) { return Real(std::atan(First(call).ToDouble())); }
Variant Cos(const Call& call) { return Real(std::cos(First(call).ToDouble())); }
Variant Sin(const Call& call) { return Real(std::sin(First(call).ToDouble())); }
Variant Exp(const Call& call) { return Real(std::exp(First(call).ToDouble())); }
Variant Ln(const Call& call) { return Real(std::log(First(call).ToDouble())); }
Variant Pi(const Call&) { return Variant(std::numbers::pi); }

Variant Atan2(const Call& call) {
  return Real(std::atan2(First(call).ToDouble(), Second(call).ToDouble()));
}

Variant Power(const Call& call) {
  return Real(std::pow(First(call).ToDouble(), Second(call).ToDouble()));
}

Variant Sqrt(const Call& call) {
  const double x = First(call).ToDouble();
  if (x < 0) Refuse(call.function, "only accepts argument values greater or equal to zero");
  return Real(std::sqrt(x));
}

double InIntegerRange(const Call& call) {
  const double x = First(call).ToDouble();
  if (!(x >= INT32_MIN && x <= INT32_MAX))
    Refuse(call.function, "only accepts argument values in the INTEGER range");
  return x;
}

Variant Ceiling(const Call& call) {
  return Variant(static_cast<int32_t>(std::ceil(InIntegerRange(call))));
}

Variant Floor(const Call& call) { return Variant(std::floor(InIntegerRange(call))); }

// Halves away from zero.
Variant Round(const Call& call) {
  const double x = First(call).ToDouble();
  return Variant(static_cast<double>(Variant(x + std::copysign(0.5, x)).TruncateToInt64()));
}

// Halves to the even neighbour.
Variant Bround(const Call& call) { return Variant(First(call).ToInt64()); }

Variant Mod(const Call& call) {
  const int64_t divisor = Second(call).ToInt64();
  if (divisor == 0) throw EnxInternalSQLException("Division by 0.");
  return Variant(divisor == -1 ? int64_t{0} : First(call).ToInt64() % divisor);
}

Variant Odd(const Call& call) { return Variant(First(call).ToInt64() % 2 != 0); }

Variant Rand(const Call&) {
  thread_local std::mt19937_64 generator(uint64_t{SecureRandom32()} << 32 | SecureRandom32());
  return Variant(static_cast<double>(generator() >> 11) * 0x1p-53);
}

// Texts

Variant Character(int64_t code) { return Variant(std::u16string(1, static_cast<char16_t>(code))); }

Variant Chr(const Call& call) {
  const int64_t code = First(call).ToInt64();
  if (code < 1) Refuse(call.function, "does not accept 0 as an argument.");
  return Character(code);
}

Variant Nchr(const Call& call) {
  const int64_t code = First(call).ToInt64();
  if (code < 0 || code > UINT16_MAX)
    Refuse(call.function, "only accepts argument values in the WORD range");
  return Character(code);
}

Variant Ord(const Call& call) {
  const std::u16string text = First(call).ToText();
  if (IsText(First(call)) && text.size() == 1) return Variant(static_cast<uint16_t>(text[0]));
  throw EnxInternalSQLException(
      fmt::format("Error in argument to ORD standard function. {} expected",
                  IsText(First(call)) ? "A string with length 1" : "String type"));
}

// A text without a locale has no letters but those from A to Z.
template <std::u16string (*kByLocale)(std::u16string_view), char16_t kFromA, char16_t kToA>
Variant ChangeCase(const Call& call) {
  std::u16string text = CharactersOf(First(call));
  if (call.arguments[0].locale != nullptr) return Variant(kByLocale(text));
  for (char16_t& c : text)
    if (c >= kFromA && c <= kFromA + (u'Z' - u'A')) c = static_cast<char16_t>(c - kFromA + kToA);
  return LikeSource(First(call), text);
}

Variant ToString(const Call& call) {
  return Variant(TextOfValue(First(call), call.arguments[0].type));
}

Variant ToStringLen(const Call& call) {
  if (Second(call).IsEmptyOrNull()) return Variant::Null();
  const auto length = static_cast<size_t>(std::max<int64_t>(Second(call).ToInt64(), 0));
  return Variant(ToString(call).Text().substr(0, length));
}

Variant Equivalent(const Call& call) {
  return Variant((First(call).IsEmptyOrNull() && Second(call).IsEmptyOrNull()) ||
                 call.order.SqlCompareValues(SqlOperator::kEqual, First(call), Second(call)));
}

Variant NewGuid(const Call&) { return Variant(NewGuidString()); }

// The session and the statement

Variant Today(const Call& call) { return Variant(DateOf(call.context.StatementTime())); }
Variant Clock(const Call& call) { return Variant(TimeOf(call.context.StatementTime())); }
Variant Moment(const Call& call) { return Variant(call.context.StatementTime()); }
Variant User(const Call& call) { return Variant(ToUtf16(call.context.Database().GetUserName())); }
Variant Identity(const Call& call) { return call.context.Database().GetIdentity(); }
Variant FetchStatus(const Call& call) { return Variant(call.context.fetch_status); }
Variant RowsAffected(const Call& call) { return Variant(call.context.last_rows_affected); }
Variant RowsRead(const Call& call) { return Variant(call.context.last_records_read); }

template <RowAction kAction>
Variant IsAction(const Call& call) {
  return Variant(call.context.row_action == kAction);
}

Variant ErrorMessage(const Call& call) {
  if (call.context.error_message.empty())
    Refuse(call.function, "may only be called from within a CATCH phrase");
  return Variant(call.context.error_message);
}

Variant Option(const Call& call) {
  const TnxServerSession& session = call.context.Database().Database().ServerSession();
  std::string value;
  const ErrorCode found = session.esoOptionGetEffective(ToUtf8(First(call).ToText()), value);
  return Variant(found == ErrorCode::kSuccess ? ToUtf16(value) : u"");
}

constexpr Result kAsFirst{.as_argument = 1};
constexpr Result kAsSecond{.as_argument = 2};
constexpr Result kFloat{nxtDouble, 0, 5};
constexpr Result kName{nxtNullString, 256};
constexpr Result kLongText{nxtNullString, 8192};

constexpr auto kFunctions = std::to_array<TnxSqlBuiltinFunc>({
    {"@@FETCH_STATUS", 0, {nxtInt32}, kVolatile, FetchStatus},
    {"ABS", 1, kAsFirst, kNumeric | kNeverFails, Abs},
    {"ATAN", 1, kFloat, kNumeric, Atan, "ARCTAN"},
    {"ATAN2", 2, kFloat, kNumeric, Atan2, "ARCTAN2"},
    {"ATN2", 2, kFloat, kNumeric, Atan2, "ARCTAN2"},
    {"BROUND", 1, kAsFirst, kNumeric, Bround},
    {"CEILING", 1, kAsFirst, kNumeric, Ceiling},
    {"CHR", 1, {nxtChar, 1}, 0, Chr},
    {"COS", 1, kFloat, kNumeric, Cos},
    {"CURRENT_DATE", 0, {nxtDate, 1}, 0, Today},
    {"CURRENT_TIME", 0, {nxtTime, 1}, 0, Clock},
    {"CURRENT_TIMESTAMP", 0, {nxtDateTime, 1}, 0, Moment},
    {"CURRENT_USER", 0, kName, 0, User},
    {"DELETING", 0, {nxtBoolean}, kVolatile, IsAction<RowAction::kDelete>},
    {"EQUIVALENT", 2, {nxtBoolean}, kTakesNull | kCompares, Equivalent},
    {"ERROR_MESSAGE", 0, kName, kVolatile, ErrorMessage},
    {"EXP", 1, kFloat, kNumeric, Exp},
    {"FLOOR", 1, kAsFirst, kNumeric, Floor},
    {"IDENTITY", 0, {nxtWord32}, kVolatile, Identity},
    {"INSERTING", 0, {nxtBoolean}, kVolatile, IsAction<RowAction::kInsert>},
    {"LASTAUTOINC", 0, {nxtWord32}, kVolatile, Identity},
    {"LN", 1, kFloat, kNumeric, Ln},
    {"LOCALTIME", 0, {nxtTime, 1}, 0, Clock},
    {"LOCALTIMESTAMP", 0, {nxtDateTime, 1}, 0, Moment},
    {"LOWER", 1, kAsFirst, kChangesCase | kNeverFails, ChangeCase<LowerCase, u'A', u'a'>},
    {"MOD", 2, kAsSecond, kNumeric, Mod},
    {"NCHR", 1, {nxtWideChar, 2}, 0, Nchr},
    {"NEWGUID", 0, {nxtGuid}, kVolatile, NewGuid},
    {"ODD", 1, {nxtBoolean}, 0, Odd},
    {"OPTION", 1, kLongText, kTakesNull, Option},
    {"ORD", 1, {nxtInt32}, 0, Ord},
    {"PI", 0, kFloat, 0, Pi},
    {"POWER", 2, kFloat, kNumeric, Power},
    {"RAND", 0, kFloat, kVolatile, Rand},
    {"ROUND", 1, kAsFirst, kNumeric, Round},
    {"ROWSAFFECTED", 0, {nxtInt64}, kVolatile | kCounter, RowsAffected},
    {"ROWSREAD", 0, {nxtInt64}, kVolatile | kCounter, RowsRead},
    {"SESSION_USER", 0, kName, 0, User},
    {"SIN", 1, kFloat, kNumeric, Sin},
    {"SQRT", 1, kFloat, kNumeric, Sqrt},
    {"TOSTRING", 1, kLongText, kTakesNull | kTextOfValue, ToString},
    {"TOSTRINGLEN", 2, kLongText, kTakesNull | kTextOfValue, ToStringLen},
    {"UPDATING", 0, {nxtBoolean}, kVolatile, IsAction<RowAction::kUpdate>},
    {"UPPER", 1, kAsFirst, kChangesCase | kNeverFails, ChangeCase<CapitalLetters, u'a', u'A'>},
    {"USER", 0, kName, 0, User},
});
static_assert(std::is_sorted(kFunctions.begin(), kFunctions.end(),
                             [](const auto& a, const auto& b) { return a.name < b.name; }));
static_assert(std::ranges::max(kFunctions, {}, &TnxSqlBuiltinFunc::argument_count).argument_count ==
              TnxSqlBuiltinFunc::kMostArguments);

}  // namespace

Variant TnxSqlBuiltinFunc::Evaluate(TnxSqlContext& context, std::span<const TypedValue> arguments,
                                    const ValueOrder& order) const {
  for (const TypedValue& argument : arguments)
    if (argument.value.IsEmptyOrNull() && !Is(kTakesNull)) return Variant::Null();
  for (const TypedValue& argument : arguments)
    if (Is(kNumeric) && !IsNumericFieldType(argument.type))
      Refuse(*this, "only accepts numeric argument values");
  return body({*this, context, arguments, order});
}

std::span<const TnxSqlBuiltinFunc> BuiltinFunctions() { return kFunctions; }

const TnxSqlBuiltinFunc* FindBuiltinFunction(std::string_view name) {
  const auto found =
      std::ranges::lower_bound(kFunctions, name, LessIgnoringAsciiCase(), &TnxSqlBuiltinFunc::name);
  return found != kFunctions.end() && EqualIgnoringAsciiCase(found->name, name) ? &*found : nullptr;
}

std::u16string TextOfValue(const Variant& value, TnxFieldType type) {
  const FormatSettings& region = nxLocaleFormatSettings(GetProcessSettings().regional_locale);
  if (value.IsEmptyOrNull()) return u"<null>";
  if (value.GetKind() == Variant::Kind::kBytes) return ToUtf16(BlobLiteralText(value.ByteArray()));
  if (value.GetKind() != Variant::Kind::kDate) return nxVariantToStr(value, region);
  std::u16string text = ToUtf16(DateTimeLiteralText(value.Get<VariantDate>(), type));
  std::ranges::replace(text, u':', region.time_separator);
  return text;
}

std::u16string NewGuidString() { return ToUtf16(nxGuidToStr(nxNewGuid())); }

}  // namespace nx
