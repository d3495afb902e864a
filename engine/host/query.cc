#include "engine/host/query.h"

#include <fmt/format.h>

#include <array>
#include <charconv>

#include "engine/base/locale/code_page.h"
#include "engine/base/stream/stream.h"
#include "engine/base/value/date_time.h"
#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/interface/statement_parameters.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Kind = Variant::Kind;

TnxFieldType TypeOf(const Variant& value) {
  switch (value.GetKind()) {
    case Kind::kBoolean:
      return nxtBoolean;
    case Kind::kSingle:
    case Kind::kDouble:
      return nxtDouble;
    case Kind::kCurrency:
      return nxtCurrency;
    case Kind::kDate:
      return ToTimeStamp(value.ToDate()).milliseconds == 0 ? nxtDate : nxtDateTime;
    case Kind::kBytes:
      return nxtBlob;
    default:
      return value.GetKind() >= Kind::kInt8 && value.GetKind() <= Kind::kUInt64 ? nxtInt64
                                                                                : nxtWideString;
  }
}

template <typename Float>
std::string WithoutExponent(Float number) {
  std::array<char, 400> text;  // the smallest number has 324 zeros
  return {text.data(),
          std::to_chars(text.begin(), text.end(), number + Float{0}, std::chars_format::fixed).ptr};
}

std::string DateText(VariantDate date, TnxFieldType type) {
  const CivilTime time = ToCivilTime(ToTimeStamp(date));
  const std::string day = fmt::format("{:04}-{:02}-{:02}", time.year, time.month, time.day);
  std::string clock = fmt::format("{:02}:{:02}:{:02}", time.hour, time.minute, time.second);
  if (time.millisecond != 0) clock += fmt::format(".{:03}", time.millisecond);
  return type == nxtDate ? day : type == nxtTime ? clock : day + " " + clock;
}

}  // namespace

Query::Query(TnxAbstractDatabase& database, std::string_view text) {
  std::shared_ptr<TnxAbstractStatement> statement;
  nxCheckErrorCode(database.StatementAlloc(statement, database.Timeout()));
  statement_ = statement;
  nxCheckErrorCode(statement->Prepare(TnxStatementType::stQuery, text, nullptr));
}

void Query::Execute(std::initializer_list<Variant> parameters) {
  cursor_ = {};
  columns_.clear();
  TnxSqlParamList list;
  for (const Variant& value : parameters) list.push_back(ParameterOf(value));
  nxCheckErrorCode(statement_->SetParams(list, nullptr));

  TnxMemoryStream reply;
  std::shared_ptr<TnxAbstractCursor> cursor;
  nxCheckErrorCode(statement_->Exec(cursor, open_mode_, &reply));
  cursor_ = cursor;
  ReadReply(reply.Memory().subspan(static_cast<size_t>(reply.Position())));
  if (cursor == nullptr) return;
  record_ = cursor->RecordBufferAlloc();
  for (int32_t number = 0; number < cursor->MaxFieldCount(); ++number) {
    const TnxFieldDescriptor& field = cursor->Fields().FieldDescriptor(number);
    if (!field.fdNoClientAccess)
      columns_.push_back({std::string(field.Name()), field.FieldType(), number});
  }
}

void Query::ReadReply(Bytes reply) {
  const auto take = [&](size_t size) {
    if (size > reply.size()) throw EnxBaseException(ErrorCode::kIncompatibleStream);
    return std::exchange(reply, reply.subspan(size)).first(size);
  };
  const auto number = [&] { return Load<int32_t>(take(sizeof(int32_t))); };
  if (HasRows()) take(1 + sizeof(int32_t));  // whether it is live, and its index
  rows_affected_ = HasRows() ? 0 : number();
  records_read_ = number();
  log_.clear();
  for (int32_t lines = number(); lines > 0; --lines)
    log_.push_back(FromAnsi(AnsiText(take(static_cast<uint32_t>(number())))));
}

bool Query::Next() {
  const ErrorCode code = cursor_->RecordGetNext(TnxLockType::nxltNoLock, record_);
  if (code == ErrorCode::kEndOfTable) return false;
  nxCheckErrorCode(code);
  return true;
}

Variant Query::Value(size_t column) const {
  return cursor_->acGetFieldValue(record_.data(), columns_[column].field);
}

TnxSqlParamDesc ParameterOf(const Variant& value) {
  TnxSqlParamDesc parameter{"", TnxParamType::nxptInput, TypeOf(value)};
  SetParameterData(parameter, value);
  return parameter;
}

std::string PlainMessage(const std::exception& error) {
  std::string message = error.what();
  const auto* ours = dynamic_cast<const EnxBaseException*>(&error);
  if (ours != nullptr && ours->Code() == ErrorCode::kNoErrorCode) message = ours->ErrorString();
  constexpr std::string_view kBefore = "VuzovIZ: ";
  constexpr std::string_view kBehind = " [no error code]";
  if (message.ends_with(kBehind)) message.resize(message.size() - kBehind.size());
  return message.substr(message.starts_with(kBefore) ? kBefore.size() : 0);
}

std::string FullText(const Variant& value, TnxFieldType type) {
  switch (value.GetKind()) {
    case Kind::kBoolean:
      return value.ToBoolean() ? "TRUE" : "FALSE";
    case Kind::kSingle:
    case Kind::kDouble:
      return type == nxtSingle ? WithoutExponent(static_cast<float>(value.ToDouble()))
                               : WithoutExponent(value.ToDouble());
    case Kind::kDate:
      return DateText(value.ToDate(), type);
    case Kind::kBytes:
      return fmt::format("{:02X}", fmt::join(value.ByteArray(), ""));
    default:
      return ToUtf8(value.ToText());
  }
}

}  // namespace nx
