#include "engine/host/result_printer.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <vector>

#include "engine/base/text.h"
#include "engine/base/value/type_classes.h"
#include "engine/base/value/value_text.h"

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

// `text_of` makes a text of a value that isn't NULL, and of its column's type.
template <typename TextOf>
Row TextsOfRow(const Query& query, std::string_view null, TextOf text_of) {
  Row row;
  for (size_t i = 0; i < query.Columns().size(); ++i) {
    const Variant value = query.Value(i);
    row.push_back(value.IsEmptyOrNull() ? std::string(null)
                                        : text_of(value, query.Columns()[i].type));
  }
  return row;
}

bool IsFloat(const Variant& value) {
  return value.GetKind() == Variant::Kind::kSingle || value.GetKind() == Variant::Kind::kDouble;
}

std::string TextForTerminal(const Variant& value, TnxFieldType type, size_t width) {
  if (value.GetKind() == Variant::Kind::kBytes && 2 * value.ByteArray().size() > width)
    return fmt::format("({} bytes)", nxFormatThousands(std::ssize(value.ByteArray())));
  const std::string whole = FullText(value, type);
  constexpr size_t kLongestNumber = 25;
  if (IsFloat(value) && whole.size() > kLongestNumber) {
    return type == TnxFieldType::nxtSingle ? fmt::format("{}", static_cast<float>(value.ToDouble()))
                                           : fmt::format("{}", value.ToDouble());
  }
  constexpr size_t kBytesOfUnit = 3;  // the most that a UTF-16 unit takes in UTF-8
  const std::string_view beginning = std::string_view(whole).substr(0, kBytesOfUnit * (width + 1));
  std::u16string text = ToUtf16(VisibleText(beginning));
  if (text.size() <= width) return ToUtf8(text);
  text.resize(width - 1);
  const bool half_character = !text.empty() && (text.back() & 0xFC00) == 0xD800;
  if (half_character) text.pop_back();
  return ToUtf8(text) + "…";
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

int64_t PrintAligned(Query& query, std::FILE* to, size_t terminal_width) {
  constexpr size_t kMeasuredRows = 1000;
  // One longer value must not fill all other rows with blanks.
  constexpr size_t kWidestColumn = 500;
  const auto texts = [&] {
    return TextsOfRow(query, "NULL", [&](const Variant& value, TnxFieldType type) {
      return terminal_width > 0 ? TextForTerminal(value, type, terminal_width)
                                : Escaped(FullText(value, type), "\t\n\r");
    });
  };
  std::vector<Row> rows(2);  // the names, and the lines below them
  for (const Query::Column& column : query.Columns()) rows[0].push_back(column.name);
  bool more = query.Next();
  for (; more && rows.size() < 2 + kMeasuredRows; more = query.Next()) rows.push_back(texts());

  std::vector<size_t> widths(query.Columns().size());
  for (const Row& row : rows) {
    for (size_t i = 0; i < row.size(); ++i) {
      const size_t width = Utf16Length(row[i]);
      if (width <= kWidestColumn) widths[i] = std::max(widths[i], width);
    }
  }
  for (const size_t width : widths) rows[1].emplace_back(width, '-');
  for (const Row& row : rows) PrintRow(query, row, widths, to);
  int64_t count = std::ssize(rows) - 2;
  for (; more; more = query.Next(), ++count) PrintRow(query, texts(), widths, to);
  return count;
}

int64_t PrintTabSeparated(Query& query, std::FILE* to) {
  const auto text_of = [](const Variant& value, TnxFieldType type) {
    const std::string mark = value.GetKind() == Variant::Kind::kBytes ? "\\x" : "";
    return Escaped(mark + FullText(value, type), "\\\t\n\r");
  };
  int64_t count = 0;
  for (; query.Next(); ++count)
    fmt::print(to, "{}\n", fmt::join(TextsOfRow(query, "\\N", text_of), "\t"));
  return count;
}

std::string VisibleText(std::string_view text) {
  constexpr char kBeforeC1 = '\xC2';  // of U+0080 to U+00BF in UTF-8; controls end with U+009F
  std::string visible;
  for (size_t i = 0; i < text.size(); ++i) {
    const auto c = static_cast<unsigned char>(text[i]);
    const auto next = static_cast<unsigned char>(i + 1 < text.size() ? text[i + 1] : 0);
    if (text[i] == kBeforeC1 && next >= 0x80 && next < 0xA0) {
      visible += fmt::format("\\x{:02X}", next);
      ++i;
    } else if (c == '\t' || c == '\n' || c == '\r') {
      visible += Escaped(text.substr(i, 1), "\t\n\r");
    } else if (c < ' ' || c == 0x7F) {
      visible += fmt::format("\\x{:02X}", c);
    } else {
      visible += text[i];
    }
  }
  return visible;
}

}  // namespace nx
