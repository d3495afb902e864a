#pragma once

#include <memory>
#include <string>
#include <vector>

#include "engine/server/folder/named_objects.h"
#include "engine/server/folder/server_folder.h"

namespace nx {

// The folders of an engine, and how those that nobody uses are closed. Any thread may call.
class OpenFolders {
 public:
  // The engine and the manager must outlive this object.
  OpenFolders(TnxBaseServerEngine& engine, TnxBufferManager& manager,
              TnxServerFolder::Settings settings)
      : engine_(engine), manager_(manager), settings_(std::move(settings)) {}
  // Closes all; none has a database.
  ~OpenFolders();

  // Opens the folder if need be. On one that is read-only the database doesn't write.
  [[nodiscard]] std::shared_ptr<TnxServerFolder> Attach(const std::string& path,
                                                        TnxServerFolder::Attachment attachment,
                                                        bool ignore_share);

  // These close all that are inactive. CloseInactiveFolders returns its last failure,
  // CloseInactiveTables the first refusal of an extender.
  ErrorCode CloseInactiveFolders();
  ErrorCode CloseInactiveTables();
  // Called when an alias no longer leads to this path: the timer closes the folder as soon as it is
  // inactive.
  void LetGo(std::string_view path);
  // For a timer. Closes what has been inactive for many hours, and the oldest ones where there are
  // too many. Skips folders and tables whose name somebody has locked.
  void CloseOldest(Ticks now);
  // For the same timer. Closes inactive tables and folders that somebody has removed or replaced,
  // since open files occupy the disk.
  void CloseReplaced();
  // For the same timer; see TnxServerFolder.
  void CloseTablesForRecovery();

  [[nodiscard]] size_t InactiveFolderCount() const { return InactiveFolders().size(); }
  [[nodiscard]] size_t InactiveTableCount() const { return InactiveTables().size(); }

 private:
  struct Inactive {
    Ticks since;
    std::shared_ptr<TnxServerFolder> folder;
    std::string name;  // of the folder, or of its table
  };

  [[nodiscard]] std::vector<Inactive> InactiveFolders() const;
  [[nodiscard]] std::vector<Inactive> InactiveTables() const;
  // The caller has locked the name.
  ErrorCode CloseIfInactive(const std::string& name);

  TnxBaseServerEngine& engine_;
  TnxBufferManager& manager_;
  const TnxServerFolder::Settings settings_;
  NamedObjects<TnxServerFolder> folders_;
};

}  // namespace nx
