#pragma once

#include <memory>

#include "engine/storage/index/index_engine.h"

namespace nx {

// Keys of which only the first characters of a text count, in an index that orders texts by a
// locale. Keys that begin alike needn't stand together there: in Czech, "Hájek" stands between
// "Habr" and "Halas". So a search for "Há" goes from `first` to `last`, and skips the others.
struct ScatteredKeys {
  using Pointer = std::shared_ptr<const ScatteredKeys>;

  // For a key with a partial length. Null if all keys that begin like it stand together. Returns
  // `known` if that is for the same key; it may be null.
  static Pointer Find(const TnxBaseKeyEngine& keys, const TnxRangeInfo& wanted,
                      const Pointer& known);

  // -1 for a key that belongs before those that begin like the wanted one, 1 for one that belongs
  // behind them, 0 for one of them.
  [[nodiscard]] int SideOf(const std::byte* key, const TnxBaseKeyEngine& keys) const;

  TnxRangeInfo wanted;
  TnxRangeInfo text;  // the wanted characters as a whole text
  TnxRangeInfo first;
  TnxRangeInfo last;
};

}  // namespace nx
