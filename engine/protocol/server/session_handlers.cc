#include "engine/interface/abstract_database.h"
#include "engine/interface/abstract_session.h"
#include "engine/protocol/message/session_messages.h"
#include "engine/protocol/server/handlers.h"

namespace nx::message {
namespace {

using enum ErrorCode;
using Session = TnxAbstractSession;

ErrorCode Open(Session& session, DatabaseOpen& m) {
  std::shared_ptr<TnxAbstractTransContext> context;
  if (m.context != 0 &&
      TnxAbstractServerObject::LookupByID(session.ID(), m.context, context) != kSuccess)
    return kInvalidHandle;
  std::shared_ptr<TnxAbstractDatabase> database;
  const ErrorCode code = session.DatabaseOpen(database, m.alias_type, m.alias, context.get(),
                                              m.open_mode, m.share_mode, m.timeout);
  m.database = IdOf(database);
  if (database != nullptr) m.own_context = database->TransContext()->ID();
  return code;
}

}  // namespace

void AddSessionHandlers(Dispatcher& d) {
  d.Add(+[](Session& s, AliasAdd& m) { return s.AliasAdd(m.alias, m.path, m.enforce); });
  d.Add(+[](Session& s, AliasDelete& m) { return s.AliasDelete(m.alias); });
  d.Add(+[](Session& s, AliasModify& m) {
    return s.AliasModify(m.alias, m.new_name, m.new_path, m.enforce);
  });
  d.Add(+[](Session& s, AliasGetList& m) { return s.AliasGetList(m.list); });
  d.Add(+[](Session& s, AliasGetPath& m) { return s.AliasGetPath(m.alias, m.path); });

  d.Add(+[](Session& s, PasswordAdd& m) { return s.PasswordAdd(m.password); });
  d.Add(+[](Session& s, PasswordRemove& m) { return s.PasswordRemove(m.password); });
  d.Add(+[](Session& s, PasswordRemoveAll&) { return s.PasswordRemoveAll(); });

  d.Add(&Open);
  d.Add(+[](Session& s, TransContextCreate& m) {
    std::shared_ptr<TnxAbstractTransContext> context;
    const ErrorCode code = s.TransContextCreate(context, m.timeout);
    m.context = IdOf(context);
    return code;
  });

  d.Add(+[](Session& s, CloseInactiveFolders&) { return s.CloseInactiveFolders(); });
  d.Add(+[](Session& s, CloseInactiveTables&) { return s.CloseInactiveTables(); });
  d.Add(+[](Session& s, GetRegisteredClassList& m) {
    return s.GetRegisteredClassList(m.type, m.list);
  });
  d.Add(+[](Session& s, SessionFailed&) {
    s.Failed(/*permanent=*/false);
    return kSuccess;
  });
  d.Add(+[](Session& s, SessionFailedPermanent&) {
    s.Failed(/*permanent=*/true);
    return kSuccess;
  });
}

}  // namespace nx::message
