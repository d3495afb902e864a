#pragma once

#include <string>
#include <string_view>

#include "engine/base/stream/stream.h"
#include "engine/interface/engine_types.h"
#include "engine/protocol/message/common_messages.h"
#include "engine/protocol/message/descriptors.h"
#include "engine/protocol/message/enumerations.h"

namespace nx::message {

// How most requests about a table begin. The older generation knows no passwords.
struct Table {
  std::string_view name{}, password{};

  void Walk(Fields& f) {
    f.Target();
    f.Text("TableName", name);
    if (f.Tagged()) f.Password(password);
  }
};

// A request with no other fields than these.
struct TableRequest {
  Table table{};

  void Request(Fields& f) { table.Walk(f); }
};

// A request whose work goes on as a task.
struct TableTask : TableRequest {
  Handle task = 0;

  void Reply(Fields& f) { f.Id("TaskID", task); }
};

// Tables made, changed and removed

struct TableBuild {
  static constexpr Form kForms[] = {{0x211, "DatabaseTableBuild", kDatabase, kTagged}};
  bool overwrite = false;
  Table table{};
  TnxTableScope scope = TnxTableScope::tsPersistent;
  Carried<TnxDataDictionary> dictionary{};

  void Request(Fields& f) {
    f.Target();
    f.Flag("Overwrite", overwrite);
    if (f.Has(kNumber)) {
      f.Choice("TableScope", scope, kScopes);
      f.ShowFirst();
      f.Password(table.password);
    }
    f.Text("TableName", table.name);
    Carry(f, dictionary);
  }
};

struct TableRestructure {
  static constexpr Form kForms[] = {{0x714, "DatabaseTableRestructure2", kDatabase, kTagged},
                                    {0x214, "DatabaseTableRestructure", kDatabase, kTagged}};
  Table table{};
  Carried<TnxDataDictionary> dictionary{};
  Carried<TnxTableMapperDescriptor> mapper{};
  Handle task = 0;

  void Request(Fields& f) {
    f.Target();
    f.Text("TableName", table.name);
    const bool older = f.Is(0x214);
    if (!older) f.Password(table.password);
    Carry(f, dictionary);
    older ? CarryMappings(f, mapper) : Carry(f, mapper);
  }
  void Reply(Fields& f) { f.Id("TaskID", task); }
};

struct TableRename {
  static constexpr Form kForms[] = {{0x717, "DatabaseTableRename2", kDatabase, kTagged},
                                    {0x217, "DatabaseTableRename", kDatabase, kPacked}};
  std::string_view old_name{}, new_name{}, password{};

  void Request(Fields& f) {
    f.Target();
    f.Text("OldName", old_name);
    f.Text("NewName", new_name);
    if (f.Tagged()) f.Password(password);
  }
};

struct TableDelete : TableRequest {
  static constexpr Form kForms[] = {{0x718, "DatabaseTableDelete2", kDatabase, kTagged},
                                    {0x218, "DatabaseTableDelete", kDatabase, kPacked}};
};

struct TableEmpty : TableRequest {
  static constexpr Form kForms[] = {{0x719, "DatabaseTableEmpty2", kDatabase, kTagged},
                                    {0x219, "DatabaseTableEmpty", kDatabase, kPacked}};
};

struct TableChangePassword {
  static constexpr Form kForms[] = {{0x21B, "DatabaseTableChangePassword", kDatabase, kTagged}};
  Table table{};
  std::string_view new_password{};

  void Request(Fields& f) {
    table.Walk(f);
    f.Password(new_password);
  }
};

// Indices

struct TableAddIndex {
  static constexpr Form kForms[] = {{0x215, "DatabaseTableAddIndex", kDatabase, kTagged}};
  Table table{};
  Carried<TnxIndexDescriptor> index{};
  bool new_default = false;

  // The fields that older clients leave out come before the ID of the database.
  void Request(Fields& f) {
    if (f.Has(kText)) {
      f.Password(table.password);
      f.Flag("", new_default);
    }
    f.Target();
    f.Text("TableName", table.name);
    Carry(f, index);
  }
};

// Which index: that with the name or, where that is empty, with the number.
inline void WalkIndex(Fields& f, Table& table, std::string_view& name, int32_t& number) {
  table.Walk(f);
  f.Text("IndexName", name);
  f.Number("IndexID", number);
}

struct TableDropIndex {
  static constexpr Form kForms[] = {{0x716, "DatabaseTableDropIndex2", kDatabase, kTagged},
                                    {0x216, "DatabaseTableDropIndex", kDatabase, kPacked}};
  Table table{};
  std::string_view index_name{};
  int32_t index_id = 0;

  void Request(Fields& f) { WalkIndex(f, table, index_name, index_id); }
};

struct TableRebuildIndex {
  static constexpr Form kForms[] = {{0x713, "DatabaseTableRebuildIndex2", kDatabase, kTagged},
                                    {0x213, "DatabaseTableRebuildIndex", kDatabase, kPacked}};
  Table table{};
  std::string_view index_name{};
  int32_t index_id = 0;
  Handle task = 0;

  void Request(Fields& f) { WalkIndex(f, table, index_name, index_id); }
  void Reply(Fields& f) { f.Id("TaskID", task); }
};

// Long work on a table

struct TablePack : TableTask {
  static constexpr Form kForms[] = {{0x712, "DatabaseTablePack2", kDatabase, kTagged},
                                    {0x212, "DatabaseTablePack", kDatabase, kPacked}};
};

struct TableRecover : TableTask {
  static constexpr Form kForms[] = {{0x71A, "DatabaseTableRecover2", kDatabase, kTagged}};
};

// Refused, since it can't carry a password.
struct OldTableRecover : TableRequest {
  static constexpr Form kForms[] = {{0x21A, "DatabaseTableRecover", kDatabase, kPacked}};
};

struct TableBackup : TableTask {
  static constexpr Form kForms[] = {{0x21C, "DatabaseTableBackup", kDatabase, kTagged}};
  Handle target = 0;  // a database

  void Request(Fields& f) {
    table.Walk(f);
    f.Id("TrgDBaseID", target);
  }
};

struct TableVerifyChecksum : TableTask {
  static constexpr Form kForms[] = {{.number = 0x21D,
                                     .name = "DatabaseTableVerifyChecksum",
                                     .target = kDatabase,
                                     .request = kTagged,
                                     .since = 30900}};
  bool raw = false, force_recheck = false;

  void Request(Fields& f) {
    table.Walk(f);
    f.Flag("Raw", raw);
    f.Flag("ForceRechk", force_recheck);
  }
};

// Questions about tables

struct TableExists {
  static constexpr Form kForms[] = {{0x721, "DatabaseTableExists2", kDatabase, kTagged},
                                    {0x221, "DatabaseTableExists", kDatabase, kPacked}};
  Table table{};
  bool exists = false;
  bool may_be_system = true;  // older clients never find a system table

  void Request(Fields& f) {
    table.Walk(f);
    may_be_system = f.Tagged();
  }
  void Reply(Fields& f) { f.Flag("Exists", exists); }
};

struct TableGetDictionary : TableRequest {
  static constexpr Form kForms[] = {{0x722, "DatabaseTableGetDictionary2", kDatabase, kTagged},
                                    {0x222, "DatabaseTableGetDictionary", kDatabase, kPacked}};
  TnxMemoryStream dictionary{};

  void Reply(Fields& f) {
    if (!f.Failed()) f.Rest(dictionary);
  }
};

struct TableGetList {
  static constexpr Form kForms[] = {{0x223, "DatabaseTableGetList", kDatabase, kPacked, kTagged}};
  TnxStrings list{};

  void Request(Fields& f) { f.Target(); }
  void Reply(Fields& f) { f.Strings(list); }
};

struct GetChangedTables {
  static constexpr Form kForms[] = {
      {0x226, "DatabaseGetChangedTables", kDatabase, kPacked, kTagged}};
  TnxStrings tables{};

  void Request(Fields& f) { f.Target(); }
  void Reply(Fields& f) {
    if (!f.Failed()) f.Strings(tables);
  }
};

struct TableAutoIncGet {
  static constexpr Form kForms[] = {{0x224, "nmDatabaseTableAutoIncGet", kDatabase, kTagged}};
  Table table{};
  uint32_t value = 0;

  // The password, which older clients leave out, comes before the ID of the database.
  void Request(Fields& f) {
    if (f.Has(kText)) f.Password(table.password);
    f.Target();
    f.Text("TableName", table.name);
  }
  void Reply(Fields& f) { f.Number("", value); }
};

// Cursors

struct CursorOpen {
  static constexpr Form kForms[] = {{0x232, "DatabaseCursorOpen2", kDatabase, kTagged, kTagged},
                                    {0x231, "DatabaseCursorOpen", kDatabase, kPacked, kTagged}};
  Table table{};
  TnxOpenMode open_mode{};
  TnxShareMode share_mode{};
  uint32_t timeout = 0;
  Handle cursor = 0;
  int32_t index = 0;
  TnxMemoryStream dictionary{};

  void Request(Fields& f) {
    table.Walk(f);
    f.Choice("OpenMode", open_mode, kOpenModes);
    f.Choice("ShareMode", share_mode, kShareModes);
    f.Number("Timeout", timeout);
  }
  void Reply(Fields& f) {
    if (f.Failed()) return;
    f.Id("CursorID", cursor);
    f.Number("", index);
    f.Rest(dictionary);
  }
};

// The database's folder

// In kilobytes.
struct GetFreespace {
  static constexpr Form kForms[] = {{0x251, "DatabaseGetFreeSpace", kDatabase, kPacked}};
  int64_t free_space = 0;

  void Request(Fields& f) { f.Target(); }
  void Reply(Fields& f) { f.Number("FreeSpace", free_space); }
};

struct GetPath {
  static constexpr Form kForms[] = {{0x253, "DatabaseGetPath3", kDatabase, kPacked},
                                    {0x252, "DatabaseGetPath", kDatabase, kPacked}};
  std::string path{};

  void Request(Fields& f) { f.Target(); }
  void Reply(Fields& f) {
    f.RestAsText(path, f.Is(0x253));
    f.Note("Path", path);
  }
};

}  // namespace nx::message
