#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/server/cursor/table_cursor.h"
#include "engine/server/session/server_database.h"
#include "engine/server/table/table_use.h"

namespace nx {

// A table that a task has open in a private database. The task works on its engines; the cursor
// keeps others out, and serves BLOBs and validations.
class TaskTable {
 public:
  TaskTable(TnxServerDatabase& database, std::string_view name, std::string_view password,
            TnxOpenMode open_mode, TnxShareMode share_mode = TnxShareMode::smExclusive);
  // The table inside this one at a path like ":Lines:Notes".
  [[nodiscard]] TaskTable Inner(std::string_view path) const;

  [[nodiscard]] TnxServerDatabase& Database() const { return *database_; }
  [[nodiscard]] TnxServerTableCursor& Cursor() const { return *cursor_; }
  [[nodiscard]] TnxServerBaseTable& Table() const { return Use().Table(); }
  [[nodiscard]] TnxServerRootTable& Root() const { return Use().Root(); }

  // In the database's transaction; reading also works without one.
  [[nodiscard]] ContentLock Lock(ContentUse what) const {
    return {Use(), database_->Transaction(), what};
  }
  [[nodiscard]] uint32_t RecordCount() const;
  // 0 without a counter; setting one that isn't there does nothing.
  [[nodiscard]] uint32_t Counter() const;
  void SetCounter(uint32_t value) const;

  // All that clients have stored.
  enum class Damaged { kRefuse, kSkip };
  void CopyStreamsFrom(const TaskTable& source, Damaged damaged) const;

 private:
  TaskTable(TnxServerDatabase& database, const CursorRequest& request);
  [[nodiscard]] TableUse& Use() const { return cursor_->Use(); }

  TnxServerDatabase* database_;
  Owned<TnxServerTableCursor> cursor_;
};

// A table with the same fields, and the same tables inside, that takes any record. What was
// encrypted stays so.
std::unique_ptr<TnxDataDictionary> OnlyFieldsOf(const TnxDataDictionary& dictionary);

// A table that was made for a task, and is deleted again unless it is kept. Its cursors end first.
class BuiltTable {
 public:
  // With the scope and the password of `like`.
  BuiltTable(TnxServerDatabase& database, std::string_view name, bool overwrite,
             const TnxDataDictionary& dictionary, const TnxServerRootTable& like);
  BuiltTable(const BuiltTable&) = delete;
  BuiltTable& operator=(const BuiltTable&) = delete;
  ~BuiltTable();

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] const std::string& Password() const { return password_; }
  // Opens the new table so that it can be filled.
  [[nodiscard]] TaskTable Open() const {
    return {database_, name_, password_, TnxOpenMode::omReadWrite};
  }
  void Keep() { kept_ = true; }

 private:
  TnxServerDatabase& database_;
  std::string name_;
  std::string password_;
  bool kept_ = false;
};

}  // namespace nx
