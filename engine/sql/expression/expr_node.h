#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/value/field_types.h"
#include "engine/base/value/variant.h"
#include "engine/sql/tree/context.h"
#include "engine/sql/tree/node.h"
#include "engine/sql/tree/row_batch.h"

namespace nx {

class CodePage;
class Values;

// Room for a list of rows.
using RowList = std::array<RowNumber, kMostRows>;

// Returns the rows for which `passes` is true, and lists them in `room`. `rows` may be listed there
// too.
template <typename Passes>
RowSet KeepRows(RowSet rows, RowList& room, Passes passes) {
  size_t count = 0;
  for (const RowNumber row : rows) {
    room[count] = row;
    count += passes(row) ? 1 : 0;
  }
  return RowSet(room).first(count);
}

// Returns the rows that aren't among `some`, and lists them in `room` too.
RowSet WithoutRows(RowSet rows, RowSet some, RowList& room);

// Moves the tables of the batch to the row, and checks the deadline. For nodes that are evaluated
// row by row.
inline void StandOn(TnxSqlContext& context, const RowBatch& batch, RowNumber row) {
  constexpr size_t kStepsOfRow = 1024;
  context.CountSteps(kStepsOfRow);
  batch.StandOn(row);
}

// For how long a value stays what it is.
enum class Steadiness : uint8_t {
  kConstant,  // for ever: it follows from literals alone
  kRun,       // for one run of the context: parameters, variables and the time may take part
  kRow,       // it has to be found out each time
};

// A node that has a value: an expression, a condition, and whatever they are made of.
//
// It binds itself when it is first asked something, and keeps names, types and steady values until
// ClearBinding. Whoever changes a bound tree in another way than by Simplify calls that on it. All
// questions to one tree come with the same context.
//
// Many nodes only pass on the value of a child, as an expression of one term does. Such a node
// names that child in OnlyOperand, and gets all other answers from it unless it overrides them.
class TnxSqlExprNode : public TnxSqlNode {
 public:
  // The child whose value is this node's, unchanged; null when the node does something of its own.
  [[nodiscard]] virtual TnxSqlExprNode* OnlyOperand() const { return nullptr; }
  // The node of class T that this one is or comes down to: As<TnxSqlFieldRef>() is null unless the
  // whole expression is one name.
  template <typename T>
  [[nodiscard]] T* As() {
    for (TnxSqlExprNode* node = this; node != nullptr; node = node->OnlyOperand()) {
      if (auto* found = FastCast<T>(node)) return found;
    }
    return nullptr;
  }

  // Type and form of the value.

  // Throws when the operands don't go together. A value may be of another kind than its type says:
  // FLOOR of an integer is a double.
  TnxFieldType GetType(TnxSqlContext& context) {
    if (!type_) type_ = DetermineType(context);
    return *type_;
  }
  // The number of characters or digits. Asked anew each time, since a parameter's size changes with
  // its value.
  virtual int32_t GetSize(TnxSqlContext& context);
  // The digits behind the point. For a text, any number but 0 means that it is padded with blanks.
  virtual int32_t GetDecimals(TnxSqlContext& context);
  // The locale of a text, or null.
  virtual const TnxLocaleDescriptor* GetLocale(TnxSqlContext& context);
  // For a text: true if the code page has all letters that the value may have. A value that is cast
  // or assigned to an 8-bit type has only the letters of that type.
  virtual bool HasOnlyLettersOf(TnxSqlContext& context, const CodePage& page);
  // Throws the type mismatch unless the value may be assigned to, or compared with, this type.
  // Without an operand, the type must be the node's own.
  virtual void CheckResultType(TnxSqlContext& context, TnxFieldType expected);
  // The name of a result's column if the SQL text gives none.
  [[nodiscard]] virtual std::string GetDefaultColumnName(bool with_table) const;

  // The value.

  // The value for the tables' current rows. A steady value is computed only once.
  Variant GetValue(TnxSqlContext& context) {
    return computing_ != nullptr ? computing_->ComputeValue(context) : FindValue(context);
  }
  // Computes the values for these rows of a batch. May leave the batch's tables on any of the rows.
  // Throws what GetValue would throw for one of the rows, though not always for the first.
  void Evaluate(TnxSqlContext& context, const RowBatch& batch, RowSet rows, Values& values);
  // The value as the result of a condition.
  virtual TnxSqlTriState Test(TnxSqlContext& context);
  // Returns the rows for which Test is true: a list in `room`, or `rows` itself. Evaluates for each
  // row only what Test would evaluate, but may throw the error of a later row first.
  virtual RowSet Select(TnxSqlContext& context, const RowBatch& batch, RowSet rows, RowList& room);
  // Unlike GetValue, doesn't read BLOBs.
  virtual bool IsNull(TnxSqlContext& context);

  Steadiness GetSteadiness(TnxSqlContext& context) {
    if (!steadiness_) steadiness_ = DetermineSteadiness(context);
    return *steadiness_;
  }
  bool IsConstant(TnxSqlContext& context) {
    return GetSteadiness(context) == Steadiness::kConstant;
  }

  // Questions about the parts of the expression.

  // True if the expression has one value for a whole group of rows. With `strict`, literals don't
  // count as such.
  [[nodiscard]] virtual bool IsAggregate(bool strict) const;
  // True if this node itself holds a subquery that uses columns of a query around it.
  virtual bool IsCorrelated(TnxSqlContext& /*context*/) { return false; }
  // The column if the expression is nothing but a column; else null.
  virtual TnxSqlFieldProxy* GetFieldProxy(TnxSqlContext& context);

  // These three don't look into subqueries.
  bool ContainsAggregate();
  bool HasColumnReference(TnxSqlContext& context);
  bool HasCorrelatedSubquery(TnxSqlContext& context);
  // A stored function may have effects, so it is called only for the rows that need it. Expressions
  // with such a call can't be computed in batches.
  bool CallsStoredFunction(TnxSqlContext& context);

  bool DependsOnTable(TnxSqlContext& context, const TnxSqlTableProxy& table) override {
    TnxSqlExprNode* operand = OnlyOperand();
    return operand != nullptr ? operand->DependsOnTable(context, table)
                              : TnxSqlNode::DependsOnTable(context, table);
  }

  // True if the expression may fail for some values, since it contains a division, a CAST, a call
  // or a subquery. A condition before it may be there to keep those values away, and must still be
  // tested first.
  bool MayFail();

  // A class overrides SimplifyStep, so that each node above a change forgets what it has kept.
  bool Simplify(TnxSqlContext& context) final;
  void ClearBinding() override;

  // "Incompatible locales in expression:" and the node's text.
  [[noreturn]] void RaiseIncompatibleLocales() const;

 protected:
  // A class that has no OnlyOperand overrides this one.
  virtual TnxFieldType DetermineType(TnxSqlContext& context);
  // Called for a node without an OnlyOperand.
  virtual Variant ComputeValue(TnxSqlContext& context) = 0;
  // False if the context keeps the value.
  [[nodiscard]] virtual bool KeepsValue() const { return true; }
  // Called for values that change from row to row. Stands on each row and calls ComputeValue.
  virtual void ComputeValues(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                             Values& values);
  // The default is the steadiness of the least steady child.
  virtual Steadiness DetermineSteadiness(TnxSqlContext& context);
  virtual bool SimplifyStep(TnxSqlContext& context) { return TnxSqlNode::Simplify(context); }

  // HasOnlyLettersOf by type and locale alone.
  bool IsStoredIn(TnxSqlContext& context, const CodePage& page);
  // Forgets type, steadiness and value of this node alone.
  void Forget();
  // "Operator/operand mismatch", where the operator stood, and the node's text. If a date stood in
  // front of it, also how days are added.
  [[noreturn]] void RaiseOperatorMismatch(TextPosition where = {},
                                          TnxFieldType in_front = TnxFieldType::nxtByteArray) const;

 private:
  Variant FindValue(TnxSqlContext& context);

  std::optional<TnxFieldType> type_;
  std::optional<Steadiness> steadiness_;
  // The node that computes the value anew for each question: this one or, if it only passes on the
  // value of another one, that one. Null until that is known, and if the value is kept.
  TnxSqlExprNode* computing_ = nullptr;
  uint64_t value_run_ = 0;  // in which `value_` was computed; 0 when it wasn't
  Variant value_;
};

// The steadiness of the least steady value below the node. A subquery counts as kRow, since its
// result may be different each time.
Steadiness SteadinessOfChildren(TnxSqlContext& context, TnxSqlNode& node);

// Throws "Incompatible locales" unless texts of the two may be compared.
void CheckLocalesCompatible(const TnxLocaleDescriptor* a, const TnxLocaleDescriptor* b);

// The option NONSTRICTASSIGNMENT: truth values and integers may stand for each other.
bool NonStrictAssignment(TnxSqlContext& context);

}  // namespace nx
