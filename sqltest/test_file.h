#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace nx {

// One record of a file in the format of sqllogictest, as docs/guide/sql_tests.md describes it.
struct TestRecord {
  enum class Kind { kStatement, kError, kQuery, kPrinted, kConnection, kRestart };
  enum class Sort { kNone, kRows, kValues };

  Kind kind = Kind::kStatement;
  int line = 0;
  std::string sql;
  // What stands below "----": the values of a query, or pieces of an error's message.
  std::optional<std::vector<std::string>> expected;

  std::optional<int64_t> rows_affected;
  std::string types;  // a letter for each column
  Sort sort = Sort::kNone;
  std::string name;  // the label of a query, or the connection
};

// Throws std::runtime_error for a record of an unknown kind.
std::vector<TestRecord> ParseTestFile(std::string_view text);
// The examples of a page in Markdown: each ```sql block, and what nx_sql prints for its last
// statement where a ```text block follows.
std::vector<TestRecord> ParseGuide(std::string_view text);

// Puts the printed values of a query in the order that its record asks for.
void SortValues(const TestRecord& query, std::vector<std::string>& values);
// "30 values hashing to 3c13dee48d9356ae19af2515e05e6b54"
std::string HashLine(const std::vector<std::string>& values);
// The values are the expected ones: given by their hash, one a line, or a row a line with tabs.
bool AreExpected(const std::vector<std::string>& values, const std::vector<std::string>& expected);

}  // namespace nx
