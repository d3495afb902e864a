#pragma once

#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/descriptor/mapper_descriptor.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_database.h"
#include "engine/interface/abstract_task_info.h"

namespace nx {

class TnxServerEngine;

// A description that tests write in one expression.
class TestLayout : public TnxDataDictionary {
 public:
  using Columns = std::initializer_list<std::pair<std::string_view, FieldSetup>>;

  explicit TestLayout(Columns columns) { Add(*this, columns); }
  // With the engines that the columns need.
  static void Add(TnxBaseTableDescriptor& table, Columns columns);

  TnxFieldDescriptor& Field(std::string_view name);
  // Named after its first field.
  TnxIndexDescriptor& Index(std::initializer_list<std::string_view> fields, TnxIndexDups dups);
};

// A fail-safe engine with one session on a folder. Rows are written as "1|text|NULL". What isn't
// answered with a code is thrown.
class TestTables {
 public:
  using Rows = std::vector<std::string>;
  using Task = TnxAbstractDatabase::Task;

  explicit TestTables(const std::string& folder);
  ~TestTables();

  [[nodiscard]] TnxAbstractSession& Session() const { return *session_; }
  [[nodiscard]] TnxAbstractDatabase& Database() const { return *database_; }
  [[nodiscard]] std::shared_ptr<TnxAbstractDatabase> OpenDatabase(const std::string& folder) const;
  [[nodiscard]] Owned<TnxAbstractCursor> Open(std::string_view table,
                                              std::string_view index = {}) const;
  [[nodiscard]] TnxStrings Names() const;

  void Build(std::string_view table, const TnxDataDictionary& layout, const Rows& rows = {}) const;
  [[nodiscard]] ErrorCode Insert(std::string_view table, std::string_view row) const;
  // Both find the row by the value of its first field.
  [[nodiscard]] ErrorCode Modify(std::string_view table, std::string_view first,
                                 std::string_view row) const;
  [[nodiscard]] ErrorCode Delete(std::string_view table, std::string_view first) const;
  [[nodiscard]] Rows Read(std::string_view table, std::string_view index = {}) const;

  // These wait for the task's end and close it. A refusal to start is a status too.
  static TnxTaskStatus Await(ErrorCode started, const Task& task);
  [[nodiscard]] TnxTaskStatus Pack(std::string_view table) const;
  [[nodiscard]] TnxTaskStatus Restructure(std::string_view table, const TnxDataDictionary& layout,
                                          const TnxTableMapperDescriptor& mapper) const;
  [[nodiscard]] TnxTableMapperDescriptor ByName(
      std::string_view table, const TnxDataDictionary& layout,
      TnxDataLossAction action = TnxDataLossAction::dlaFail) const;

 private:
  std::unique_ptr<TnxServerEngine> engine_;
  std::shared_ptr<TnxAbstractSession> session_;
  std::shared_ptr<TnxAbstractDatabase> database_;
};

}  // namespace nx
