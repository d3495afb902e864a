/*
 * Finds out which session stands in the way of somebody who needs a table, puts it into the error,
 * and refuses changes while transactions or snapshots need the table. The sessions come from the
 * table's links and its cursors.
 */
#include "engine/server/table/table_in_use.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <vector>

#include "engine/interface/abstract_session.h"
#include "engine/interface/base_server_engine.h"
#include "engine/server/table/server_root_table.h"

namespace nx {

EnxServerException TableInUse(ErrorCode code, TnxServerRootTable& table,
                              const TnxAbstractSession* asking) {
  // Only addresses to compare with, not to follow, because these sessions may have ended by now.
  std::vector<const void*> users = table.Links().Sessions();
  for (const TableUsers::User& user : table.Users().All()) users.push_back(user.session);
  // Takes the asking session out, so that another one is named if there is any. It is mentioned
  // only when no other is found.
  const bool uses_it_itself = std::erase(users, static_cast<const void*>(asking)) > 0;
  // A user may end at any moment, but the sessions of this list stay as long as the list.
  const auto sessions = table.asoServerEngine()->Sessions();
  const auto user = std::ranges::find_if(sessions, [&](const auto& session) {
    return std::ranges::find(users, session.get()) != users.end();
  });
  TnxStrings lines = {std::string(kStandardMessageMark), ""};
  if (user != sessions.end()) {
    lines.push_back(fmt::format("The table \"{}\" is used by this session:", table.FullName()));
    (*user)->GetUserInfo(lines);
  } else if (asking != nullptr && uses_it_itself) {
    lines.push_back(fmt::format("The same session uses the table \"{}\".", table.FullName()));
  } else {
    return EnxServerException(code);
  }
  return {code, fmt::format("{}\r\n", fmt::join(lines, "\r\n"))};
}

void CheckNoOtherTransaction(TnxServerRootTable& table, const TnxAbstractSession* session) {
  // Links of the session itself are no obstacle, as the change can be made beside them.
  if (table.Links().HeldBeside(session)) throw TableInUse(ErrorCode::kTableOpen, table, session);
}

void CheckNoSnapshot(TnxServerRootTable& table) {
  if (table.Links().HasSnapshots() || table.KeepsOldBlocks())
    throw TableInUse(ErrorCode::kTableOpen, table);
}

}  // namespace nx
