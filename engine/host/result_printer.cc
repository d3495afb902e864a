#include "engine/host/result_printer.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <vector>

#include "engine/base/value/type_classes.h"

namespace nx {
namespace {

using Row = std::vector<std::string>;

std::string Escaped(std::string_view text, std::string_view characters) {
  std::string escaped;
  for (const char c : text) {
    const bool special = characters.find(c) != std::string_view::npos;
    if (special) escaped += '\\';
    escaped += !special ? c : c == '\t' ? 't' : c == '\n' ? 'n' : c == '\r' ? 'r' : c;
  }
  return escaped;
}

Row TextsOfRow(const Query& query, std::string_view null, std::string_view escaped) {
  Row row;
  for (size_t i = 0; i < query.Columns().size(); ++i) {
    const Variant value = query.Value(i);
    row.push_back(value.IsEmptyOrNull()
                      ? std::string(null)
                      : Escaped(FullText(value, query.Columns()[i].type), escaped));
  }
  return row;
}

// Numbers are aligned to the right.
void PrintRow(const Query& query, const Row& row, const std::vector<size_t>& widths,
              std::FILE* to) {
  std::string line;
  for (size_t i = 0; i < row.size(); ++i) {
    const std::string blanks(widths[i] - std::min(widths[i], Utf16Length(row[i])), ' ');
    line += i > 0 ? "  " : "";
    line += IsNumericFieldType(query.Columns()[i].type) ? blanks + row[i] : row[i] + blanks;
  }
  fmt::print(to, "{}\n", line.substr(0, line.find_last_not_of(' ') + 1));
}

}  // namespace

int64_t PrintAligned(Query& query, std::FILE* to) {
  constexpr size_t kMeasuredRows = 1000;
  const auto texts = [&] { return TextsOfRow(query, "NULL", "\t\n\r"); };
  std::vector<Row> rows(2);  // the names, and the lines below them
  for (const Query::Column& column : query.Columns()) rows[0].push_back(column.name);
  bool more = query.Next();
  for (; more && rows.size() < 2 + kMeasuredRows; more = query.Next()) rows.push_back(texts());

  std::vector<size_t> widths(query.Columns().size());
  for (const Row& row : rows) {
    for (size_t i = 0; i < row.size(); ++i) widths[i] = std::max(widths[i], Utf16Length(row[i]));
  }
  for (const size_t width : widths) rows[1].emplace_back(width, '-');
  for (const Row& row : rows) PrintRow(query, row, widths, to);
  int64_t count = std::ssize(rows) - 2;
  for (; more; more = query.Next(), ++count) PrintRow(query, texts(), widths, to);
  return count;
}

int64_t PrintTabSeparated(Query& query, std::FILE* to) {
  int64_t count = 0;
  for (; query.Next(); ++count)
    fmt::print(to, "{}\n", fmt::join(TextsOfRow(query, "\\N", "\\\t\n\r"), "\t"));
  return count;
}

}  // namespace nx
