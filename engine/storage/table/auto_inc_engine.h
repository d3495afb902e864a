#pragma once

#include <cstdint>
#include <memory>

#include "engine/storage/table/sub_engine.h"

namespace nx {

// The counter of a table's auto-increment field: the last value handed out, in a header section of
// the file that the descriptor names.
class TnxSimpleAutoIncEngine final : public TnxBaseSubEngine {
 public:
  static void CheckValidDescriptor(const TnxBaseAutoIncDescriptor& descriptor);

  static std::unique_ptr<TnxSimpleAutoIncEngine> CreateEngine(
      const TnxBaseAutoIncDescriptor& descriptor, BlockAccessList files,
      TnxBaseTransaction& transaction);
  static std::unique_ptr<TnxSimpleAutoIncEngine> OpenEngine(
      const TnxBaseAutoIncDescriptor& descriptor, BlockAccessList files,
      const TnxBaseTransaction* transaction = nullptr);
  // For CreateEngine and OpenEngine.
  TnxSimpleAutoIncEngine(const TnxBaseAutoIncDescriptor& descriptor, TnxBlockAccess& file,
                         uint16_t section);

  // Throws kMaximumCheckFailed when no value is left.
  uint32_t NextAutoIncValue(TnxBaseTransaction& transaction);
  [[nodiscard]] uint32_t ReadAutoIncValue(const TnxBaseTransaction* transaction) const;
  // Counting goes on from this value.
  void SetAutoIncValue(TnxBaseTransaction& transaction, uint32_t value);

 private:
  TnxBlockAccess& file_;
  uint32_t initial_value_ = 1;
  uint32_t step_ = 1;
  uint16_t header_section_;
};

}  // namespace nx
