#pragma once

#include <map>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "engine/server/table/server_root_table.h"
#include "engine/server/table/server_transaction.h"

namespace nx {

// Random rows in a table with indices of every shape. Its engines are kept in step as cursors do
// it.
class RandomRows {
 public:
  struct Engines {
    std::string_view records = "Static";
    std::string_view compression = "Null";  // of variable records
    std::string_view blobs = "nx1xDefault";
    TnxBlockSize block_size = TnxBlockSize::nxbs4k;
  };
  static void Describe(const Engines& engines, TnxDataDictionary& dictionary);

  struct Row {
    std::string record;
    std::string text;  // of its BLOB
    friend bool operator==(const Row&, const Row&) = default;
  };
  using Rows = std::map<RefNr, Row>;

  // The table is open and holds the rows.
  RandomRows(TnxServerRootTable& table, std::mt19937& random) : table_(table), random_(random) {}

  // These change the table and the rows alike, or neither where an index refuses the new keys.
  void Insert(TnxBaseTransaction& transaction, Rows& rows);
  void Update(TnxBaseTransaction& transaction, Rows& rows);
  void Delete(TnxBaseTransaction& transaction, Rows& rows);

  [[nodiscard]] Rows Read(const TnxBaseTransaction* transaction) const;
  // Every index has these rows in its order, whichever way it is asked.
  void CompareIndices(const TnxBaseTransaction* transaction, const Rows& rows);

 private:
  using Record = std::vector<std::byte>;

  uint32_t Pick(size_t bound) { return static_cast<uint32_t>(random_() % bound); }
  Rows::iterator PickOne(Rows& rows) {
    return rows.empty() ? rows.end() : std::next(rows.begin(), Pick(rows.size()));
  }
  Record RandomRecord(RefNr blob);
  std::string RandomText();

  template <typename Change>
  bool InLevel(TnxBaseTransaction& transaction, Change change);
  [[nodiscard]] bool Fits(const Record& record, RefNr ref, const Rows& rows) const;

  TnxServerRootTable& table_;
  std::mt19937& random_;
};

}  // namespace nx
