/*
 * Runs the life of a client's session and describes it to others. Failed and EndChildren both
 * report a failure to session_lock_, whose callback CleanUp ends the children and gives back the
 * admission that Open obtained. DoEnd then signs the session off from its notifications and the
 * engine.
 */
#include "engine/interface/abstract_session.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/locale/format_settings.h"
#include "engine/base/process_settings.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/value_text.h"

namespace nx {

// The base gets the address of session_lock_ before that member is constructed, so its constructor
// may keep the pointer but not use the lock. It is also initialised before login is moved from, so
// login.timeout is still intact.
TnxAbstractSession::TnxAbstractSession(TnxBaseServerEngine& engine, Login login)
    : TnxAbstractTimeoutObject(engine, login.timeout, &session_lock_),
      session_lock_([this] { CleanUp(); }),
      login_(std::move(login)),
      connected_since_(Now()) {}

ErrorCode TnxAbstractSession::LookupByID(TnxSessionID id,
                                         std::shared_ptr<TnxAbstractSession>& session) {
  auto found = Find(nullptr, id);
  // The id may belong to another kind of object, so the kind is checked before the static cast. On
  // failure `session` becomes null.
  const bool is_session = found != nullptr && found->Kind() == ObjectKind::kSession;
  session = is_session ? std::static_pointer_cast<TnxAbstractSession>(std::move(found)) : nullptr;
  return is_session ? ErrorCode::kSuccess : ErrorCode::kInvalidHandle;
}

void TnxAbstractSession::Open() { admission_.emplace(ServerEngine()); }

int32_t TnxAbstractSession::MinVersion() const {
  return std::min(ClientVersion(), ServerVersion());
}

void TnxAbstractSession::Failed(bool permanent) { session_lock_.Failed(permanent, /*wait=*/false); }

ErrorCode TnxAbstractSession::Close() {
  const ErrorCode result = TnxAbstractTimeoutObject::Close();
  // Runs whatever the base returned, so a failed Close ends the session too.
  End();
  return result;
}

// A running call needs its objects. So the children end once that call has left the session.
void TnxAbstractSession::EndChildren() noexcept {
  session_lock_.Failed(/*permanent=*/true, /*wait=*/true);
}

void TnxAbstractSession::CleanUp() {
  // The qualified name matters: this class's own EndChildren would go back to session_lock_.
  TnxAbstractTimeoutObject::EndChildren();
  cleaned_up_ = true;
  admission_.reset();
}

void TnxAbstractSession::DoEnd() noexcept {
  notifications_.Disconnected();
  ServerEngine().RemoveSession(*this);
}

void TnxAbstractSession::GetUserInfo(TnxStrings& lines) const {
  const std::string since = ToUtf8(nxDateTimeToStr(
      connected_since_, nxLocaleFormatSettings(GetProcessSettings().regional_locale)));
  lines.push_back(fmt::format("Connected since: {}{}{}", since,
                              nxMakeCustomInfo("Session.ID", std::to_string(ID())),
                              nxMakeCustomInfo("Session.ConnectedSince", since)));
  // Texts from the login pass through BreakMarks before they enter the lines. An unauthenticated
  // user "guest" gives "Username: guest [not authenticated]", followed by the custom infos.
  const std::string user = BreakMarks(UserName());
  const std::string user_info = nxMakeCustomInfo("Session.UserName", user);
  if (user.empty()) {
    lines.push_back("anonymous User" + user_info);
  } else {
    lines.push_back(fmt::format(
        "Username: {} [{}]{}{}", user, Authenticated() ? "authenticated" : "not authenticated",
        user_info, nxMakeCustomInfo("Session.Authenticated", Authenticated() ? "1" : "0")));
  }
  if (!ConnectedFrom().empty()) lines.push_back("Connected from: " + BreakMarks(ConnectedFrom()));
}

void TnxAbstractSession::FillExceptionData(InxExceptionDataContainer& data) const {
  TnxAbstractTimeoutObject::FillExceptionData(data);
  data.AddObject("ServerEngine", ServerEngine());
  data.AddString("UserName", UserName());
  data.AddBoolean("Authenticated", Authenticated());
  data.AddString("ConnectedFrom", ConnectedFrom());
  data.AddBoolean("CleanedUp", CleanedUp());
}

}  // namespace nx
