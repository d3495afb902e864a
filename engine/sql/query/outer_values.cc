#include "engine/sql/query/outer_values.h"

#include <algorithm>
#include <functional>
#include <string_view>
#include <utility>

#include "engine/server/cursor/table_change.h"
#include "engine/sql/tree/context.h"

namespace nx {
namespace {

constexpr size_t kFewestSlots = 16;
constexpr size_t kMostSlots = 4096;
// Longer values aren't remembered.
constexpr size_t kMostBytes = 200;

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

const Variant* KnownResults::Find(const TnxSqlContext& context, OuterValues::Columns columns) {
  if (!values_.Read(context, columns)) ++era_;
  if (!slots_.empty()) {
    const Slot& slot = SlotOfValues();
    if (slot.era == era_ && slot.values == values_.Now()) return &slot.result;
  }
  if (++misses_ > slots_.size() && slots_.size() < kMostSlots)
    slots_ = std::vector<Slot>(std::max(kFewestSlots, 4 * slots_.size()));
  return nullptr;
}

void KnownResults::Add(const Variant& result) {
  const bool long_text =
      result.GetKind() == Variant::Kind::kText && result.Text().size() > kMostBytes;
  if (long_text || values_.Now().size() > kMostBytes) return;
  SlotOfValues() = {era_, values_.Now(), result};
}

KnownResults::Slot& KnownResults::SlotOfValues() {
  const std::vector<std::byte>& values = values_.Now();
  const size_t hash =
      std::hash<std::string_view>()({reinterpret_cast<const char*>(values.data()), values.size()});
  return slots_[hash & (slots_.size() - 1)];
}

}  // namespace nx
