#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "engine/interface/abstract_database.h"
#include "engine/interface/abstract_session.h"

namespace nx {

class TnxServerEngine;

// Packs every table of a folder, one after the other, which rewrites each in the current format.
//
// Used by one thread, which calls Continue again and again and may do other things in between: the
// work itself is done by a task of the engine.
class DataCheck {
 public:
  // Keeps the folder to itself from here on. Like Continue it throws an EnxBaseException, whose
  // message names the folder or the table.
  explicit DataCheck(const std::string& folder);
  // Calls off a pack that is running, and waits until its table is the old one again or the new
  // one.
  ~DataCheck();

  // Looks how far the current table is, or begins with the next one. False when all are packed.
  bool Continue();
  // How long to wait before the next call. Grows with the time that a table takes.
  [[nodiscard]] std::chrono::milliseconds Pause() const { return pause_; }

  [[nodiscard]] int TableCount() const { return static_cast<int>(tables_.size()); }
  [[nodiscard]] int TablesDone() const { return done_; }
  [[nodiscard]] int PercentDone() const { return percent_; }  // of the current table

 private:
  const std::unique_ptr<TnxServerEngine> engine_;
  std::shared_ptr<TnxAbstractSession> session_;
  std::shared_ptr<TnxAbstractDatabase> database_;
  TnxStrings tables_;
  TnxAbstractDatabase::Task task_;
  int done_ = 0;
  int percent_ = 0;
  std::chrono::milliseconds pause_{0};
};

}  // namespace nx
