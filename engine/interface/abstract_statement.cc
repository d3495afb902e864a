#include "engine/interface/abstract_statement.h"

#include <algorithm>
#include <utility>

#include "engine/base/text.h"
#include "engine/interface/statement_parameters.h"

namespace nx {

bool StaysKnown(std::string_view text) {
  constexpr size_t kLongest = 4096;
  constexpr std::string_view kVerbs[] = {"SELECT", "INSERT", "UPDATE", "DELETE"};
  text = Trim(text);
  if (text.ends_with(';')) text.remove_suffix(1);
  return text.size() <= kLongest && text.find_first_of("#;") == text.npos &&
         std::ranges::any_of(kVerbs, [&](std::string_view verb) {
           return EqualIgnoringAsciiCase(text.substr(0, verb.size()), verb);
         });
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
