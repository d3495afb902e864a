#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/interface/engine_types.h"
#include "engine/protocol/message/common_messages.h"
#include "engine/protocol/message/enumerations.h"

namespace nx::message {

// Aliases. The older generation can't make folders.

struct AliasAdd {
  static constexpr Form kForms[] = {{0x106, "SessionAliasAdd3", kSession, kTagged},
                                    {0x101, "SessionAliasAdd", kSession, kPacked}};
  std::string_view alias{}, path{};
  bool enforce = false;

  void Request(Fields& f) {
    f.Text("Alias", alias);
    f.Text("Path", path);
    if (f.Tagged()) f.Flag("Enforce", enforce);
  }
};

struct AliasDelete {
  static constexpr Form kForms[] = {{0x107, "SessionAliasDelete3", kSession, kTagged},
                                    {0x102, "SessionAliasDelete", kSession, kPacked}};
  std::string_view alias{};

  void Request(Fields& f) { f.Text("Alias", alias); }
};

struct AliasModify {
  static constexpr Form kForms[] = {{0x108, "SessionAliasModify3", kSession, kTagged},
                                    {0x103, "SessionAliasModify", kSession, kPacked}};
  std::string_view alias{}, new_name{}, new_path{};
  bool enforce = false;

  void Request(Fields& f) {
    f.Text("Alias", alias);
    f.Text("NewName", new_name);
    f.Text("NewPath", new_path);
    if (f.Tagged()) f.Flag("Enforce", enforce);
  }
};

struct AliasGetList {
  static constexpr Form kForms[] = {{0x104, "SessionAliasGetList", kSession, kPacked, kTagged}};
  std::vector<TnxAliasDescriptor> list{};

  void Request(Fields&) {}
  // A list in which each name is followed by its path.
  void Reply(Fields& f) {
    if (f.Failed()) return;
    std::vector<std::string> lines;
    for (const auto& [alias, path] : list) lines.insert(lines.end(), {alias, path});
    f.Strings(lines);
    if (!f.Reading()) return;
    list.clear();
    for (size_t i = 0; i + 1 < lines.size(); i += 2) list.push_back({lines[i], lines[i + 1]});
  }
};

struct AliasGetPath {
  static constexpr Form kForms[] = {{0x109, "SessionAliasGetPath3", kSession, kTagged, kTagged},
                                    {0x105, "SessionAliasGetPath", kSession, kPacked, kPacked}};
  std::string_view alias{};
  std::string path{};

  void Request(Fields& f) { f.Text("Alias", alias); }
  void Reply(Fields& f) {
    if (!f.Tagged() || !f.Failed()) f.Text("Path", path);
  }
};

// Passwords

struct PasswordAdd {
  static constexpr Form kForms[] = {{0x141, "SessionPasswordAdd", kSession, kTagged}};
  std::string_view password{};

  void Request(Fields& f) { f.Password(password); }
};

struct PasswordRemove {
  static constexpr Form kForms[] = {{0x142, "SessionPasswordRemove", kSession, kTagged}};
  std::string_view password{};

  void Request(Fields& f) { f.Password(password); }
};

struct PasswordRemoveAll {
  static constexpr Form kForms[] = {{0x143, "SessionPasswordRemoveAll", kSession, kPacked}};
  void Request(Fields&) {}
};

// Databases and transaction contexts

struct DatabaseOpen {
  static constexpr Form kForms[] = {{0x122, "SessionDatabaseOpen2", kSession, kTagged, kTagged},
                                    {0x121, "SessionDatabaseOpen", kSession, kPacked, kPacked}};
  std::string_view alias_type{}, alias{};
  Handle context = 0;  // if 0, the database gets a context of its own, whose ID is in the reply
  TnxOpenMode open_mode{};
  TnxShareMode share_mode{};
  uint32_t timeout = 0;
  Handle own_context = 0, database = 0;

  void Request(Fields& f) {
    f.Text("AliasType", alias_type);
    f.Text("Alias", alias);
    if (f.Tagged()) f.Id("", context);
    f.Choice("OpenMode", open_mode, kOpenModes);
    f.Choice("ShareMode", share_mode, kShareModes);
    f.Number("Timeout", timeout);
  }
  void Reply(Fields& f) {
    if (f.Tagged()) {
      if (f.Failed()) return;
      bool has_own = context == 0;
      f.Flag("", has_own);
      if (has_own) f.Id("TransCtx", own_context);
    }
    f.Id("DBaseID", database);
  }
};

struct TransContextCreate {
  static constexpr Form kForms[] = {{.number = 0x151,
                                     .name = "SessionTransContextCreate",
                                     .target = kSession,
                                     .request = kPacked,
                                     .unlogged = Unlogged::kSession}};
  uint32_t timeout = 0;
  Handle context = 0;

  void Request(Fields& f) { f.Number("Timeout", timeout); }
  void Reply(Fields& f) { f.Id("TransCtx", context); }
};

// The session itself, and the engine

struct CloseInactiveFolders {
  static constexpr Form kForms[] = {{0x111, "SessionCloseInactiveFolders", kSession, kPacked}};
  void Request(Fields&) {}
};

struct CloseInactiveTables {
  static constexpr Form kForms[] = {{0x112, "SessionCloseInactiveTables", kSession, kPacked}};
  void Request(Fields&) {}
};

struct GetRegisteredClassList {
  static constexpr Form kForms[] = {
      {0x131, "SessionGetRegisteredEngines", kSession, kPacked, kTagged}};
  TnxClassListType type{};
  TnxStrings list{};

  void Request(Fields& f) { f.Choice("SubEngine", type, kClassLists); }
  void Reply(Fields& f) {
    if (!f.Failed()) f.Strings(list);
  }
};

struct SessionFailed {
  static constexpr Form kForms[] = {{0x1F1, "SessionFailed", kSession, kPacked}};
  void Request(Fields&) {}
};

struct SessionFailedPermanent {
  static constexpr Form kForms[] = {{0x1F2, "SessionFailedPermanent", kSession, kPacked}};
  void Request(Fields&) {}
};

}  // namespace nx::message
