#include "engine/interface/abstract_statement.h"

#include <utility>

#include "engine/base/locale/code_page.h"
#include "engine/base/stream/stream.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/interface/statement_parameters.h"

namespace nx {

StatementAnswer ReadAnswer(std::shared_ptr<TnxAbstractCursor> rows, TnxMemoryStream& reply) {
  Opened<TnxAbstractCursor> unread = std::move(rows);
  Bytes rest = std::as_const(reply).Memory().subspan(static_cast<size_t>(reply.Position()));
  const auto take = [&](size_t size) {
    if (size > rest.size()) throw EnxBaseException(ErrorCode::kIncompatibleStream);
    return std::exchange(rest, rest.subspan(size)).first(size);
  };
  const auto number = [&] { return Load<int32_t>(take(sizeof(int32_t))); };
  StatementAnswer answer;
  if (unread) {
    answer.live = Load<uint8_t>(take(1)) != 0;
    take(sizeof(int32_t));  // the number of the result's index
  } else {
    answer.rows_affected = number();
  }
  answer.records_read = number();
  for (int32_t lines = number(); lines > 0; --lines)
    answer.log.push_back(FromAnsi(AnsiText(take(static_cast<uint32_t>(number())))));
  answer.rows = unread.Release();
  return answer;
}

ErrorCode TnxAbstractStatement::Run(std::span<const ParameterValue> values, TnxOpenMode open_mode,
                                    StatementAnswer& answer) {
  // Without values of its own, this run would get those of the run before.
  has_values_ |= !values.empty();
  if (has_values_) {
    const ErrorCode code = SetParams(DescribeAll(values), nullptr);
    if (code != ErrorCode::kSuccess) return code;
  }
  TnxMemoryStream reply;
  std::shared_ptr<TnxAbstractCursor> rows;
  const ErrorCode code = Exec(rows, open_mode, &reply);
  if (code == ErrorCode::kSuccess) answer = ReadAnswer(std::move(rows), reply);
  return code;
}

}  // namespace nx
