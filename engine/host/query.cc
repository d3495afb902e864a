#include "engine/host/query.h"

#include <fmt/format.h>

#include <array>
#include <charconv>
#include <new>

#include "engine/base/stream/stream.h"
#include "engine/base/thread/thread_context.h"
#include "engine/base/value/date_time.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/interface/abstract_session.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Kind = Variant::Kind;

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

Query Query::RunOnce(TnxAbstractDatabase& database, std::string_view text,
                     const Parameters& parameters) {
  TnxSqlParamList list = DescribeAll(parameters.values_);
  TnxMemoryStream reply;
  std::shared_ptr<TnxAbstractCursor> cursor;
  TnxStatementExecDirectPhase phase{};
  nxCheckErrorCode(database.StatementExecDirect(
      {.timeout = database.Timeout(), .text = text, .params = &list, .exec_stream = &reply}, cursor,
      phase));
  Query query;
  query.answer_ = ReadAnswer(std::move(cursor), reply);
  query.TakeRows();
  return query;
}

void Query::Execute(const Parameters& parameters) {
  cursor_ = {};
  row_ = nullptr;
  nxCheckErrorCode(statement_->Run(parameters.values_, open_mode_, answer_));
  TakeRows();
}

void Query::TakeRows() {
  cursor_ = std::move(answer_.rows);
  if (!HasRows()) return;
  if (answer_.live) record_ = cursor_->RecordBufferAlloc();
  unread_ = {};
  rows_left_ = 0;
  at_end_ = false;
  failure_.reset();
  auto description = cursor_->Description();
  if (description == description_) return;
  description_.reset();
  columns_.clear();
  const TnxFieldsDescriptor& fields = description->FieldsDescriptor();
  record_length_ = fields.RecordLength();
  for (int32_t number = 0; number < fields.FieldCount(); ++number) {
    const TnxFieldDescriptor& field = fields.FieldDescriptor(number);
    if (!field.fdNoClientAccess)
      columns_.push_back(
          {std::string(field.Name()), field.FieldType(), number, fields.SlotAt(number)});
  }
  description_ = std::move(description);
}

bool Query::Next() {
  row_ = nullptr;
  if (!HasRows()) return false;
  if (answer_.live) {
    // A cursor whose filter refuses many records returns kFilterTimeout now and then. The next call
    // goes on from there.
    const Ticks begin = NowTicks();
    const auto may_go_on = [&] {
      return cursor_->Timeout() == 0 || NowTicks() - begin < cursor_->Timeout();
    };
    ErrorCode code;
    do {
      code = cursor_->RecordGetNext(TnxLockType::nxltNoLock, record_);
    } while (code == ErrorCode::kFilterTimeout && may_go_on());
    if (code == ErrorCode::kEndOfTable) return false;
    nxCheckErrorCode(code);
    row_ = record_.data();
    return true;
  }
  while (rows_left_ == 0) {
    if (at_end_) return false;
    if (failure_) throw EnxBaseException(*std::exchange(failure_, std::nullopt));
    ReadBatch();
  }
  const Bytes row = Take(Load<uint32_t>(Take(record_batch::kLengthSize)));
  if (row.size() < record_length_) throw EnxBaseException(ErrorCode::kIncompatibleStream);
  row_ = row.data();
  --rows_left_;
  return true;
}

void Query::ReadBatch() {
  constexpr int32_t kBatchSize = 256 * 1024;
  const auto read = [&] {
    nxCheckErrorCode(cursor_->RecordGetBatch(kBatchSize, {}, batch_, 0, true));
  };
  const bool first = unread_.data() == nullptr;
  try {
    read();
  } catch (const EnxBaseException& error) {
    // The query is done, and its functions may have changed tables. Whoever reads only "cancelled"
    // makes these changes again. So a cancel that comes as late as this refuses the next call.
    if (!first || error.Code() != ErrorCode::kTimeout) throw;
    nxCheckErrorCode(cursor_->SetToBegin());
    read();
    cursor_->asoSession()->Failed(/*permanent=*/false);
  }
  unread_ = batch_.Memory();
  const Bytes head = Take(record_batch::kEntries);
  const auto ended_by = Load<ErrorCode>(head, record_batch::kResult);
  rows_left_ = Load<uint32_t>(head, record_batch::kCount);
  at_end_ = ended_by == ErrorCode::kEndOfTable;
  if (ended_by != ErrorCode::kSuccess && !at_end_) failure_.emplace(ended_by);
  if (rows_left_ == 0 && ended_by == ErrorCode::kSuccess)
    throw EnxBaseException(ErrorCode::kIncompatibleStream);
}

// The batch may come from another process.
Bytes Query::Take(size_t size) {
  if (size > unread_.size()) throw EnxBaseException(ErrorCode::kIncompatibleStream);
  return std::exchange(unread_, unread_.subspan(size)).first(size);
}

Variant Query::Value(size_t column) const {
  if (row_ == nullptr) throw EnxBaseException(ErrorCode::kNoCurrentRecord);
  if (column >= columns_.size()) {
    throw EnxBaseException(
        ErrorCode::kInvalidParameter,
        fmt::format("There is no column {}: the result has {}", column, columns_.size()));
  }
  const Column& wanted = columns_[column];
  return IsBlobType(wanted.type) ? cursor_->acGetFieldValue(row_, wanted.field)
                                 : wanted.slot.AsVariant(row_);
}

std::string PlainMessage(const std::exception& error) {
  if (dynamic_cast<const std::bad_alloc*>(&error) != nullptr)
    return PlainMessage(EnxBaseException(ErrorCode::kOutOfMemory));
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
