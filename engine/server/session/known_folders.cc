#include "engine/server/session/known_folders.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/server/folder/server_folder.h"
#include "engine/server/session/server_engine.h"
#include "engine/server/session/server_session.h"

namespace nx {
namespace {

using enum TnxEngineAction;

bool InMemory(std::string_view path) { return TnxServerFolder::IsMemoryPath(Trim(path)); }

// The path without symbolic links. Ends with "/", even if it names a file or nothing that exists
// yet.
std::string Canonical(std::string_view path) {
  return FileSystem::Instance().CanonicalFolder(TnxServerFolder::Expand(path));
}

}  // namespace

KnownFolders::KnownFolders(TnxServerSession& session, std::string needed_alias)
    : TnxBaseEngineExtender(nullptr, session, ActionSet(eaAliasAdd, eaAliasModify, eaAliasDelete)),
      session_(session),
      needed_alias_(std::move(needed_alias)) {}

void KnownFolders::Guard(TnxServerSession& session, std::string needed_alias) {
  session.AttachExtender(
      std::shared_ptr<KnownFolders>(new KnownFolders(session, std::move(needed_alias))));
}

std::shared_ptr<KnownFolders> KnownFolders::Of(const TnxServerSession& session) {
  return session.GetExtenderOfType<KnownFolders>();
}

ErrorCode KnownFolders::CheckFolder(std::string_view path) const {
  return InMemory(path) ? ErrorCode::kSuccess : CheckFile(path);
}

ErrorCode KnownFolders::CheckFile(std::string_view path) const {
  const std::string place = Canonical(path);
  // A folder that can't be reached at the moment leaves the others as they are.
  const auto covers = [&](const TnxAliasDescriptor& alias) {
    bool inside = false;
    IgnoreFailure(
        [&] { inside = !InMemory(alias.adPath) && place.starts_with(Canonical(alias.adPath)); });
    return inside;
  };
  if (std::ranges::any_of(session_.Engine().AliasHandler().GetList(), covers))
    return ErrorCode::kSuccess;
  return nxSetMessage(
      ErrorCode::kInsufficientTableRights,
      fmt::format("{} No alias leads to \"{}\"", kStandardMessageMark, BreakMarks(path)));
}

ErrorCode KnownFolders::Notify(TnxEngineAction action, bool before,
                               std::span<const std::any> arguments) {
  if (!before) return ErrorCode::kSuccess;
  const auto text = [&](size_t i) { return std::any_cast<std::string_view>(arguments[i]); };
  if (action == eaAliasAdd) return CheckFolder(text(1));
  if (EqualIgnoringAsciiCase(text(0), needed_alias_))
    return nxSetMessage(ErrorCode::kInsufficientTableRights,
                        fmt::format("{} All clients need the alias \"{}\"", kStandardMessageMark,
                                    BreakMarks(text(0))));
  // An alias that is modified without a new path keeps its old one.
  return action == eaAliasDelete || text(2).empty() ? ErrorCode::kSuccess : CheckFolder(text(2));
}

}  // namespace nx
