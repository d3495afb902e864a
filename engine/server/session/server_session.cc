/*
 * Carries out what a client asks of its session: aliases, passwords, inactive folders and tables,
 * lists of classes, and new databases and transaction contexts. Calls that name an alias check the
 * name first. Much of the work is then handed as a lambda to Announced, which asks the extenders
 * before it and informs them after a success. Aliases and folders belong to the engine and are
 * shared with its other sessions, while the passwords are the session's own and are kept under
 * mutex_.
 */
#include "engine/server/session/server_session.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "engine/dictionary/descriptor/default_value_descriptor.h"
#include "engine/dictionary/descriptor/locale_descriptor.h"
#include "engine/dictionary/descriptor/validation_descriptor.h"
#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/interface/names.h"
#include "engine/server/folder/open_folders.h"
#include "engine/server/session/known_folders.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_engine.h"

namespace nx {
namespace {

using enum TnxEngineAction;

template <typename Class>
TnxStrings NamesIn(const ClassRegistry<Class>& registry) {
  TnxStrings names;
  for (const auto& [name, registered] : registry.All()) names.push_back(name);
  return names;
}

// No value means that the type isn't known here, which differs from a known type with an empty
// list. GetRegisteredClassList turns the former into kObjectNotFound.
std::optional<TnxStrings> RegisteredClasses(TnxClassListType type) {
  switch (type) {
    case TnxClassListType::setAutoIncEngines:
      return TnxStrings{std::string(kDefaultEngine)};
    case TnxClassListType::setBlobEngines:
      return NamesIn(TnxBaseBlobDescriptor::Classes());
    case TnxClassListType::setEncryptionEngines:
      return TnxBaseEncryptionEngine::GetRegisteredEngines(/*for_server=*/false);
    case TnxClassListType::setDefaultDescriptors:
      return NamesIn(TnxBaseDefaultValueDescriptor::Classes());
    case TnxClassListType::setValidationDescriptors:
      return NamesIn(TnxBaseFieldValidationDescriptor::Classes());
    case TnxClassListType::setRecordDescriptors:
      return NamesIn(RecordEngines());
    case TnxClassListType::setRIActionDescriptors: {
      TnxStrings names;
      for (const auto* const action : TnxBaseActionDescriptor::Classes())
        names.emplace_back(action->name);
      // The actions aren't registered by name like the classes above, so their names are put in
      // order here.
      std::ranges::sort(names, LessIgnoringAsciiCase());
      return names;
    }
    default:
      return std::nullopt;
  }
}

// Runs an operation beside the session's other calls, and tells the extenders before and after it.
template <typename... Arguments>
ErrorCode Announced(TnxServerSession& session, FunctionRef<ErrorCode()> work,
                    TnxEngineAction action, Arguments... arguments) {
  return session.BesideSession([&] {
    if (session.Lock().IsFailedPermanent()) return ErrorCode::kInvalidHandle;
    // Held until the lambda returns, so it covers the extenders' calls as well as the work.
    const TnxBaseServerEngine::Admission admission(session.ServerEngine());
    // An extender that returns an error prevents the work, and its code becomes the result. After
    // a failure of either kind there is no second notification, so an extender can't count on a
    // call after each call before.
    ErrorCode result = session.NotifyExtenders(action, /*before=*/true, arguments...);
    if (result == ErrorCode::kSuccess) result = work();
    if (result == ErrorCode::kSuccess) session.NotifyAfter(action, arguments...);
    return result;
  });
}

bool Refused(ErrorCode code) { return code != ErrorCode::kSuccess; }

}  // namespace

TnxServerSession::TnxServerSession(TnxServerEngine& engine, Login login)
    : TnxAbstractSession(engine, std::move(login)) {}

TnxServerSession::~TnxServerSession() = default;

TnxServerEngine& TnxServerSession::Engine() const {
  // The cast holds because the constructor takes nothing but a TnxServerEngine.
  return static_cast<TnxServerEngine&>(ServerEngine());
}

ErrorCode TnxServerSession::AliasAdd(std::string_view alias, std::string_view path, bool enforce) {
  // A name that fails the check returns before Announced, so the extenders never hear of it.
  if (const ErrorCode check = CheckAliasName(alias, Existence::kOptional); Refused(check))
    return check;
  const auto add = [&] { return Engine().AliasHandler().Add(alias, path, enforce); };
  return Announced(*this, add, eaAliasAdd, alias, path, enforce);
}

ErrorCode TnxServerSession::AliasDelete(std::string_view alias) {
  if (const ErrorCode check = CheckAliasName(alias, Existence::kRequired); Refused(check))
    return check;
  const auto remove = [&] {
    // The path has to be fetched first, since the alias can't be looked up once it is deleted. The
    // folder is let go only if the deletion succeeded.
    std::string path;
    (void)Engine().AliasHandler().GetPath(alias, path);
    const ErrorCode result = Engine().AliasHandler().Delete(alias);
    if (!Refused(result)) Engine().Folders().LetGo(path);
    return result;
  };
  return Announced(*this, remove, eaAliasDelete, alias);
}

ErrorCode TnxServerSession::AliasModify(std::string_view alias, std::string_view new_name,
                                        std::string_view new_path, bool enforce) {
  ErrorCode check = CheckAliasName(alias, Existence::kRequired);
  // An alias with an invalid name could be neither used nor deleted.
  if (!Refused(check) && !new_name.empty()) check = CheckAliasName(new_name, Existence::kOptional);
  if (Refused(check)) return check;
  const auto modify = [&] {
    std::string path;
    (void)Engine().AliasHandler().GetPath(alias, path);
    const ErrorCode result = Engine().AliasHandler().Modify(alias, new_name, new_path, enforce);
    // A mere change of name leaves the folder alone. With a new path it is the old one, read
    // before the change, that is let go.
    if (!Refused(result) && !new_path.empty()) Engine().Folders().LetGo(path);
    return result;
  };
  return Announced(*this, modify, eaAliasModify, alias, new_name, new_path, enforce);
}

ErrorCode TnxServerSession::AliasGetList(std::vector<TnxAliasDescriptor>& list) {
  const auto get = [&] {
    // Aliases whose names fail the check are left out, since the other calls would refuse them.
    // The rest are appended to what the list already holds.
    for (TnxAliasDescriptor& alias : Engine().AliasHandler().GetList())
      if (!Refused(CheckAliasName(alias.adAlias, Existence::kOptional)))
        list.push_back(std::move(alias));
    return ErrorCode::kSuccess;
  };
  return Announced(*this, get, eaAliasGetList, &list);
}

ErrorCode TnxServerSession::AliasGetPath(std::string_view alias, std::string& path) {
  if (const ErrorCode check = CheckAliasName(alias, Existence::kRequired); Refused(check))
    return check;
  const auto get = [&] {
    // Cleared inside the work, so a call that an extender refuses leaves the caller's text as it
    // was.
    path.clear();
    return Engine().AliasHandler().GetPath(alias, path);
  };
  return Announced(*this, get, eaAliasGetPath, alias, &path);
}

ErrorCode TnxServerSession::PasswordAdd(std::string_view password) {
  return InSession([&] { return ssPasswordAdd(password); });
}

ErrorCode TnxServerSession::PasswordRemove(std::string_view password) {
  return InSession([&] { return ssPasswordRemove(password); });
}

ErrorCode TnxServerSession::PasswordRemoveAll() {
  return InSession([&] { ssPasswordRemoveAll(); });
}

// Refuses an empty password and one that is already there. The generation goes up with a change
// and not with a refusal, so a number remembered earlier shows whether the list may have changed
// since.
ErrorCode TnxServerSession::ssPasswordAdd(std::string_view password) {
  if (password.empty()) return ErrorCode::kInvalidParameter;
  const std::lock_guard lock(mutex_);
  if (std::ranges::find(passwords_, password) != passwords_.end()) return ErrorCode::kNameNotUnique;
  passwords_.emplace_back(password);
  ++password_generation_;
  return ErrorCode::kSuccess;
}

ErrorCode TnxServerSession::ssPasswordRemove(std::string_view password) {
  if (password.empty()) return ErrorCode::kInvalidParameter;
  const std::lock_guard lock(mutex_);
  // std::erase returns how many entries it removed; 0 means that the password wasn't there, and
  // the generation stays.
  if (std::erase(passwords_, password) == 0) return ErrorCode::kObjectNotFound;
  ++password_generation_;
  return ErrorCode::kSuccess;
}

void TnxServerSession::ssPasswordRemoveAll() {
  const std::lock_guard lock(mutex_);
  passwords_.clear();
  // Counts up even if the list was empty before.
  ++password_generation_;
}

// Gathers the passwords to try for a table: those of the session, then the one given with the
// call, then whatever the extenders add. They work on a copy, so the session's own list doesn't
// change.
TnxStrings TnxServerSession::ssBuildPasswords(std::string_view alias, std::string_view table,
                                              std::string_view password) {
  std::unique_lock lock(mutex_);
  TnxStrings passwords = passwords_;
  // Released before the extenders are called, so that they run without mutex_ and may use the
  // session's passwords themselves.
  lock.unlock();
  if (!password.empty()) passwords.emplace_back(password);
  NotifyAfter(eaBuildPasswords, alias, table, &passwords);
  return passwords;
}

ErrorCode TnxServerSession::CloseInactiveFolders() {
  // These are the engine's folders, so the effect isn't confined to what this session has used.
  const auto close = [&] { return Engine().Folders().CloseInactiveFolders(); };
  return Announced(*this, close, eaCloseInactiveFolders);
}

ErrorCode TnxServerSession::CloseInactiveTables() {
  const auto close = [&] { return Engine().Folders().CloseInactiveTables(); };
  return Announced(*this, close, eaCloseInactiveTables);
}

ErrorCode TnxServerSession::DatabaseOpen(std::shared_ptr<TnxAbstractDatabase>& database,
                                         std::string_view alias_type, std::string_view alias,
                                         TnxAbstractTransContext* context, TnxOpenMode open_mode,
                                         TnxShareMode share_mode, uint32_t timeout) {
  database = nullptr;
  return BesideSession([&] {
    // The path starts as the given text, which is right for the type "Path". For "Name" the alias
    // handler replaces it with the path behind the alias.
    TnxServerDatabase::Settings settings = {.path = std::string(alias),
                                            .context = context,
                                            .open_mode = open_mode,
                                            .share_mode = share_mode,
                                            .timeout = timeout};
    if (EqualIgnoringAsciiCase(alias_type, "Name")) {
      ErrorCode found = CheckAliasName(alias, Existence::kRequired);
      if (!Refused(found)) found = Engine().AliasHandler().GetPath(alias, settings.path);
      if (Refused(found)) return found;
      settings.alias = alias;
    } else if (!EqualIgnoringAsciiCase(alias_type, "Path")) {
      return nxSetMessage(ErrorCode::kNotSupported,
                          fmt::format("AliasType '{}' not supported", BreakMarks(alias_type)));
    } else if (const auto known = KnownFolders::Of(*this)) {
      if (const ErrorCode check = known->CheckFolder(alias); Refused(check)) return check;
    }
    // Both kinds meet here, so the database gets a resolved path whether it was opened by name or
    // by path.
    settings.path = TnxServerFolder::Resolve(settings.path);
    database = Make<TnxServerDatabase>(*this, std::move(settings));
    return ErrorCode::kSuccess;
  });
}

ErrorCode TnxServerSession::TransContextCreate(std::shared_ptr<TnxAbstractTransContext>& context,
                                               uint32_t timeout) {
  context = nullptr;
  return BesideSession([&] {
    // Announced isn't used here, so the call takes its own admission, and no extender is asked.
    const TnxBaseServerEngine::Admission admission(Engine());
    context = Make<TnxServerTransContext>(*this, timeout);
  });
}

ErrorCode TnxServerSession::GetRegisteredClassList(TnxClassListType type, TnxStrings& list) {
  // Happens before the extenders are called. The names are later appended rather than assigned,
  // which keeps what an extender has put into the list beforehand.
  list.clear();
  const auto get = [&] {
    const std::optional<TnxStrings> names = RegisteredClasses(type);
    if (!names) return ErrorCode::kObjectNotFound;
    list.insert(list.end(), names->begin(), names->end());
    return ErrorCode::kSuccess;
  };
  return Announced(*this, get, eaGetRegisteredClassList, type, &list);
}

const TnxLocaleDescriptor* TnxServerSession::ClientDefaultLocale() {
  // The flag is set by the first call whatever comes of it. Later calls return the same
  // descriptor, or null again, without reading the option anew, so a later change of the option
  // has no effect on this session.
  if (std::exchange(default_locale_checked_, true)) return default_locale_.get();
  std::string text;
  (void)esoOptionGetEffective("SQL_DEFAULT_LOCALE", text);
  int32_t id = 0;
  const char* const end = text.data() + text.size();
  // The whole text must be a positive number. "1033" passes; "1033x" stops before the end. An
  // empty text or a number too large for 32 bits leaves id at 0 and is refused by the second test.
  if (std::from_chars(text.data(), end, id).ptr != end || id <= 0) return nullptr;
  auto locale = std::make_unique<TnxLocaleDescriptor>(nullptr);
  locale->SetLocale(static_cast<LocaleId>(id));
  locale->ldIsDefaultStringLiteralLocale = true;
  default_locale_ = std::move(locale);
  // The session keeps ownership, so callers mustn't delete the descriptor or use it after the
  // session is gone.
  return default_locale_.get();
}

}  // namespace nx
