#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/function_ref.h"
#include "engine/base/locale/format_settings.h"
#include "engine/base/value/variant.h"
#include "engine/interface/names.h"
#include "engine/sql/table/statement_tables.h"

namespace nx {

class BlockCache;
class ExplicitTransaction;
class TnxDataDictionary;
class TnxServerDatabase;
class TnxSqlContext;
class TnxSqlFieldDefList;
class TnxSqlNode;
class TnxSqlPSMDictionary;
class TnxSqlTableProxy;

// Where the tables of routines, views and triggers live. The numbers are those of TnxTableScope.
enum class TnxSqlPSMDictionaryMode : uint8_t {
  dmPersistant,
  dmTemporaryGlobal,
  dmTemporaryDatabase,
  dmDisabled,
};

// What the SQL engine tells the proxies of all its databases.
struct SqlSettings {
  LocaleId locale = 0;
  TnxSqlPSMDictionaryMode dictionary_mode = TnxSqlPSMDictionaryMode::dmPersistant;
  // Enciphers the routine tables. Databases that were made with this one need it to be read.
  std::string routine_password = "{7E2A91F0-3C6B-4D58-A2E7-96B1F4C08D3A}";
};

enum class OpenKind : uint8_t { kRead, kWrite, kExclusive };

struct OpenOptions {
  OpenKind kind = OpenKind::kRead;
  std::string_view alias = {};
  std::string_view password = {};
  bool raise = true;  // when the table is in use. A file that can't be read always throws
  bool kept = true;   // among the StatementTables of the running statement
};

struct TransactionOptions {
  bool snapshot = false;
  bool no_more_nested = false;
  bool force_nested = false;
};

// A database as SQL sees it: with its "#" tables, its routines, and the other databases that its
// statements name.
//
// Each server database has one, made on first use and closed when the database ends; whoever holds
// the database may use it, inside the session. What the engine refuses throws EnxBaseException
// with its code.
class TnxSqlDatabaseProxy {
 public:
  TnxSqlDatabaseProxy(TnxServerDatabase& database, const SqlSettings& settings);
  ~TnxSqlDatabaseProxy();
  TnxSqlDatabaseProxy(const TnxSqlDatabaseProxy&) = delete;
  TnxSqlDatabaseProxy& operator=(const TnxSqlDatabaseProxy&) = delete;

  [[nodiscard]] TnxServerDatabase& Database() const { return database_; }
  // The cache from which statements take their memory.
  [[nodiscard]] BlockCache& Cache() const;
  [[nodiscard]] std::string GetAliasName() const;
  [[nodiscard]] std::string GetUserName() const;
  [[nodiscard]] LocaleId Locale() const { return settings_.locale; }
  // The formats of the locale, but with dates as yyyy-mm-dd and a decimal point.
  [[nodiscard]] const FormatSettings& Format() const { return format_; }
  [[nodiscard]] TnxSqlPSMDictionary& Routines() const { return *routines_; }
  // The value of an option that is in effect for the database; empty when there is none.
  [[nodiscard]] std::string GetOption(std::string_view name) const;

  // The database with this alias or, if there is no such alias, with this path. An empty name and
  // the proxy's own alias give this proxy. The other database takes part in this one's
  // transactions.
  TnxSqlDatabaseProxy& GetDatabase(std::string_view name);
  // Like GetDatabase, for a name in a statement: an empty one means the database that USE has
  // chosen.
  TnxSqlDatabaseProxy& GetNamedDatabase(std::string_view written) {
    return GetDatabase(written.empty() ? current_database_name : written);
  }
  // Closes the other databases that neither a table proxy nor the transaction uses any more.
  void ResetStatementState();
  // Called after the outermost statement has run. Lets others close the routine tables.
  void EndStatement() noexcept;

  // Null when there is no such table. A name with one "#" in front means a system table or one of
  // this proxy's temporary tables.
  std::unique_ptr<TnxSqlTableProxy> OpenTable(std::string_view name, OpenOptions options = {});
  [[nodiscard]] bool TableExists(std::string_view name, std::string_view password = {}) const;
  // The stored tables, without those that SQL keeps for itself.
  [[nodiscard]] std::vector<std::string> TableNames() const;
  // Makes an empty table; a temporary one if the name begins with "#". CreateTable
  // (table_definition.h) starts from what a statement says.
  void BuildTable(std::string_view name, const TnxDataDictionary& dictionary,
                  std::string_view password = {});
  // Makes a table and fills it. The table gets its name only when it is complete, and then takes
  // the place of an older table with that name. Throws for a stored older table if `replace` is
  // false.
  //
  // Inside a transaction, the rows of a stored table are part of the transaction. A new table then
  // gets its name while it is empty. An existing table stays, with its indices, and only its rows
  // are replaced. That throws if the columns differ or if foreign keys refer to the table.
  using Fill = FunctionRef<void(TnxSqlTableProxy&)>;
  void ReplaceTable(std::string_view name, const TnxDataDictionary& dictionary, Fill fill,
                    bool replace = true);
  void DropTable(std::string_view name);
  void DropTemporaryTables();

  // An empty table without a name, which costs little: rows are added without a transaction. It
  // belongs to the database whose statement runs.
  std::unique_ptr<TnxSqlTableProxy> CreateResultTable(const TnxSqlFieldDefList& columns);

  void StartTransaction(TransactionOptions options = {});
  // Starts a transaction that locks these tables exclusively. `snapshot` is ignored. Inside a
  // snapshot only temporary tables can be given.
  void StartTransactionWith(std::span<TnxSqlTableProxy* const> tables,
                            TransactionOptions options = {});
  void CommitTransaction();
  // Does nothing when no transaction runs.
  void RollbackTransaction();
  [[nodiscard]] bool InTransaction() const;
  [[nodiscard]] bool InSnapshot() const;
  // How many levels the running transaction has; 0 without a transaction.
  [[nodiscard]] int32_t TransactionDepth() const;
  // The transaction of START TRANSACTION or of an ATOMIC block.
  [[nodiscard]] ExplicitTransaction& Explicit() const;

  // The last value that a table's counter gave to an insert; null before the first.
  [[nodiscard]] Variant GetIdentity() const;
  void SetIdentity(uint32_t value);

  // Set by USE: the database of tables that are named without one. Empty for this database.
  std::string current_database_name;

 private:
  friend class StatementTables;
  friend class TnxSqlTableProxy;  // counts itself
  struct Secondary;
  struct TemporaryTable;

  // The database whose statements run. It is this one, unless this database was opened because a
  // statement of another one names it.
  [[nodiscard]] TnxSqlDatabaseProxy& Primary() { return primary_ != nullptr ? *primary_ : *this; }
  [[nodiscard]] const TnxSqlDatabaseProxy& Primary() const {
    return primary_ != nullptr ? *primary_ : *this;
  }
  // Makes the next statement that names another database open it anew, if the one that is open
  // isn't what the name means now:
  // - The alias leads to another folder, or is gone. A transaction that has used a table of the old
  //   folder stays there until its end.
  // - The shared transaction context was closed, so that each of its databases has got one of its
  //   own. The new one shares this database's transactions again.
  void ForgetFormerDatabases();
  // Makes statements bind anew if the options have changed that say what may be compared and
  // assigned.
  void FollowOptions();
  TnxSqlDatabaseProxy& OpenSecondary(std::string_view name);
  std::unique_ptr<TnxSqlTableProxy> OpenStoredTable(std::string_view name,
                                                    const OpenOptions& options);
  // Null if this database has no such "#" table.
  [[nodiscard]] const TemporaryTable* FindTemporary(std::string_view name) const;
  std::unique_ptr<TnxSqlTableProxy> OpenTemporaryTable(std::string_view name);
  [[nodiscard]] std::unique_ptr<TnxSqlTableProxy> MakeTemporaryTable(
      std::string_view name, const TnxDataDictionary& dictionary, Fill fill);
  void ReplaceTemporaryTable(std::string_view name, const TnxDataDictionary& dictionary, Fill fill);
  void ReplaceStoredTable(std::string_view name, const TnxDataDictionary& dictionary, Fill fill,
                          bool replace);
  void ReplaceRows(TnxSqlTableProxy& table, const TnxDataDictionary& dictionary, Fill fill);

  TnxServerDatabase& database_;
  SqlSettings settings_;
  FormatSettings format_;
  std::unique_ptr<ExplicitTransaction> explicit_transaction_;
  TnxSqlDatabaseProxy* primary_ = nullptr;
  std::string name_;  // by which the primary one knows this database
  size_t open_tables_ = 0;
  StatementTables* running_ = nullptr;  // of the statement under way
  // Counts what prepared statements have to follow: "#" tables and other databases that come and
  // go, and options.
  uint64_t generation_ = 0;
  // Those of the secondary databases too. A "#" table belongs to the session and to the name of its
  // database, wherever that leads.
  std::vector<TemporaryTable> temporaries_;
  std::vector<Secondary> secondaries_;
  uint64_t alias_generation_ = 0;   // for which the aliases of the secondary databases were checked
  uint64_t option_changes_ = 0;     // up to which the options were looked at
  std::array<bool, 2> leniency_{};  // what they said then, see FollowOptions
  std::unique_ptr<TnxSqlPSMDictionary> routines_;
};

// The database's proxy. The settings count for the first call only, which opens the routine tables
// and makes those that are missing.
TnxSqlDatabaseProxy& AcquireDatabaseProxy(TnxServerDatabase& database, const SqlSettings& settings);

// The database of a table or routine that the node names. Without a written database, a node of a
// view means the one from which the view was loaded.
TnxSqlDatabaseProxy& DatabaseFor(TnxSqlContext& context, const TnxSqlNode& node,
                                 std::string_view written = {});

bool IsDictionaryTableName(std::string_view name);
// Throw unless the name begins with "#", and with "###".
void CheckLocalTempTableName(std::string_view name);
void CheckGlobalTempTableName(std::string_view name);

// The system tables, which a higher layer makes and installs before the first statement runs.
struct SystemTables {
  bool (*exists)(std::string_view name);
  // Opens a system table that exists.
  std::unique_ptr<TnxSqlTableProxy> (*open)(TnxSqlDatabaseProxy& database, std::string_view name);
};
void InstallSystemTables(const SystemTables& tables);

}  // namespace nx
