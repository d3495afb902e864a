#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "engine/interface/engine_extender.h"

namespace nx {

class TnxServerSession;

// Keeps a client on another machine inside the databases: it has stores in memory, and the folders
// of aliases with all that is below them. Anything else is kInsufficientTableRights for it, and so
// is a change of the alias that all clients need.
//
// Attached to the session before the client learns of that. Any thread may call.
class KnownFolders final : public TnxBaseEngineExtender {
 public:
  // An empty alias is none.
  static void Guard(TnxServerSession& session, std::string needed_alias = {});
  // Null for a session that may reach everything.
  static std::shared_ptr<KnownFolders> Of(const TnxServerSession& session);

  // Symbolic links are followed.
  [[nodiscard]] ErrorCode CheckFolder(std::string_view path) const;
  // For a file that a BLOB stands for. Also a table in memory has such files, on the disk.
  [[nodiscard]] ErrorCode CheckFile(std::string_view path) const;

  // Refuses an alias that leads out of the known folders, and any change of the needed one.
  ErrorCode Notify(TnxEngineAction action, bool before,
                   std::span<const std::any> arguments) override;

 private:
  KnownFolders(TnxServerSession& session, std::string needed_alias);

  TnxServerSession& session_;
  const std::string needed_alias_;
};

}  // namespace nx
