/*
 * Runs the records of one file in order and reports how many passed and failed. RunTestFile parses
 * the file and hands each record to a TestRun, which throws when the outcome differs from what the
 * record says; the exception becomes the text of the failure. A TestRun carries state from record
 * to record: the temporary folder, the engine, the open connections, the name of the current one,
 * and the hashes of labelled queries. Execute opens the engine and the connections when a
 * statement first needs them, and opens them again after a restart.
 */
#include "sqltest/test_run.h"

#include <fmt/format.h>
#include <stdlib.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <optional>
#include <sstream>
#include <stdexcept>

#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/host/result_printer.h"
#include "engine/protocol/client/network_engine.h"
#include "engine/protocol/server/network_server.h"
#include "engine/sql/host/embedded_engine.h"
#include "sqltest/test_file.h"

namespace nx {
namespace {

namespace fs = std::filesystem;
using Values = std::vector<std::string>;

constexpr size_t kShownValues = 40;
constexpr uint32_t kTimeout = 120'000;

// Prints a value as the type letter of its column asks. For I, true is 1 and a fraction is cut
// off; for R, 2.5 is 2.500; for T, each UTF-16 unit outside printable ASCII becomes @, so a
// character made of a surrogate pair gives two. Other letters leave the full text as it is.
std::string Printed(const Variant& value, TnxFieldType type, char letter) {
  if (value.IsEmptyOrNull()) return "NULL";
  const bool boolean = value.GetKind() == Variant::Kind::kBoolean;
  if (letter == 'I') return std::to_string(boolean ? value.ToBoolean() : value.TruncateToInt64());
  // Adding 0.0 turns a negative zero into a positive one, which prints without a minus sign.
  if (letter == 'R')
    return fmt::format("{:.3f}", boolean ? value.ToBoolean() : value.ToDouble() + 0.0);
  std::string text = FullText(value, type);
  if (letter == 'T') {
    const std::u16string units = ToUtf16(text);
    text.clear();
    for (const char16_t unit : units)
      text += unit >= u' ' && unit <= u'~' ? static_cast<char>(unit) : '@';
  }
  // An empty text needs a visible form, because an empty line would end the record in a test file.
  return text.empty() ? "(empty)" : text;
}

// Shortens a list for a failure message: of 45 values, the first 40 are shown, followed by " ...".
std::string Shown(const Values& values) {
  const std::span first = std::span(values).first(std::min(values.size(), kShownValues));
  return fmt::format("{}{}", fmt::join(first, " | "), first.size() < values.size() ? " ..." : "");
}

// Owns a new folder and removes it with all its contents at the end. It can't be copied, since the
// first copy destroyed would take the folder away from the other.
class TemporaryFolder {
 public:
  TemporaryFolder() {
    std::string name = fs::temp_directory_path() / "nx_sqltest_XXXXXX";
    // mkdtemp writes the final name over the X's in place, so the path is kept only after the
    // call.
    if (mkdtemp(name.data()) == nullptr) nxRaiseLastOSError(errno, "Making a temporary folder");
    path_ = name;
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;
  ~TemporaryFolder() {
    // With an error code, remove_all doesn't report a file system error by throwing, which a
    // destructor must not do.
    std::error_code ignored;
    fs::remove_all(path_, ignored);
  }

  // A folder inside it.
  [[nodiscard]] std::string Make(std::string_view name) const {
    // A folder that exists already is no error, so Execute can ask for the same one with every
    // statement.
    fs::create_directory(path_ / name);
    return path_ / name;
  }

 private:
  fs::path path_;
};

// An engine of this process that is used directly, or by a client over the network.
class TestEngine {
 public:
  explicit TestEngine(bool remote)
      // No test of this kind cuts the power.
      : engine_([](TnxServerEngine& server, TnxSqlEngine&) {
          server.SetOptions(server.Options() & ~seoForceFailSafe);
        }) {
    if (!remote) return;
    // Port 0 lets the system choose a free port, so files that run at the same time don't compete
    // for one. The client then asks the server which port it got.
    server_.emplace(engine_.Server(), NetworkServer::Settings{.port = 0, .any_folder = true});
    client_.emplace(fmt::format("127.0.0.1:{}", server_->Port()));
  }

  TnxBaseServerEngine& Engine() {
    return client_ ? static_cast<TnxBaseServerEngine&>(client_->Server()) : engine_.Server();
  }

 private:
  // Members are destroyed in reverse order: the client goes before the server, and the server
  // before the engine it was given.
  EmbeddedEngine engine_;
  std::optional<NetworkServer> server_;
  std::optional<NetworkEngine> client_;
};

// Runs records. What isn't as they say is thrown.
class TestRun {
 public:
  explicit TestRun(bool remote) : remote_(remote) {}

  void Run(const TestRecord& record) {
    switch (record.kind) {
      case TestRecord::Kind::kStatement:
        return ExpectSuccess(record);
      case TestRecord::Kind::kError:
        return ExpectError(record);
      case TestRecord::Kind::kQuery:
        return ExpectValues(record);
      case TestRecord::Kind::kPrinted:
        return ExpectPrinted(record);
      case TestRecord::Kind::kConnection:
        // Only the name changes here. Execute opens the connection with the next statement, or
        // finds the one opened earlier under that name.
        connection_ = record.name;
        return;
      case TestRecord::Kind::kRestart:
        // The connections were made on the engine, so they go first. The folder stays, so the next
        // statement opens a new engine on the same data; the labels and the current connection's
        // name stay too.
        connections_.clear();
        engine_.reset();
    }
  }

 private:
  Query Execute(std::string sql) {
    if (!engine_) engine_.emplace(remote_);
    const Connection& connection =
        connections_.try_emplace(connection_, engine_->Engine(), folder_.Make("data"), kTimeout)
            .first->second;
    constexpr std::string_view kFolder = "$FOLDER";
    // Each $FOLDER in the statement becomes the path of a second folder, beside the one of the
    // database.
    for (size_t at = 0; (at = sql.find(kFolder, at)) != std::string::npos;)
      sql.replace(at, kFolder.size(), folder_.Make("other"));
    return Query::RunOnce(connection.Database(), sql);
  }

  void ExpectSuccess(const TestRecord& record) {
    const int32_t count = Execute(record.sql).RowsAffected();
    // Without a wanted count, the count is compared with itself and passes.
    if (record.rows_affected.value_or(count) != count)
      throw std::runtime_error(
          fmt::format("changed {} rows, wanted {}", count, *record.rows_affected));
  }

  void ExpectError(const TestRecord& record) {
    try {
      Execute(record.sql);
    } catch (const std::exception& error) {
      // Every piece must occur in the message. Without pieces, any standard exception will do.
      for (const std::string& piece : record.expected.value_or(Values())) {
        if (std::string_view(error.what()).find(piece) == std::string_view::npos)
          throw std::runtime_error(fmt::format("came:   {}\nwanted: {}", error.what(), piece));
      }
      return;
    }
    // This stands outside the try block, so it isn't caught as the error that was wanted.
    throw std::runtime_error("succeeded, but should have failed");
  }

  void ExpectValues(const TestRecord& record) {
    Query query = Execute(record.sql);
    // Checked before a row is read, because each type letter is then used as the index of a
    // column.
    if (!query.HasRows() || query.Columns().size() != record.types.size())
      throw std::runtime_error(
          fmt::format("has {} columns, wanted {}", query.Columns().size(), record.types.size()));
    Values values;
    while (query.Next()) {
      for (size_t i = 0; i < record.types.size(); ++i)
        values.push_back(Printed(query.Value(i), query.Columns()[i].type, record.types[i]));
    }
    SortValues(record, values);
    // A query with a label and without values is only compared with the others.
    const Values expected = record.expected.value_or(Values());
    // A query with neither a label nor expected values must return none.
    if ((record.expected || record.name.empty()) && !AreExpected(values, expected))
      throw std::runtime_error(fmt::format("came:   {} ({})\nwanted: {}", Shown(values),
                                           HashLine(values), Shown(expected)));
    // The first query with a label stores its hash, and later ones must match it. The values are
    // sorted by then, so a record with a sort mode ignores the order in which rows came.
    if (!record.name.empty() &&
        labels_.try_emplace(record.name, HashLine(values)).first->second != HashLine(values))
      throw std::runtime_error(
          fmt::format("came:   {}\nwanted: the values of {}", Shown(values), record.name));
  }

  void ExpectPrinted(const TestRecord& record) {
    Query query = Execute(record.sql);
    char* text = nullptr;
    size_t size = 0;
    std::FILE* const printed = open_memstream(&text, &size);
    if (query.HasRows()) PrintAligned(query, printed);
    // The text and its size are complete only once the stream is closed. The buffer then belongs
    // to the caller, who frees it.
    std::fclose(printed);
    const std::string came(text, size);
    std::free(text);
    // ParseGuide sets the expected lines whenever it chooses this kind. Splitting took the
    // newlines away, so they are put back, the last one included.
    if (const std::string wanted = fmt::format("{}\n", fmt::join(*record.expected, "\n"));
        came != wanted)
      throw std::runtime_error(fmt::format("came:\n{}wanted:\n{}", came, wanted));
  }

  const bool remote_;
  // Declared before the engine and the connections, the folder is destroyed after them, when they
  // no longer use its files.
  TemporaryFolder folder_;
  std::optional<TestEngine> engine_;
  std::map<std::string, Connection> connections_;
  std::string connection_ = "default";
  std::map<std::string, std::string> labels_;
};

}  // namespace

TestReport RunTestFile(const fs::path& file, int64_t shown_failures, bool remote) {
  TestReport report;
  const auto fail = [&](std::string text) {
    // Failures beyond the limit are still counted, but their text is dropped.
    if (++report.failed <= shown_failures) report.failures.push_back(std::move(text));
  };
  try {
    std::ostringstream text;
    // Inserting a buffer without characters sets the fail bit, so an empty file ends up here as
    // well.
    if (std::ifstream input(file); !input || !(text << input.rdbuf()))
      throw std::runtime_error("can't be read, or is empty");
    TestRun run(remote);
    for (const TestRecord& record :
         file.extension() == ".md" ? ParseGuide(text.str()) : ParseTestFile(text.str())) {
      // A record that fails doesn't stop those after it. The outer handler takes what concerns the
      // whole file, such as a parsing error, and counts it as one failure.
      try {
        run.Run(record);
        // Records without SQL, such as a change of connection or a restart, don't count as passed
        // tests.
        report.passed += record.sql.empty() ? 0 : 1;
      } catch (const std::exception& error) {
        fail(fmt::format("{}:{}\n{}\n{}", file.string(), record.line, record.sql, error.what()));
      }
    }
  } catch (const std::exception& error) {
    fail(fmt::format("{}: {}", file.string(), error.what()));
  }
  return report;
}

}  // namespace nx
