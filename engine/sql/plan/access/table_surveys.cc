#include "engine/sql/plan/access/table_surveys.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/sql/condition/comparer.h"
#include "engine/sql/plan/access/costs.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/tree/context.h"
#include "engine/storage/rows/scratch_hash_table.h"

namespace nx {
namespace {

// Each hash has only one number, so there is nothing to compare.
bool AnyNumber(uint64_t /*number*/) { return true; }

// A column's text without its padding, as an index stores it.
Variant KeyText(const TnxSqlFieldProxy& column, const std::byte* record) {
  const Variant value = column.GetValueIn(record);
  return value.IsEmptyOrNull() ? value : Trimmed(value, column.GetDecimals() != 0);
}

}  // namespace

bool Survey::IsCurrent(const TnxSqlContext& context, const TnxSqlTableProxy& table) {
  if (watch_.NoticesChange(context, table)) current_ = false;
  return current_;
}

void Survey::Make(TnxSqlContext& context, const TnxSqlTableProxy& table,
                  FunctionRef<void(ScratchHashTable&)> fill) {
  current_ = false;
  std::shared_ptr<ScratchHashTable> numbers = numbers_.lock();
  if (numbers == nullptr) {
    numbers_ = numbers = std::make_shared<ScratchHashTable>(table.Database().Cache());
    context.KeepForRun(numbers);
  }
  numbers->Clear();
  fill(*numbers);
  current_ = true;
}

std::optional<uint64_t> Survey::Find(uint64_t hash) const {
  return numbers_.lock()->Find(hash, AnyNumber);
}

void StoredOrder::Sort(TnxSqlContext& context, TnxSqlTableProxy& table, std::span<RefNr> refs) {
  std::ranges::sort(refs);
  if (refs.empty() || RefBlock(refs.front()) == RefBlock(refs.back())) return;
  Learn(context, table);
  if (ascends_) return;
  // A block that others have added since the scan comes behind all known ones.
  std::vector<std::pair<uint64_t, RefNr>> ranked;
  for (const RefNr ref : refs)
    ranked.emplace_back(ranks_.Find(RefBlock(ref)).value_or(UINT64_MAX), ref);
  std::ranges::sort(ranked);
  std::ranges::transform(ranked, refs.begin(), [](const auto& one) { return one.second; });
}

void StoredOrder::Learn(TnxSqlContext& context, TnxSqlTableProxy& table) {
  if (ranks_.IsCurrent(context, table)) return;
  table.SetIndex({});
  ascends_ = true;
  ranks_.Make(context, table, [&](ScratchHashTable& ranks) {
    TnxBlockNumber last = 0;
    uint64_t count = 0;
    table.IterateRefNrs([&](std::span<const RefNr> refs) {
      for (const RefNr ref : refs) {
        if (RefBlock(ref) == last) continue;
        ascends_ = ascends_ && RefBlock(ref) > last;
        last = RefBlock(ref);
        ranks.FindOrAdd(last, count++, AnyNumber);
      }
    });
  });
}

AcceptedKeys EquivalentTexts::Evaluate(TnxSqlContext& context, KeyBounds& bounds) {
  AcceptedKeys keys = bounds.Evaluate(context);
  if (keys.unstorable.IsEmpty()) return keys;
  const Variant own = Find(context, *bounds.Key().column, bounds.Locale(), keys.unstorable);
  return {.interval = {.low = own, .high = own}, .nothing = own.IsNull()};
}

Variant EquivalentTexts::Find(TnxSqlContext& context, const TnxSqlFieldProxy& column,
                              const TnxLocaleDescriptor* locale, const Variant& text) {
  TnxSqlTableProxy& table = column.Table();
  const ValueOrder order(locale);
  if (!refs_.IsCurrent(context, table)) {
    // So far, each search has scanned the table. Now all of its texts could be hashed.
    if (!IsFarCheaper(1 + kCostOfKeptRow, ++misses_)) return {};
    misses_ = 0;
    table.ResetRange();
    refs_.Make(context, table, [&](ScratchHashTable& refs) {
      table.Iterate([&] {
        const Variant own = KeyText(column, table.record);
        if (!own.IsEmptyOrNull())
          refs.FindOrAdd(order.HashTextExactly(own.ToText()), static_cast<uint64_t>(table.ref),
                         AnyNumber);
        return true;
      });
    });
  }
  const std::optional<uint64_t> ref = refs_.Find(order.HashTextExactly(text.ToText()));
  if (!ref) return Variant::Null();
  if (!table.ReadRecordByRefNr(static_cast<RefNr>(*ref))) return {};
  const Variant own = KeyText(column, table.record);
  return !own.IsEmptyOrNull() && order.CompareVariantValues(own, text) == 0 ? own : Variant();
}

}  // namespace nx
