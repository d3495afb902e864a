#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <memory>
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
#include "engine/interface/statement_parameters.h"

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

  using Parameter = ParameterValue;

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
        values_.reserve(std::ranges::size(values));
      for (const auto& value : values) values_.emplace_back(value);
    }
    std::vector<Parameter> values_;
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
  [[nodiscard]] std::span<const Column> Columns() const {
    return HasRows() ? columns_ : std::span<const Column>();
  }
  // Goes to the first row, and then to the next one. False behind the last one, and without a
  // result. Throws what has ended the reading too early, and then goes on behind the last row.
  [[nodiscard]] bool Next();
  [[nodiscard]] Variant Value(size_t column) const;  // throws without a current row

  // 0 where there are rows.
  [[nodiscard]] int32_t RowsAffected() const { return answer_.rows_affected; }
  [[nodiscard]] int32_t RecordsRead() const { return answer_.records_read; }
  // The log of a text that begins with #L+.
  [[nodiscard]] const std::vector<std::string>& Log() const { return answer_.log; }

 private:
  Query() = default;
  // The rows of the answer.
  void TakeRows();
  void ReadBatch();
  [[nodiscard]] Bytes Take(size_t size);

  Opened<TnxAbstractStatement> statement_;
  Opened<TnxAbstractCursor> cursor_;
  TnxOpenMode open_mode_ = TnxOpenMode::omReadOnly;
  StatementAnswer answer_;
  // Mostly the rows of the next run have the same description, and so the same columns.
  std::shared_ptr<const TnxBaseTableDescriptor> description_;
  std::vector<Column> columns_;
  std::vector<std::byte> record_;  // of a live result
  TnxMemoryStream batch_;
  Bytes unread_;  // of the batch
  uint32_t record_length_ = 0;
  uint32_t rows_left_ = 0;
  bool at_end_ = false;                      // no batch comes behind this one
  std::optional<EnxBaseException> failure_;  // thrown behind its last row
  const std::byte* row_ = nullptr;           // the current one
};

// The message of an error, without the frames that it got on its way out of the engine.
std::string PlainMessage(const std::exception& error);

// A value of a column in full, and the same in every locale: 1995-03-15, 12:30:00.250, 1234.5,
// TRUE, bytes in hexadecimal digits. It isn't NULL.
std::string FullText(const Variant& value, TnxFieldType type);

}  // namespace nx
