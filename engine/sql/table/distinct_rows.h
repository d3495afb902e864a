#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace nx {

class TnxSqlTableProxy;

// Tells the rows of a table that it meets for the first time from their repetitions. Values are
// compared without a locale, and null equals null.
//
// When its memory is used up it remembers no further rows but the last one, so that it still finds
// all repetitions among sorted rows. The table outlives it.
class DistinctRows {
 public:
  DistinctRows(const TnxSqlTableProxy& table, size_t most_bytes)
      : table_(table), most_bytes_(most_bytes) {}

  bool IsNew(const std::byte* record);
  // It may have called a row new twice, unless equal rows came together.
  [[nodiscard]] bool HasForgotten() const { return has_forgotten_; }

  // The rows that it remembers are numbered from 0, in the order in which it met them. This is the
  // number of the one that IsNew saw last.
  [[nodiscard]] uint32_t LastNumber() const { return last_number_; }
  // For a row of a table whose columns are stored alike. Remembers nothing.
  std::optional<uint32_t> NumberOf(const TnxSqlTableProxy& table, const std::byte* record);

  // In bytes.
  [[nodiscard]] size_t Memory() const { return identities_.size() + slots_.size() * sizeof(Slot); }
  void Clear();

 private:
  struct Slot {
    uint32_t hash = 0;
    uint32_t size = 0;  // 0 when the slot is free
    size_t offset = 0;  // in `identities_`
    uint32_t number = 0;
  };

  Slot& Find(std::string_view identity, uint32_t hash);
  void Grow();

  const TnxSqlTableProxy& table_;
  size_t most_bytes_;
  bool has_forgotten_ = false;
  std::string current_;
  std::string last_;
  std::string identities_;
  std::vector<Slot> slots_ = std::vector<Slot>(16);  // a power of two, at most half of them in use
  uint32_t count_ = 0;
  uint32_t last_number_ = 0;
};

}  // namespace nx
