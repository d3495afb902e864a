#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <ranges>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/stream/stream.h"
#include "engine/dictionary/record/fields_source.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_statement.h"

namespace nx {

// A prepared SQL text and its result, for programs that think in values and exceptions. Needs only
// the engine's interface. Ends before its database, on the thread that uses that.
//
// Rows are read many at a time, so that a remote engine isn't asked for each. Those of a live
// result are read one by one, when they are asked for.
//
//   Query pupils(database, "SELECT name FROM pupils WHERE class = ?");
//   for (pupils.Execute({Variant(7)}); pupils.Next();) Greet(pupils.Value(0));
class Query {
 public:
  struct Column {
    std::string name;
    TnxFieldType type;
    int32_t field;   // in the cursor
    FieldSlot slot;  // in its records
  };

  struct Parameter {
    // Where no type is given it follows from the value, and NULL is a text. Midnight is a DATE,
    // which columns of type TIMESTAMP take too: say nxtDateTime where only that will do, as for a
    // parameter of a procedure.
    Parameter(Variant of, std::optional<TnxFieldType> as = std::nullopt)
        : value(std::move(of)), type(as) {}
    [[nodiscard]] TnxSqlParamDesc Describe() const;

    Variant value;
    std::optional<TnxFieldType> type;
  };

  // One for each marker: {Variant(7), Variant(u"Jana")}, or any list that was made at run time.
  class Parameters {
   public:
    Parameters() = default;
    Parameters(std::initializer_list<Parameter> values) { Add(values); }
    template <std::ranges::input_range List>
    requires std::convertible_to<std::ranges::range_reference_t<const List>, Parameter> Parameters(
        const List& values) {
      Add(values);
    }

   private:
    friend class Query;
    void Add(const auto& values) {
      if constexpr (requires { std::ranges::size(values); })
        list_.reserve(std::ranges::size(values));
      for (const auto& value : values) AddOne(value);
    }
    void AddOne(const Parameter& value) { list_.push_back(value.Describe()); }
    TnxSqlParamList list_;
  };

  Query(TnxAbstractDatabase& database, std::string_view text);
  // Runs a text that is needed only once, with one call of the engine in place of three.
  static Query RunOnce(TnxAbstractDatabase& database, std::string_view text,
                       const Parameters& parameters = {});

  // Needs a value for each marker. A failure leaves no result.
  void Execute(const Parameters& parameters = {});

  // The next results are live where they can be: they are then views of the table itself.
  void AskForLiveResult() { open_mode_ = TnxOpenMode::omReadWrite; }

  [[nodiscard]] bool HasRows() const { return static_cast<bool>(cursor_); }
  // The columns that clients may see.
  [[nodiscard]] const std::vector<Column>& Columns() const { return columns_; }
  // Goes to the first row, and then to the next one. False behind the last one, and without a
  // result. Throws what has ended the reading too early, and then goes on behind the last row.
  [[nodiscard]] bool Next();
  [[nodiscard]] Variant Value(size_t column) const;

  // 0 where there are rows.
  [[nodiscard]] int32_t RowsAffected() const { return rows_affected_; }
  [[nodiscard]] int32_t RecordsRead() const { return records_read_; }
  // The log of a text that begins with #L+.
  [[nodiscard]] const std::vector<std::string>& Log() const { return log_; }

 private:
  Query() = default;
  void TakeResult(std::shared_ptr<TnxAbstractCursor> cursor);
  void ReadReply();
  void ReadBatch();
  [[nodiscard]] Bytes Take(size_t size);

  Opened<TnxAbstractStatement> statement_;
  Opened<TnxAbstractCursor> cursor_;
  TnxOpenMode open_mode_ = TnxOpenMode::omReadOnly;
  TnxMemoryStream reply_;    // keeps its memory for the next one
  bool has_values_ = false;  // the statement keeps those of the last run
  std::vector<Column> columns_;
  bool is_live_ = false;
  std::vector<std::byte> record_;  // of a live result
  TnxMemoryStream batch_;
  Bytes unread_;  // of the batch
  uint32_t record_length_ = 0;
  uint32_t rows_left_ = 0;
  bool at_end_ = false;                      // no batch comes behind this one
  std::optional<EnxBaseException> failure_;  // thrown behind its last row
  const std::byte* row_ = nullptr;           // the current one
  int32_t rows_affected_ = 0;
  int32_t records_read_ = 0;
  std::vector<std::string> log_;
};

// The message of an error, without the frames that it got on its way out of the engine.
std::string PlainMessage(const std::exception& error);

// A value of a column in full, and the same in every locale: 1995-03-15, 12:30:00.250, 1234.5,
// TRUE, bytes in hexadecimal digits. It isn't NULL.
std::string FullText(const Variant& value, TnxFieldType type);

}  // namespace nx
