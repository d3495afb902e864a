#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_statement.h"

namespace nx {

// A prepared SQL text and its result, for programs that think in values and exceptions. Needs only
// the engine's interface. Ends before its database, on the thread that uses that.
//
//   Query pupils(database, "SELECT name FROM pupils WHERE class = ?");
//   for (pupils.Execute({Variant(7)}); pupils.Next();) Greet(pupils.Value(0));
class Query {
 public:
  struct Column {
    std::string name;
    TnxFieldType type;
    int32_t field;  // in the cursor
  };

  Query(TnxAbstractDatabase& database, std::string_view text);

  // The types of the parameters follow from their values; a NULL is a text.
  void Execute(std::initializer_list<Variant> parameters = {});

  // The next results are live where they can be: they are then views of the table itself.
  void AskForLiveResult() { open_mode_ = TnxOpenMode::omReadWrite; }

  [[nodiscard]] bool HasRows() const { return static_cast<bool>(cursor_); }
  // Those that clients may see.
  [[nodiscard]] const std::vector<Column>& Columns() const { return columns_; }
  // Goes to the first row, and then to the next one.
  [[nodiscard]] bool Next();
  [[nodiscard]] Variant Value(size_t column) const;

  // 0 where there are rows.
  [[nodiscard]] int32_t RowsAffected() const { return rows_affected_; }
  [[nodiscard]] int32_t RecordsRead() const { return records_read_; }
  // What a text that begins with #L+ tells.
  [[nodiscard]] const std::vector<std::string>& Log() const { return log_; }

 private:
  void ReadReply(Bytes reply);

  Owned<TnxAbstractStatement> statement_;
  Owned<TnxAbstractCursor> cursor_;
  TnxOpenMode open_mode_ = TnxOpenMode::omReadOnly;
  std::vector<Column> columns_;
  std::vector<std::byte> record_;
  int32_t rows_affected_ = 0;
  int32_t records_read_ = 0;
  std::vector<std::string> log_;
};

// A parameter with this value.
TnxSqlParamDesc ParameterOf(const Variant& value);

// The message of an error, without the frames that it got on its way out of the engine.
std::string PlainMessage(const std::exception& error);

// A value of a column in full, and the same in every locale: 1995-03-15, 12:30:00.250, 1234.5,
// TRUE, bytes in hexadecimal digits. It isn't NULL.
std::string FullText(const Variant& value, TnxFieldType type);

}  // namespace nx
