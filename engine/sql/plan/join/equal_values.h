#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/sql/plan/access/key_bounds.h"
#include "engine/sql/plan/access/table_surveys.h"
#include "engine/sql/plan/join/buffered_rows.h"

namespace nx {

// Finds the kept rows of a table whose columns equal calculated values, as in b.v = a.v + 1.
class EqualValues {
 public:
  explicit EqualValues(TnxSqlTableProxy& table);

  // Adds an equality, unless a hash might find other rows than an index on the column.
  void Add(TnxSqlContext& context, const KeyFactor& key);
  void Clear();
  // The key for the BufferedRows.
  [[nodiscard]] const JoinKey& Key() const { return key_; }

  // Evaluates the values for the rows on which all other tables stand. Gives the numbers of the
  // kept rows that may have them, until `take` returns false.
  template <typename Take>
  bool Probe(TnxSqlContext& context, const BufferedRows& kept, Take take) {
    switch (Evaluate(context)) {
      case Wanted::kNothing:
        return true;
      case Wanted::kOneKey:
        break;
      case Wanted::kUnknown:
        for (uint32_t number = 0; number < kept.Count(); ++number) {
          if (!take(number)) return false;
        }
        return true;
    }
    const std::byte* const record = wanted_.data();
    const RefNr no_ref = 0;
    const RowBatch::Source source{&table_, &record, &no_ref};
    const auto has_enough = [&](RowNumber, uint32_t number) { return !take(number); };
    FoundRows ended;
    kept.FindAny({{&source, 1}, 1}, FirstRows(1), has_enough, ended);
    return !ended[0];
  }

 private:
  enum class Wanted : uint8_t { kNothing, kOneKey, kUnknown };
  Wanted Evaluate(TnxSqlContext& context);

  TnxSqlTableProxy& table_;
  std::vector<KeyBounds> bounds_;                  // one for each equality
  std::vector<EquivalentTexts> equivalent_texts_;  // the same
  JoinKey key_;                                    // compares kept rows with `wanted_`
  std::vector<std::byte> wanted_;  // a record of the table that has the calculated values
};

}  // namespace nx
