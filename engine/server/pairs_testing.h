#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/interface/abstract_cursor.h"
#include "engine/server/server_testing.h"

namespace nx {

// A cursor on a table that BuildPairs made, used as a map. What fails is thrown.
class Pairs {
 public:
  using Map = std::map<int32_t, int32_t>;

  Pairs(TnxAbstractDatabase& database, std::string_view table,
        TnxShareMode share = TnxShareMode::smShared)
      : cursor_(OpenCursor(database, table, share)), record_(cursor_->RecordBufferAlloc()) {
    nxCheckErrorCode(cursor_->SwitchToIndex("ById", 0, false));
  }
  Pairs(const Pairs&) = delete;
  Pairs& operator=(const Pairs&) = delete;
  ~Pairs();

  TnxAbstractCursor* operator->() const { return cursor_.get(); }
  [[nodiscard]] TnxAbstractCursor* Cursor() const { return cursor_.get(); }

  std::optional<int32_t> Get(int32_t id);
  // Inserts or modifies.
  void Put(int32_t id, int32_t value);
  void Erase(int32_t id);
  // Row by row: those with IDs between the two, forward or backward.
  Map Walk(int32_t first = 0, int32_t last = INT32_MAX, bool forward = true);
  // All in one call.
  Map Batch();

  static int32_t ValueOf(const std::byte* record) { return Load<int32_t>(record + 4); }

 private:
  [[nodiscard]] std::vector<std::byte> Record(int32_t id, int32_t value = 0) const;

  const std::shared_ptr<TnxAbstractCursor> cursor_;
  std::vector<std::byte> record_;
};

}  // namespace nx
