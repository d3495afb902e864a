#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/server/task/task_progress.h"
#include "engine/server/task/task_table.h"

namespace nx {

// Saves what can be read of a damaged table, block by block, trusting none of its chains, counts or
// indices, and changing nothing in it.
//
// A record that is whole and meets the table's keys and conditions goes to the table
// "<name>_Recovered". Any other one goes to "<name>_Failed", which has nothing but the fields, with
// those of its BLOBs that can be read. After a failure both are empty.
class TableRecovery final : public TaskWork {
 public:
  // `source` is open in `database`, exclusively.
  TableRecovery(Owned<TnxServerDatabase> database, TaskTable source);

  // In blocks.
  [[nodiscard]] uint32_t Total() const override;
  void Execute(TaskProgress& progress) override;

 private:
  // A table, or one inside it.
  struct Node {
    TaskTable source;
    TaskTable recovered;
    TaskTable failed;
  };
  class Salvage;

  void AddInnerNodes(const TnxBaseTableDescriptor& table, const std::string& path);
  [[nodiscard]] std::vector<TnxBaseFile*> FilesWithRecords() const;

  Owned<TnxServerDatabase> database_;
  BuiltTable recovered_;
  BuiltTable failed_;
  std::vector<Node> nodes_;  // the outermost table first
};

}  // namespace nx
