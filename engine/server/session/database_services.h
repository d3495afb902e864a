#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "engine/interface/abstract_database.h"

namespace nx {

class TableUse;
class TnxServerDatabase;

// What a database asks of the folders above its own.

// A cursor of this process, as its database sees it. All of these throw.
class InxTableCursor {
 public:
  // Null for a cursor that has no table.
  [[nodiscard]] virtual TableUse* UsedTable() const = 0;
  virtual void stcAddIndex(const TnxIndexDescriptor& index, bool new_default) = 0;
  virtual void stcDropIndex(std::string_view index_name, int32_t index_id) = 0;

 protected:
  ~InxTableCursor() = default;
};

// Prepares the long operations on a table and starts their threads. Called in the database's
// session, with names that the database has checked. Also tells the extenders. All of these throw.
class InxTableTasks {
 public:
  using Task = TnxAbstractDatabase::Task;
  struct Table {
    TnxServerDatabase& database;
    std::string_view name;
    std::string_view password;
  };

  virtual Task Pack(const Table& table) const = 0;
  virtual Task Backup(const Table& table, TnxAbstractDatabase& target) const = 0;
  virtual Task RebuildIndex(const Table& table, std::string_view index_name,
                            int32_t index_id) const = 0;
  virtual Task Restructure(const Table& table, const TnxDataDictionary& dictionary,
                           const TnxTableMapperDescriptor& mapper) const = 0;
  virtual Task Recover(const Table& table) const = 0;
  virtual Task VerifyChecksum(const Table& table, bool raw, bool force_recheck) const = 0;

 protected:
  ~InxTableTasks() = default;
};

// Filled by RegisterServerClasses, then only read.
struct DatabaseServices {
  static DatabaseServices& Instance();

  // The cursor is an InxTableCursor too.
  std::shared_ptr<TnxAbstractCursor> (*make_cursor)(TnxServerDatabase& database,
                                                    std::unique_ptr<TableUse> use,
                                                    uint32_t timeout) = nullptr;
  const InxTableTasks* tasks = nullptr;
};

}  // namespace nx
