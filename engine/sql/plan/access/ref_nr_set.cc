#include "engine/sql/plan/access/ref_nr_set.h"

#include "engine/base/thread/thread_context.h"
#include "engine/storage/rows/scratch_hash_table.h"
#include "engine/storage/rows/sort_engine.h"

namespace nx {
namespace {

constexpr RefNr kPrime = 16381;

// A reference number is its own hash, so an equal hash needs no comparison.
bool Any(uint64_t /*place*/) { return true; }

// The order of rows that hold a reference number, followed by its remainder.
RowOrder ByRemainder() {
  const FieldSlot slot{{.type = TnxFieldType::nxtWord16, .length = 2}, sizeof(RefNr)};
  RowOrder order;
  order.Add(slot, MakeSegmentOrder(slot.shape),
            /*nulls_last=*/false);
  return order;
}

}  // namespace

struct TnxSqlRefNrSet::Members {
  explicit Members(BlockCache& cache) : refs(cache), hashed(cache) {}

  ScratchArray<RefNr> refs;  // as they came
  ScratchHashTable hashed;
};

TnxSqlRefNrSet::TnxSqlRefNrSet(BlockCache& cache) : members_(std::make_unique<Members>(cache)) {}
TnxSqlRefNrSet::TnxSqlRefNrSet(TnxSqlRefNrSet&&) noexcept = default;
TnxSqlRefNrSet::~TnxSqlRefNrSet() = default;

void TnxSqlRefNrSet::Add(RefNr ref) {
  if (!members_->hashed.FindOrAdd(static_cast<uint64_t>(ref), 0, Any)) members_->refs.Append(ref);
}

bool TnxSqlRefNrSet::Contains(RefNr ref) const {
  return members_->hashed.Find(static_cast<uint64_t>(ref), Any).has_value();
}

void TnxSqlRefNrSet::UnionWith(const TnxSqlRefNrSet& other) {
  other.ForEach([this](RefNr ref) {
    Add(ref);
    return true;
  });
}

void TnxSqlRefNrSet::Filter(const TnxSqlRefNrSet& other, bool remove_contained) {
  ScratchArray<RefNr>& refs = members_->refs;
  TnxSqlRefNrSet kept(refs.Cache());
  TimeoutPace pace;
  for (uint64_t i = 0; i < refs.Count(); ++i, pace.Step()) {
    if (const RefNr ref = refs.Get(i); other.Contains(ref) != remove_contained) kept.Add(ref);
  }
  members_ = std::move(kept.members_);
}

void TnxSqlRefNrSet::ForEach(FunctionRef<bool(RefNr)> visit) const {
  static const RowOrder kOrder = ByRemainder();
  ScratchArray<RefNr>& refs = members_->refs;
  RowStore rows(refs.Cache(), sizeof(RefNr) + sizeof(uint16_t));
  TimeoutPace pace;
  for (uint64_t left = refs.Count(); left > 0; --left, pace.Step()) {
    const RefNr ref = refs.Get(left - 1);
    std::byte* const row = rows.Append();
    Store<RefNr>(row, ref);
    Store<uint16_t>(row + sizeof(RefNr), static_cast<uint16_t>(ref % kPrime));
  }
  TnxMergeSortEngine(kOrder).Sort(rows);
  RowStore::Reader reader(rows);
  for (uint32_t row = 0; row < rows.Count() && visit(Load<RefNr>(reader.Row(row))); ++row)
    pace.Step();
}

}  // namespace nx
