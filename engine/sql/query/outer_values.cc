#include "engine/sql/query/outer_values.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <utility>

#include "engine/server/cursor/table_change.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/tree/context.h"
#include "engine/sql/value/value_order.h"

namespace nx {
namespace {

constexpr size_t kFewestSlots = 16;
constexpr size_t kMostSlots = 1 << 18;
// Longer values and results aren't remembered.
constexpr size_t kMostBytes = 600;

}  // namespace

bool OuterValues::Read(const TnxSqlContext& context, Columns columns) {
  const auto renew = [](uint64_t& known, uint64_t now) { return std::exchange(known, now) == now; };
  const bool same_run = renew(run_, context.Run());
  now_.clear();
  if (columns.empty()) return same_run;
  const bool same_tables = renew(own_changes_, TableChange::CountOfThread());
  for (const TnxSqlFieldProxy* column : columns) {
    now_.push_back(std::byte{column->IsNull()});
    if (column->IsNull()) continue;
    const auto value = column->Slot().Value(column->Row().record);
    now_.insert(now_.end(), value.begin(), value.end());
  }
  return same_run && same_tables;
}

bool OuterValues::AreSame(const TnxSqlContext& context, Columns columns) {
  before_.swap(now_);
  return Read(context, columns) && before_ == now_;
}

const Variant* KnownResults::Find(TnxSqlContext& context, OuterValues::Columns columns) {
  if (!values_.Read(context, columns)) ++era_;
  if (kept_.expired()) {
    known_ = nullptr;
    misses_ = 0;
  } else {
    const Slot& slot = SlotOfValues();
    if (slot.era == era_ && slot.values == values_.Now()) return &slot.result;
  }
  if (++misses_ > (known_ != nullptr ? known_->slots.size() : 0)) Grow(context);
  return nullptr;
}

void KnownResults::Add(const Variant& result) {
  Slot& slot = SlotOfValues();
  const uint64_t before = slot.values.size() + ContentBytes(slot.result);
  const uint64_t bytes = values_.Now().size() + ContentBytes(result);
  if (bytes > kMostBytes || !known_->share.Reserve(known_->bytes - before + bytes)) return;
  known_->bytes += bytes - before;
  slot = {era_, values_.Now(), result};
}

void KnownResults::Grow(TnxSqlContext& context) {
  if (known_ == nullptr) {
    const auto slots = std::make_shared<Slots>(context.Database().Cache());
    context.KeepForRun(slots);
    kept_ = slots;
    known_ = &*slots;
  }
  const size_t count = std::max(kFewestSlots, 4 * known_->slots.size());
  const bool fits = known_->share.Reserve(count * sizeof(Slot)) || count == kFewestSlots;
  if (!fits || count > kMostSlots) {
    misses_ = 0;
    return;
  }
  known_->bytes = count * sizeof(Slot);
  known_->slots = LargeVector<Slot>(count);
}

KnownResults::Slot& KnownResults::SlotOfValues() const {
  const std::vector<std::byte>& values = values_.Now();
  const size_t hash =
      std::hash<std::string_view>()({reinterpret_cast<const char*>(values.data()), values.size()});
  return known_->slots[hash & (known_->slots.size() - 1)];
}

}  // namespace nx
