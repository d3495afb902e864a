#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/stream/stream.h"
#include "engine/interface/engine_extender.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/table/statement_tables.h"

namespace nx {

class TnxDataDictionary;
class TnxServerDatabase;
class TnxSqlStatement;

// A text or a procedure that is ready to run, with what it keeps from one run to the next. It
// belongs to the statement that has prepared it. Others may run it between that one's runs.
struct PreparedText {
  explicit PreparedText(const TnxSqlStatement& prepared_by) : owner(&prepared_by) {}

  // Called before a statement sets, uses or reads the values of the parameters. The owner finds its
  // own ones, whoever has run the text meanwhile.
  void BringValuesOf(const TnxSqlStatement& statement);
  [[nodiscard]] size_t ParameterCount() const {
    return block ? static_cast<size_t>(block->parameter_count) : context->parameters.size();
  }

  StatementTables tables;                  // ends last, since it knows the tables of the tree
  std::unique_ptr<TnxSqlContext> context;  // has the values of the parameters
  std::unique_ptr<TnxSqlBlock> block;      // null for a procedure
  const TnxSqlStatement* owner;            // only to compare
  std::optional<std::vector<TypedValue>> owner_values;  // while the context has other ones
  std::vector<TnxFieldType> fitting_types;  // of the parameters, in the last run that succeeded
  bool runs = false;
  // What the last result was described by, and the bytes that say so. They serve until the text is
  // bound anew.
  std::shared_ptr<const TnxDataDictionary> described;
  int32_t described_for = 0;  // the client's version
  TnxMemoryStream description;
};

// The texts that the statements of a database's clients have prepared. A client that sends such a
// text again, to be run once, needn't wait until it is parsed, bound and planned.
//
//   INSERT INTO grades VALUES (?, ?)     prepared by a program, which then sends this text with
//                                        each pair of values: one trip in place of two
//
// Belongs to its database, and is used inside the session.
class KnownTexts final : public TnxBaseEngineExtender {
 public:
  explicit KnownTexts(TnxServerDatabase& database);
  static KnownTexts& Of(TnxServerDatabase& database);

  // Knows the text as long as its owner does. Leaves out those that do more than read or change
  // rows, and those with switches or temporary tables.
  void Add(std::string_view text, const std::shared_ptr<PreparedText>& prepared);
  // Null if nobody has prepared the text, or if it runs.
  [[nodiscard]] std::shared_ptr<PreparedText> Find(std::string_view text);

  ErrorCode Notify(TnxEngineAction, bool, std::span<const std::any>) override {
    return ErrorCode::kSuccess;
  }

 private:
  TnxServerDatabase& database_;
  std::multimap<std::string, std::weak_ptr<PreparedText>, std::less<>> texts_;
};

}  // namespace nx
