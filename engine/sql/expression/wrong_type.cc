/*
 * Builds the message for a value of the wrong type and ends the statement with it, adding for
 * truth values, dates and times how such a value is written.
 */
#include "engine/sql/expression/wrong_type.h"

#include <fmt/format.h>

namespace nx {

void RaiseWrongType(const TnxSqlNode& node, TnxFieldType expected, std::string_view position) {
  // The position stands directly after the word before it, so it has to bring its own leading
  // space.
  RaiseStatementError(fmt::format("Type mismatch{} [{}]: {} expected{}", position,
                                  node.GetSqlText(), nxFieldTypeSqlName(expected),
                                  HintToForm(expected)));
}

std::string_view HintToForm(TnxFieldType expected) {
  switch (expected) {
    case TnxFieldType::nxtBoolean:
      return ". A truth value is written so: TRUE";
    case TnxFieldType::nxtDate:
      return ". A date is written so: DATE '2014-03-15', and 14 days so: INTERVAL '14' DAY";
    case TnxFieldType::nxtTime:
      return ". A time is written so: TIME '12:30:00', and 45 minutes so: INTERVAL '45' MINUTE";
    case TnxFieldType::nxtDateTime:
      return ". A timestamp is written so: TIMESTAMP '2014-03-15 12:30:00', and 14 days so: "
             "INTERVAL '14' DAY";
    default:
      return "";
  }
}

}  // namespace nx
