#pragma once

#include <cstdint>

namespace nx {

// What extenders are told of, with its arguments. Names and texts come as std::string_view, objects
// and what an extender may change as pointers.
enum class TnxEngineAction : uint8_t {
  eaCreate,        // afterwards only, and may be refused
  eaDestroy,       // before only, and can't be refused
  eaChildCreate,   // like eaCreate: TnxExtendableServerObject*
  eaChildDestroy,  // like eaDestroy: the same

  // Sessions
  eaAliasAdd,      // alias, path, enforce
  eaAliasDelete,   // alias
  eaAliasModify,   // alias, new name, new path, enforce
  eaAliasGetList,  // std::vector<TnxAliasDescriptor>*
  eaAliasGetPath,  // alias, std::string*
  eaCloseInactiveFolders,
  eaCloseInactiveTables,     // extenders of folders hear of this too
  eaBuildPasswords,          // afterwards only: alias, table, TnxStrings*
  eaGetRegisteredClassList,  // TnxClassListType, TnxStrings*

  // Transaction contexts
  eaTransactionStart,  // fail-safe, snapshot, the running transaction or null, force nested
  eaTransactionCommit,
  eaTransactionRollback,

  // Databases. Extenders of folders hear of most changes too.
  eaTableBuild,           // overwrite, table, const TnxDataDictionary*, TnxTableScope*
  eaTablePack,            // table
  eaTableBackup,          // table, the target database
  eaTableRebuildIndex,    // table, index number
  eaTableRestructure,     // table, dictionary, mapper descriptor
  eaTableAddIndex,        // table, const TnxIndexDescriptor*, new default
  eaTableDropIndex,       // table, index name, index number
  eaTableRename,          // old name, new name
  eaTableRecover,         // table
  eaTableVerifyChecksum,  // table, bool* raw, bool* force recheck
  eaTableDelete,          // table
  eaTableEmpty,           // table
  eaTableExists,          // table, bool*
  eaTableGetDictionary,   // table, TnxDataDictionary*
  eaTableGetList,         // TnxStrings*
  eaGetChangedTables,     // TnxStrings*

  // Tables, afterwards only
  eaOpenFile,  // TnxBaseFile*
  eaOpenFiles,

  // Cursors
  eaRecordGet,     // afterwards only: lock type, record, reference
  eaRecordInsert,  // lock type, record, reference
  eaRecordModify,  // new record, current record, release lock, reference
  eaRecordDelete,  // record, reference

  // Statements
  eaStatementPrepare,    // TnxStatementType, text, stream
  eaStatementExec,       // the result cursor, TnxOpenMode, stream
  eaStatementSetParams,  // parameters, stream
  eaStatementGetParams,  // parameters, stream
};

// A set of actions, one bit for each.
using TnxEngineActions = uint64_t;
inline constexpr TnxEngineActions kAllEngineActions = ~TnxEngineActions{0};

template <typename... Actions>
constexpr TnxEngineActions ActionSet(Actions... actions) {
  return ((TnxEngineActions{1} << static_cast<int>(actions)) | ...);
}

}  // namespace nx
