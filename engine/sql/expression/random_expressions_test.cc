// Random expressions and conditions over rows full of NULLs and limits. The engine has to agree
// with their plain meaning in all the ways in which it comes to a tree and evaluates it.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "engine/base/value/date_time.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/expression/expression_writer_testing.h"
#include "engine/sql/host/sql_testing.h"
#include "engine/sql/register_classes.h"
#include "engine/sql/table/field_proxy.h"
#include "engine/sql/table/proxy_testing.h"
#include "engine/sql/tree/parse.h"
#include "engine/sql/value/type_rules.h"

namespace nx::plain {
namespace {

// Tells the kinds apart, but not the widths of integers.
std::string Shown(const Variant& value) {
  if (value.IsNull()) return "NULL";
  if (IsDouble(value)) return fmt::format("double {}", value.Get<double>() + 0.0);
  if (IsMoney(value)) return fmt::format("money {}", Scaled(value));
  return fmt::format(fmt::runtime(value.GetKind() == Kind::kText ? "'{}'" : "{}"),
                     ToUtf8(value.ToText()));
}

const std::string kRefused = "refused";

std::string Outcome(FunctionRef<Variant()> evaluate) {
  try {
    return Shown(evaluate());
  } catch (const Refused&) {
    return kRefused;
  } catch (const EnxBaseException& error) {
    const std::string_view text = error.what();
    const bool expected = error.Code() == ErrorCode::kNumberOutOfRange ||
                          text.find("Division by 0") != text.npos ||
                          text.find("INTEGER range") != text.npos;
    return expected ? kRefused : error.what();
  }
}

Variant ForEngine(TnxFieldType type, const Variant& value) {
  if (value.IsNull() || !IsDateTimeFieldType(type)) return value;
  const std::u16string text = ToUtf16(MomentText(type, value));
  return Variant(*(type == nxtDate   ? nxSqlDateToDate(text)
                   : type == nxtTime ? nxSqlTimeToTime(text)
                                     : nxSqlTimestampToDateTime(text)));
}

// Stands above a condition in place of a statement.
class Scope final : public TnxSqlNode {
 public:
  explicit Scope(TnxSqlTableProxy& table) : table_(table) {}

  [[nodiscard]] std::string_view ClassName() const override { return "Scope"; }
  NodeMembers Members() override { return {condition}; }
  void Print(SqlText& sql) const override { sql << condition; }
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& /*context*/, ColumnQuestion& question) override {
    return table_.FieldByName(question.column);
  }

  Child<TnxSqlCondExp> condition{this};

 private:
  TnxSqlTableProxy& table_;
};

// In turn as it is parsed, copied, stored and loaded, and printed and parsed again.
std::unique_ptr<TnxSqlNode> TreeOf(const Piece& piece, uint32_t turn) {
  std::unique_ptr<TnxSqlNode> tree = ParseSqlCondition(piece.sql);
  switch (turn % 4) {
    case 0:
      return tree;
    case 1:
      return tree->Clone();
    case 2:
      return Loaded(Stored(*tree));
    default:
      return ParseSqlCondition(tree->GetSqlText());
  }
}

// A number from the environment variable NX_RANDOM_EXPRESSIONS asks for a longer run.
uint32_t Rounds() {
  const char* wanted = std::getenv("NX_RANDOM_EXPRESSIONS");
  return wanted != nullptr ? static_cast<uint32_t>(std::stoul(wanted)) : 1200;
}

class RandomExpressionsTest : public ProxyTest {
 protected:
  RandomExpressionsTest() {
    RegisterSqlClasses();
    std::vector<TnxSqlColumnDef> definitions;
    for (const Column& column : kColumns) definitions.push_back(column.definition);
    table_ = Result(definitions);
    for (Writer dice(0); rows_.size() < 40;) {
      std::byte* record = records_.emplace_back(table_->RecordLength()).data();
      Row& row = rows_.emplace_back();
      for (const Column& column : kColumns) {
        row.push_back(dice.Below(5) == 0 ? kNull : dice.OneOf(column.values));
        table_->Fields()[row.size() - 1].SetValueIn(record,
                                                    ForEngine(column.definition.type, row.back()));
      }
    }
  }

  // One row after the other; then in a batch of the rows that raise nothing, and in one of all.
  void Check(const Piece& piece, std::unique_ptr<TnxSqlNode> tree, bool condition) {
    WithBatch(std::move(tree), [&](TnxSqlCondExp& node, const RowBatch& batch) {
      std::vector<std::string> expected;
      std::vector<RowNumber> sound;
      for (const RowNumber row : batch.Rows()) {
        expected.push_back(Outcome([&] { return piece.value(rows_[row]); }));
        if (expected[row] != kRefused) sound.push_back(row);
        batch.StandOn(row);
        ASSERT_EQ(Outcome([&] { return condition ? TruthOf(node) : node.GetValue(context_); }),
                  expected[row])
            << piece.sql << ", row " << row;
      }
      const std::vector<Variant> values = InBatch(node, batch, sound, condition);
      for (const RowNumber row : sound) {
        const Variant value = piece.value(rows_[row]);
        ASSERT_EQ(Shown(values[row]), condition ? Shown(Variant(Is(value, true))) : expected[row])
            << piece.sql << ", row " << row << " of a batch";
      }
      EXPECT_EQ(
          Outcome([&] { return InBatch(node, batch, batch.Rows(), condition)[0]; }) == kRefused,
          sound.size() < batch.count)
          << piece.sql;
    });
  }

  // It takes the same rows. Its parts come in another order, and so may raise for other rows.
  void CheckSimplified(const Piece& piece) {
    WithBatch(ParseSqlCondition(piece.sql), [&](TnxSqlCondExp& node, const RowBatch& batch) {
      while (node.Simplify(context_)) {
      }
      for (const RowNumber row : batch.Rows()) {
        const auto wanted = Outcome([&] { return Variant(Is(piece.value(rows_[row]), true)); });
        const auto found = Outcome([&] { return InBatch(node, batch, {&row, 1}, true)[row]; });
        ASSERT_TRUE(found == wanted || found == kRefused || wanted == kRefused)
            << piece.sql << " as " << node.GetSqlText() << ", row " << row << ": " << found;
      }
    });
  }

 private:
  void WithBatch(std::unique_ptr<TnxSqlNode> tree,
                 FunctionRef<void(TnxSqlCondExp&, const RowBatch&)> check) {
    Scope scope(*table_);
    scope.condition = TakeAs<TnxSqlCondExp>(tree);
    std::vector<const std::byte*> records;
    for (const auto& record : records_) records.push_back(record.data());
    const std::vector<RefNr> refs(records.size());
    const RowBatch::Source source{table_.get(), records.data(), refs.data()};
    check(*scope.condition, {{&source, 1}, static_cast<uint32_t>(records.size())});
  }

  Variant TruthOf(TnxSqlCondExp& node) {
    const TnxSqlTriState truth = node.Test(context_);
    return truth == TnxSqlTriState::kUnknown ? kNull : Variant(truth == TnxSqlTriState::kTrue);
  }

  // By the row's number; of a condition, whether it takes the row.
  std::vector<Variant> InBatch(TnxSqlCondExp& node, const RowBatch& batch, RowSet rows,
                               bool condition) {
    std::vector<Variant> results(batch.count, Variant(false));
    if (condition) {
      RowList room;
      for (const RowNumber row : node.Select(context_, batch, rows, room))
        results[row] = Variant(true);
    } else {
      Values values;
      node.Evaluate(context_, batch, rows, values);
      for (const RowNumber row : rows) results[row] = values.At(row);
    }
    return results;
  }

  TnxSqlContext context_{&database_, nullptr};
  std::unique_ptr<TnxSqlTableProxy> table_;
  std::vector<Row> rows_;
  std::vector<std::vector<std::byte>> records_;  // the same rows
};

TEST_F(RandomExpressionsTest, ValuesAreThoseOfTheReference) {
  for (uint32_t seed = 0; seed < Rounds() && !HasFailure(); ++seed) {
    Writer writer(seed);
    const int depth = 1 + static_cast<int>(seed % 3);
    const Piece value = seed % 5 == 0 ? writer.String(depth) : writer.Number(depth);
    Check(value, TreeOf(value, seed), /*condition=*/false);
  }
}

TEST_F(RandomExpressionsTest, TruthsAreThoseOfTheReference) {
  for (uint32_t seed = 0; seed < Rounds() && !HasFailure(); ++seed) {
    Writer writer(seed);
    const Piece condition = writer.Condition(static_cast<int>(seed % 3));
    Check(condition, TreeOf(condition, seed), /*condition=*/true);
    if (!writer.has_not_before_nested_brackets) CheckSimplified(condition);
  }
}

}  // namespace
}  // namespace nx::plain
