#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/dictionary/descriptor/mapper_descriptor.h"
#include "engine/server/task/task_progress.h"
#include "engine/server/task/task_table.h"

namespace nx {

// A pack leaves the records as they are, so their conditions hold as they did, and none has to be
// looked at again. That needs no SQL engine for a CHECK, and a record that came before its
// condition doesn't keep the table from being packed.
enum class RecordChecks : bool { kNone, kAll };

// Fills a new table, and the tables inside it, from an old one. Each is copied in one transaction,
// in the order in which its records are stored; its indices are built from the leaves up at the
// end.
class TableCopy {
 public:
  TableCopy(TaskTable source, TaskTable target, TnxTableMapperDescriptor mapper,
            RecordChecks checks);

  [[nodiscard]] uint32_t RecordCount() const { return total_; }
  [[nodiscard]] TnxTableScope TargetScope() const { return nodes_.front().target.Root().Scope(); }
  void Execute(TaskProgress& progress);

 private:
  struct Node {
    TaskTable source;
    TaskTable target;
    const TnxRecordMapperDescriptor* mapper;  // null: no record is copied
  };

  void AddNode(TaskTable source, TaskTable target, const TnxTableMapperDescriptor& mapper,
               const std::string& path);
  // Returns how many there were.
  uint32_t CopyRecords(const Node& node, TaskProgress& progress) const;

  const TnxTableMapperDescriptor mapper_;
  const RecordChecks checks_;
  std::vector<Node> nodes_;  // the outermost table first
  uint32_t total_ = 0;
  uint32_t committed_ = 0;
};

// Packs or restructures a table: copies it beside itself, then lets the copy take its place. Until
// then the copy has a passing name, which nobody sees and no power cut leaves behind.
class TableReplacement final : public TaskWork {
 public:
  // `source` is open in `database`, exclusively.
  TableReplacement(Owned<TnxServerDatabase> database, TaskTable source,
                   const TnxDataDictionary& dictionary, TnxTableMapperDescriptor mapper,
                   RecordChecks checks);

  [[nodiscard]] uint32_t Total() const override { return copy_->RecordCount(); }
  void Execute(TaskProgress& progress) override;

 private:
  Owned<TnxServerDatabase> database_;
  std::string name_;
  BuiltTable built_;
  std::optional<TableCopy> copy_;
};

// Copies the records of a table, as they are committed now, into another folder. Nobody has to wait
// for it. The copy has the table's fields, but no indices and no conditions.
class TableBackup final : public TaskWork {
 public:
  TableBackup(Owned<TnxServerDatabase> source, Owned<TnxServerDatabase> target,
              std::string_view table, std::string_view password);

  [[nodiscard]] uint32_t Total() const override { return copy_->RecordCount(); }
  void Execute(TaskProgress& progress) override;

 private:
  Owned<TnxServerDatabase> source_;
  Owned<TnxServerDatabase> target_;
  TransactionLevel snapshot_;
  std::optional<BuiltTable> built_;
  std::optional<TableCopy> copy_;
};

}  // namespace nx
