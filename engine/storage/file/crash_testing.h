#pragma once

#include <array>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {

// An engine from its start, where it recovers what the last one left, to its end. Its few tables
// hold random blocks. Nothing happens in the background, so the same seed gives the same steps.
class CrashEngine {
 public:
  using Random = std::mt19937_64;
  // The third table lies in a folder of its own.
  static constexpr const char* kFolders[] = {"/db/", "/far/"};

  struct Shape {
    static Shape Any(Random& random);

    size_t tables = 1;
    // Changed blocks leave memory before the commit, some of them for their place in the table.
    bool little_memory = false;
    size_t most_journals = 4;
    bool encrypted = false;
    bool long_names = false;  // which leave no room in a journal to say more of a commit
    std::string root{};       // stands before the folders
  };
  static Disk NewTables(const Shape& shape);

  explicit CrashEngine(Shape shape);

  // What the tables hold: for each one its used blocks, one behind the other.
  using State = std::vector<std::vector<std::byte>>;
  State Read(const TnxBaseTransaction* transaction = nullptr);
  // Returns nothing if the disk may have lost a block that isn't in memory.
  std::optional<State> TryRead();

  // Changes some blocks of the first tables, on several levels, and leaves the commit to the
  // caller. Without a count the seed chooses how many tables.
  std::unique_ptr<TestTransaction> Change(Random& random, bool fail_safe = true, size_t tables = 0);
  void RunTransaction(Random& random, bool fail_safe = true, size_t tables = 0) {
    Change(random, fail_safe, tables)->Commit();
  }

  [[nodiscard]] std::string Path(size_t table) const;
  void Close(size_t table) { tables_[table].reset(); }
  void Open(size_t table);
  // Closes all tables, and tries to open them until the disk lets it.
  void Reopen();

  [[nodiscard]] TnxBufferManager& Manager() { return manager_; }
  [[nodiscard]] TnxBaseTransactionMgr& Folder(size_t table) { return *folders_[table / 2]; }

 private:
  const Shape shape_;
  TnxBufferManager manager_{"/tmp"};
  std::vector<std::unique_ptr<TnxBaseTransactionMgr>> folders_;
  std::vector<std::unique_ptr<TestTable>> tables_;
};

inline size_t Pick(CrashEngine::Random& random, size_t count) { return random() % count; }

}  // namespace nx
