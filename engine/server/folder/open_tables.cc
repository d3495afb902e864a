#include "engine/server/folder/open_tables.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "engine/interface/abstract_database.h"
#include "engine/server/table/table_in_use.h"
#include "engine/storage/file/disk_file.h"

namespace nx {
namespace {

// How long somebody who wants a table waits for the queries that still see its old blocks.
constexpr std::chrono::milliseconds kLongestQuery(300);

std::unique_ptr<TableUse> TryJoin(TnxServerRootTable& root, const OpenTables::Wish& wish) {
  TableUse::Mode mode = wish.mode;
  if (const ErrorCode access = root.srtCheckPasswords(wish.passwords);
      access == ErrorCode::kTableReadOnly) {
    mode.open = TnxOpenMode::omReadOnly;
  } else {
    nxCheckErrorCode(access);
  }
  return TableUse::TryJoin(root.GetChild(wish.child_path), wish.database, mode);
}

}  // namespace

OpenTables::~OpenTables() {
  for (const auto& [name, table] : All()) table->Abandon();
}

bool OpenTables::WasReplaced(const std::shared_ptr<TnxServerRootTable>& table, IdleUsers idle) {
  if (table == nullptr || table->Scope() != TnxTableScope::tsPersistent) return false;
  if (idle == IdleUsers::kLeave && table->InUse()) return false;
  const bool untouched = std::ranges::all_of(table->Files(), [](const TnxBlockAccess* file) {
    return file->File().Blocks().Disk()->IsUntouched();
  });
  if (untouched) return false;
  if (idle == IdleUsers::kAskToClose) table->Users().RequestClose();
  return !table->InUse();
}

// Joins the users of an open table while its name is looked up. So nobody else can join, or close
// the table, between the check and the use.
std::unique_ptr<TableUse> OpenTables::Use(std::string_view name, const Wish& wish) {
  for (bool asked = false;; asked = true) {
    std::shared_ptr<TnxServerRootTable> refusing;
    auto use = With(name, [&](const std::shared_ptr<TnxServerRootTable>& table) {
      if (table == nullptr || WasReplaced(table)) return std::unique_ptr<TableUse>();
      auto joined = TryJoin(*table, wish);
      if (joined == nullptr) refusing = table;
      return joined;
    });
    if (refusing == nullptr) return use;
    if (asked) {
      throw TableInUse(ErrorCode::kExclusiveUseRefused, *refusing, wish.database.asoSession());
    }
    refusing->Users().RequestClose();
  }
}

std::shared_ptr<TnxServerRootTable> OpenTables::Get(std::string_view name) {
  if (auto table = Find(name)) return table;
  throw EnxServerException(ErrorCode::kTableDoesNotExist);
}

bool OpenTables::Unused(std::string_view name, IdleUsers idle) {
  const auto table = Find(name);
  if (table == nullptr) return true;
  if (idle == IdleUsers::kAskToClose) table->Users().RequestClose();
  return !table->InUse();
}

void OpenTables::AwaitSnapshots(std::string_view name) {
  const auto table = Find(name);
  if (table == nullptr) return;
  const auto end = std::chrono::steady_clock::now() + kLongestQuery;
  while (table->KeepsOldBlocks() && std::chrono::steady_clock::now() < end &&
         GetThreadTimeoutRemaining() != 1)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

void OpenTables::CheckUnused(std::string_view name) {
  if (Unused(name)) return;
  const auto table = Find(name);
  throw table == nullptr ? EnxServerException(ErrorCode::kTableOpen)
                         : TableInUse(ErrorCode::kTableOpen, *table);
}

// The table stays in the list until its files are closed. A folder whose list isn't empty isn't
// closed either.
void OpenTables::Close(std::string_view name) {
  const auto table = Find(name);
  if (table == nullptr) return;
  table->End();
  Remove(name);
  table->RaiseCloseFailure();
}

void OpenTables::Put(std::string_view name, std::shared_ptr<TnxServerRootTable> table) {
  Close(name);
  Add(std::string(name), std::move(table));
  ++structure_generation;
}

void OpenTables::Rename(std::string_view old_name, std::string_view new_name) {
  Get(old_name)->Rename(new_name);
  Put(new_name, Remove(old_name));
}

}  // namespace nx
