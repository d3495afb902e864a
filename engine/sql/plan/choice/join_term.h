#pragma once

#include <span>
#include <vector>

#include "engine/sql/plan/access/key_relation.h"
#include "engine/sql/plan/access/row_filter.h"

namespace nx {

// A term of a join's condition, with what planning needs to know about its factors. A table
// is known by its place in the list that the constructor got.
class JoinTerm {
 public:
  using Places = std::vector<size_t>;
  struct Factor {
    TnxSqlCondFactor* factor;
    Places tables;  // that it names, each of them once
    bool varies;    // its result may depend on the row for which a repeated query runs
    // Whether testing it for some rows can't fail and costs little; unknown until that is asked.
    mutable std::optional<bool> harmless = std::nullopt;

    bool CanBeTried(TnxSqlContext& context) const;
  };
  // What a factor says about one column. An equality of two columns says something about both.
  struct Key : KeyFactor {
    const Factor* source;

    [[nodiscard]] bool NamesOther() const { return source->tables.size() > 1; }
    [[nodiscard]] bool EqualsOther() const {
      return operation == SqlOperator::kEqual && NamesOther();
    }
    // True if the other side comes from an outer row, be it one of the join or the row around a
    // repeated query.
    [[nodiscard]] bool NamesOuterRow() const { return NamesOther() || source->varies; }
  };
  using Keys = std::vector<Key>;
  // An equality by which outer rows find their partners without an index of the table. For
  // "UPPER(p.name) = UPPER(t.name)", a hash of UPPER(p.name) does it.
  struct Hashed {
    const Factor* source;
    const TnxSqlFieldProxy* column;  // of the table
  };
  struct Table {
    TnxSqlTableProxy* proxy;
    Keys keys = {};    // in the order of the factors
    Factors own = {};  // that name no other table and don't vary
    std::vector<Hashed> hashed = {};

    [[nodiscard]] bool DependsOnOther(const TnxSqlKeyRelation& relation) const;
  };

  // `repeated` means that the query runs again for each row of another one.
  JoinTerm(TnxSqlContext& context, std::span<TnxSqlTableProxy* const> proxies, const Factors& term,
           bool repeated = false);
  JoinTerm(const JoinTerm&) = delete;
  JoinTerm(JoinTerm&&) = default;
  JoinTerm& operator=(const JoinTerm&) = delete;
  JoinTerm& operator=(JoinTerm&&) = default;
  ~JoinTerm() = default;

  std::vector<Factor> factors;
  std::vector<Table> tables;
  bool repeated;

 private:
  void AddHashed(TnxSqlContext& context, const Factor& factor);
};

}  // namespace nx
