#include "engine/sql/table/routine_dictionary.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/scope_exit.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/table/routine_table.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/node.h"

namespace nx {
namespace {

class IgnoringSecurity {
 public:
  explicit IgnoringSecurity(TnxServerDatabase& database) : database_(database) {
    database_.BeginIgnoreSecurity();
  }
  ~IgnoringSecurity() { database_.EndIgnoreSecurity(); }
  IgnoringSecurity(const IgnoringSecurity&) = delete;
  IgnoringSecurity& operator=(const IgnoringSecurity&) = delete;

 private:
  TnxServerDatabase& database_;
};

// Lets the session know the password of the routine tables. Moves it to the end of the session's
// list, since all other tables are tried with these passwords too.
void KnowPassword(TnxServerSession& session, std::string_view password) {
  (void)session.ssPasswordRemove(password);
  nxCheckErrorCode(session.ssPasswordAdd(password));
}

}  // namespace

TnxSqlPSMDictionary::TnxSqlPSMDictionary(TnxSqlDatabaseProxy& database, const SqlSettings& settings)
    : database_(database), settings_(settings) {}

TnxSqlPSMDictionary::~TnxSqlPSMDictionary() = default;

void TnxSqlPSMDictionary::Open() {
  // The first opening may have to make or upgrade tables, which a snapshot would refuse. Tables
  // that were open before don't need that.
  if (opened_ || (database_.InSnapshot() && past_generations_ == 0)) return;
  TnxServerDatabase& database = database_.Database();
  KnowPassword(database.ServerSession(), settings_.routine_password);
  if (settings_.dictionary_mode != TnxSqlPSMDictionaryMode::dmDisabled) {
    const IgnoringSecurity ignoring(database);
    opened_ = true;  // whoever asks for a routine during the opening finds none
    const ScopeExit failed([this] { opened_ = tables_[0] != nullptr; });
    decltype(tables_) tables;
    for (size_t kind = 0; kind < tables.size(); ++kind) {
      tables[kind] = RoutineTable::Open(database_, static_cast<RoutineKind>(kind), settings_);
      if (tables[kind] != nullptr) continue;
      throw EnxBaseException(
          ErrorCode::kEncryptionNotSupported,
          "One or more system tables can not be opened. Encrypted but no or wrong password?");
    }
    tables_ = std::move(tables);
  }
  opened_ = true;
}

void TnxSqlPSMDictionary::Rest() noexcept {
  if (resting_ || TableCount() == 0) return;
  resting_ = true;
  for (const auto& table : tables_) IgnoreFailure([&] { table->Rest(); });
}

RoutineTable* TnxSqlPSMDictionary::Find(RoutineKind kind) {
  if (std::exchange(resting_, false)) {
    bool open = true;
    for (const auto& table : tables_) open &= table->Wake();
    if (!open) {
      for (auto& table : tables_) {
        past_generations_ += table->KnownGeneration() + 1;
        table.reset();
      }
      opened_ = false;
    }
  }
  // Tries again after an earlier failure: a table that can't be opened may still have routines.
  if (!opened_ && past_generations_ > 0) Open();
  return tables_[static_cast<size_t>(kind)].get();
}

RoutineTable& TnxSqlPSMDictionary::Enabled(RoutineKind kind) {
  if (RoutineTable* table = Find(kind)) return *table;
  throw EnxBaseException(ErrorCode::kNotSupported,
                         "PSM Dictionary mode has been set to dmDisabled");
}

bool TnxSqlPSMDictionary::Exists(RoutineKind kind, std::string_view name) {
  return Find(kind) != nullptr && Find(kind)->Has(name);
}

std::vector<std::string> TnxSqlPSMDictionary::GetNames(RoutineKind kind) {
  std::vector<std::string> names;
  if (RoutineTable* table = Find(kind)) {
    for (RoutineInfo& routine : table->List()) names.push_back(std::move(routine.name));
  }
  return names;
}

std::optional<RoutineInfo> TnxSqlPSMDictionary::GetInfo(RoutineKind kind, std::string_view name) {
  return Find(kind) == nullptr ? std::nullopt : Find(kind)->GetInfo(name);
}

std::vector<std::string> TnxSqlPSMDictionary::GetTableTriggers(std::string_view table) {
  std::vector<std::string> names;
  if (RoutineTable* triggers = Find(RoutineKind::kTrigger)) {
    for (RoutineInfo& trigger : triggers->List()) {
      if (EqualIgnoringAsciiCase(trigger.target, table)) names.push_back(std::move(trigger.name));
    }
  }
  return names;
}

std::unique_ptr<TnxSqlNode> TnxSqlPSMDictionary::Load(RoutineKind kind, std::string_view name) {
  if (StatementTables* statement = StatementTables::Running(database_))
    statement->DependOnRoutines(*this);
  if (const TnxSqlNode* tree = Enabled(kind).Tree(name)) return tree->Clone();
  throw EnxInternalSQLException(
      fmt::format("Error loading {} {}", RoutineWords::Of(kind).noun, name));
}

void TnxSqlPSMDictionary::Add(RoutineKind kind, const RoutineInfo& info, TnxSqlNode& statement) {
  RoutineTable& table = Enabled(kind);
  const std::string_view title = RoutineWords::Of(kind).title;
  if (info.name.empty())
    throw EnxInternalSQLException(fmt::format("{} name cannot be blank", title));
  TnxSqlPSMWriter writer(database_.current_database_name);
  writer.WriteNode(statement);
  TnxSqlPSMReader(writer.Code()).ReadNode();
  if (table.Insert(info, writer.Code())) return;
  throw EnxInternalSQLException(
      fmt::format("Error in {0}AddBegin: {0} already exists: {1}", title, info.name));
}

bool TnxSqlPSMDictionary::Delete(RoutineKind kind, std::string_view name) {
  return Enabled(kind).Delete(name);
}

std::string TnxSqlPSMDictionary::FindUsingTable(RoutineKind kind, std::string_view table,
                                                std::string_view except) {
  const bool view = kind == RoutineKind::kView;
  for (const std::string& name : GetNames(kind)) {
    if (EqualIgnoringAsciiCase(name, except) || (view && EqualIgnoringAsciiCase(name, table)))
      continue;
    try {
      TnxSqlNode* tree = Enabled(kind).Tree(name);
      if (tree != nullptr && tree->ReferencesTable(table)) return name;
    } catch (const EnxInternalSQLException&) {
      if (!view) throw;  // a view that can't be read doesn't keep its tables from being changed
    }
  }
  return {};
}

std::string TnxSqlPSMDictionary::FindUsingColumn(RoutineKind kind, std::string_view table,
                                                 std::string_view column) {
  const std::vector<std::string> owners = FindAllThatShow(table);
  for (const std::string& name : GetNames(kind)) {
    TnxSqlNode* tree = Enabled(kind).Tree(name);
    if (tree == nullptr) continue;
    for (const std::string& owner : owners) {
      if (tree->ReferencesField(owner, column)) return name;
    }
  }
  return {};
}

std::vector<std::string> TnxSqlPSMDictionary::FindAllThatShow(std::string_view table) {
  std::vector<std::string> found = {std::string(table)};
  for (size_t i = 0; i < found.size(); ++i) {
    for (const RoutineKind kind : {RoutineKind::kView, RoutineKind::kFunction}) {
      for (const std::string& name : GetNames(kind)) {
        TnxSqlNode* tree = Enabled(kind).Tree(name);
        if (tree != nullptr && tree->ShowsAllOf(found[i]) &&
            std::ranges::find(found, name) == found.end())
          found.push_back(name);
      }
    }
  }
  return found;
}

void TnxSqlPSMDictionary::ChangePassword(std::string_view password) {
  (void)Enabled(RoutineKind::kProcedure);
  TnxServerDatabase& database = database_.Database();
  KnowPassword(database.ServerSession(), password);
  TransactionLevel level(database.Context());
  for (const auto& table : tables_)
    nxCheckErrorCode(table->Table().Cursor().sbcChangePassword(password));
  level.Commit();
}

uint64_t TnxSqlPSMDictionary::Generation() {
  // Every statement with a view asks, so resting tables aren't woken in vain.
  const auto is_unchanged = [](const auto& table) { return table->IsKnownUnchanged(); };
  const bool unchanged = resting_ && std::ranges::all_of(tables_, is_unchanged);
  if (!unchanged) (void)Find(RoutineKind::kProcedure);
  uint64_t sum = past_generations_;
  for (const auto& table : tables_)
    sum += table == nullptr ? 0 : unchanged ? table->KnownGeneration() : table->Generation();
  return sum;
}

}  // namespace nx
