/*
 * Turns the text of a test file or of a Markdown page into records, and compares the values of a
 * query with those that a record expects. Both parsers cut the text into lines first, then gather
 * the lines of a record up to its end: an empty line in a test file, a closing fence in a page.
 * For the comparison, values are one flat list, row after row. SortValues has to order that list
 * before it is hashed or compared, since HashLine and AreExpected both depend on the order.
 */
#include "sqltest/test_file.h"

#include <fmt/format.h>
#include <md5.h>

#include <algorithm>
#include <span>
#include <sstream>
#include <stdexcept>

namespace nx {
namespace {

using Lines = std::span<const std::string>;

// Appends to the pieces that are there already. An empty text gives one empty piece, and a
// separator at the end gives an empty last one. After the last piece, end + 1 wraps around to 0,
// so nothing is removed and the loop stops.
void Split(std::string_view text, char separator, std::vector<std::string>& pieces) {
  for (size_t end = 0; end != std::string_view::npos; text.remove_prefix(end + 1)) {
    end = text.find(separator);
    pieces.emplace_back(text.substr(0, end));
  }
}

// Nothing for a record that asks nothing of us.
std::optional<TestRecord> ParseHead(const std::string& head, int line) {
  std::string kind, first, second, third;
  std::istringstream(head) >> kind >> first >> second >> third;
  TestRecord record;
  record.line = line;
  if (kind == "hash-threshold") return std::nullopt;
  // This comes before the test for a query, so that "query error" isn't taken for a query whose
  // column types are "error".
  if (first == "error" && (kind == "statement" || kind == "query")) {
    record.kind = TestRecord::Kind::kError;
  } else if (kind == "statement") {
    if (first == "count") record.rows_affected = std::stoll(second);
  } else if (kind == "query") {
    record.kind = TestRecord::Kind::kQuery;
    record.types = first;
    if (second == "rowsort") record.sort = TestRecord::Sort::kRows;
    if (second == "valuesort") record.sort = TestRecord::Sort::kValues;
    // The label may stand second or third. "query IT rowsort x" and "query IT nosort x" are both
    // named x, and so is "query IT x", where the second word doesn't end with "sort".
    record.name = second.ends_with("sort") ? third : second;
  } else if (kind == "connection") {
    record.kind = TestRecord::Kind::kConnection;
    record.name = first;
  } else if (kind == "restart") {
    record.kind = TestRecord::Kind::kRestart;
  } else {
    throw std::runtime_error(fmt::format("line {}: no record begins with \"{}\"", line, kind));
  }
  return record;
}

void ParseBody(Lines body, TestRecord& record) {
  const auto dashes = std::find(body.begin(), body.end(), "----");
  record.sql = fmt::format("{}", fmt::join(body.begin(), dashes, "\n"));
  // Without dashes, expected stays unset. Dashes with nothing below give an empty list, which for
  // a query means that no values may come.
  if (dashes != body.end()) record.expected.emplace(dashes + 1, body.end());
}

std::vector<std::string> LinesOf(std::string_view text) {
  std::vector<std::string> lines;
  Split(text, '\n', lines);
  for (std::string& line : lines) {
    if (line.ends_with('\r')) line.pop_back();
  }
  return lines;
}

}  // namespace

std::vector<TestRecord> ParseTestFile(std::string_view text) {
  const std::vector<std::string> lines = LinesOf(text);
  std::vector<TestRecord> records;
  for (auto head = lines.begin(); head != lines.end();) {
    // Only the comment line itself is passed over, so a record may begin right below it.
    if (head->empty() || head->starts_with('#')) {
      ++head;
      continue;
    }
    // A record ends at the first empty line, or with the text. The lines of a record that
    // ParseHead ignores are skipped along with it.
    const auto end = std::find(head, lines.end(), "");
    if (auto record = ParseHead(*head, static_cast<int>(head - lines.begin()) + 1)) {
      ParseBody(Lines(head + 1, end), *record);
      records.push_back(std::move(*record));
    }
    head = end;
  }
  return records;
}

std::vector<TestRecord> ParseGuide(std::string_view text) {
  const std::vector<std::string> lines = LinesOf(text);
  std::vector<TestRecord> records;
  for (auto line = lines.begin(); line != lines.end(); ++line) {
    const bool sql = *line == "```sql";
    // A text block belongs to the last SQL block before it, so one that precedes them all is
    // passed over. An SQL block that no text block follows remains a plain statement.
    if (!sql && (*line != "```text" || records.empty())) continue;
    const auto end = std::find(line, lines.end(), "```");
    if (sql) {
      TestRecord& record = records.emplace_back();
      record.line = static_cast<int>(line - lines.begin()) + 1;
      record.sql = fmt::format("{}", fmt::join(line + 1, end, "\n"));
    } else {
      records.back().kind = TestRecord::Kind::kPrinted;
      records.back().expected.emplace(line + 1, end);
    }
    line = end;
    // A block that is never closed reaches to the end of the text. The loop must stop here, as its
    // increment would step past the end.
    if (line == lines.end()) break;
  }
  return records;
}

void SortValues(const TestRecord& query, std::vector<std::string>& values) {
  if (query.sort == TestRecord::Sort::kValues) std::sort(values.begin(), values.end());
  // With two columns, the values 2 b 1 a become 1 a 2 b when sorted by rows, but 1 2 a b when
  // sorted by values. Rows are compared as text, column by column, so 10 comes before 9.
  if (query.sort != TestRecord::Sort::kRows) return;
  std::vector<std::vector<std::string>> rows;
  for (auto row = values.begin(); row != values.end(); row += std::ssize(query.types))
    rows.emplace_back(row, row + std::ssize(query.types));
  std::sort(rows.begin(), rows.end());
  values.clear();
  for (const auto& row : rows) values.insert(values.end(), row.begin(), row.end());
}

std::string HashLine(const std::vector<std::string>& values) {
  std::string all;
  // The newline after each value keeps the bounds between values in the hash: "ab" differs from
  // "a" and "b".
  for (const std::string& value : values) all += value + '\n';
  char hash[MD5_DIGEST_STRING_LENGTH];
  MD5Data(reinterpret_cast<const uint8_t*>(all.data()), all.size(), hash);
  return fmt::format("{} values hashing to {}", values.size(), hash);
}

bool AreExpected(const std::vector<std::string>& values, const std::vector<std::string>& expected) {
  if (expected.size() == 1 && expected[0].find(" values hashing to ") != std::string::npos)
    return expected[0] == HashLine(values);
  std::vector<std::string> single;
  // A row written as "1", tab, "x" and the same two values on lines of their own give the same
  // list. How the expected lines are divided into rows is therefore not compared.
  for (const std::string& line : expected) Split(line, '\t', single);
  return values == single;
}

}  // namespace nx
