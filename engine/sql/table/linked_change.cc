#include "engine/sql/table/linked_change.h"

#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <thread>

#include "engine/base/hash.h"
#include "engine/base/scope_exit.h"
#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/interface/names.h"
#include "engine/server/session/server_database.h"
#include "engine/sql/table/routine_dictionary.h"
#include "engine/sql/table/schema_changes.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// The mark has a column for each table, with its name for a description: the changed one, its new
// name or none, then the masters.
constexpr std::string_view kMarkPrefix = "$SQL$CHANGE$";
// The folders in which a change has failed half way, with the time of the next try: its tables may
// be in use, or the disk still full.
constexpr Ticks kBetweenTries = 1000;
std::atomic<bool> has_failed = false;
std::mutex failed_mutex;
std::map<std::string, Ticks> failed;

void NoteFailure(const TnxSqlDatabaseProxy& database, Ticks next_try) {
  std::string folder;
  (void)database.Database().GetPath(folder);
  const std::lock_guard lock(failed_mutex);
  failed[folder] = next_try;
  has_failed = true;
}

constexpr OpenOptions kAlone{.kind = OpenKind::kExclusive, .kept = false};

std::string MarkOf(std::string_view table) {
  std::string upper(table);
  for (char& c : upper) c = AsciiUpper(c);
  return fmt::format("{}{:08X}", kMarkPrefix, nxHashBytes(std::as_bytes(std::span(upper))));
}

}  // namespace

LinkedChange::LinkedChange(TnxSqlDatabaseProxy& database, std::string_view table, Tables masters,
                           std::string_view new_name)
    : database_(database), table_(table), new_name_(new_name), masters_(std::move(masters)) {
  if (masters_.empty() && database.Routines().GetTableTriggers(table).empty()) return;
  // Another session that looks for interrupted changes may remove the mark before this one has
  // opened it.
  while (mark_ == nullptr) WriteMark();
}

LinkedChange::LinkedChange(TnxSqlDatabaseProxy& database, std::unique_ptr<TnxSqlTableProxy> mark)
    : database_(database),
      table_(mark->GetField(0).Descriptor().fdDesc),
      new_name_(mark->GetField(1).Descriptor().fdDesc),
      mark_(std::move(mark)),
      patience_(0) {
  for (const TnxSqlFieldProxy& field : mark_->Fields().subspan(2))
    masters_[field.Descriptor().fdDesc];
}

LinkedChange::~LinkedChange() {
  IgnoreFailure([&] { TidyUp(); });
}

// Somebody may open a master in the moment in which it is closed to be built anew.
void LinkedChange::InsistOn(FunctionRef<void()> step) const {
  for (const Ticks end = NowTicks() + patience_;;) {
    try {
      return step();
    } catch (const EnxBaseException& error) {
      const bool in_use =
          error.Code() == ErrorCode::kExclusiveUseRefused || error.Code() == ErrorCode::kTableOpen;
      if (!in_use || NowTicks() >= end) throw;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

void LinkedChange::WriteMark() {
  TnxDataDictionary dictionary;
  const auto add = [&, &fields = dictionary.FieldsDescriptor()](std::string_view table) {
    fields.AddField(fmt::format("Table{}", fields.FieldCount()), table, {TnxFieldType::nxtBoolean});
  };
  add(table_);
  add(new_name_);
  for (const auto& [name, master] : masters_) add(name);
  database_.BuildTable(MarkOf(table_), dictionary);
  InsistOn([&] { mark_ = database_.OpenTable(MarkOf(table_), kAlone); });
}

void LinkedChange::ChangeMasters(FunctionRef<void(const std::string&, TnxDataDictionary&)> change) {
  for (auto& master : masters_) {
    const auto table = std::move(master.second);
    Restructure(*table, [&](TnxDataDictionary& dictionary) { change(master.first, dictionary); });
  }
}

void LinkedChange::Keep() {
  if (mark_ == nullptr) return;
  const std::string name = mark_->Name();
  mark_.reset();
  // A mark that stays does no harm: the next statement finds nothing to do and removes it.
  IgnoreFailure([&] { database_.DropTable(name); });
}

void LinkedChange::TidyUp() {
  if (mark_ == nullptr) return;
  const UninterruptedWork uninterrupted;
  auto mark = std::move(mark_);  // closed by a failure, but left for the next statement
  bool done = false;
  const ScopeExit note([&] {
    if (!done) NoteFailure(database_, patience_ > 0 ? 0 : NowTicks() + kBetweenTries);
  });
  std::map<std::string, TnxDataDictionary, LessIgnoringAsciiCase> stored;
  for (const std::string& name : {table_, new_name_}) {
    if (database_.TableExists(name))
      InsistOn([&] { database_.Database().sdTableGetDictionary(name, {}, stored[name]); });
  }
  const auto leads_nowhere = [&](const TnxReferenceDescriptor& reference) {
    if (!IsDetailIndexName(reference.TargetIndex)) return false;
    // Several sessions may have a "##" table of this name and share the reference. It leads nowhere
    // for sessions without such a table, and must stay all the same.
    if (IsDatabaseTemporaryTableName(reference.TargetCursor().TableName())) return false;
    if (!LeadsTo(reference, table_) && !LeadsTo(reference, new_name_)) return false;
    const auto table = stored.find(reference.TargetCursor().ReferencedTableName());
    return table == stored.end() || table->second.GetIndexFromName(reference.TargetIndex) < 0;
  };
  for (const auto& master : masters_) InsistOn([&] { TidyMaster(master.first, leads_nowhere); });
  if (stored.empty()) {
    for (const std::string& trigger : database_.Routines().GetTableTriggers(table_))
      database_.Routines().Delete(RoutineKind::kTrigger, trigger);
  }
  done = true;
  mark_ = std::move(mark);
  Keep();
}

void LinkedChange::TidyMaster(const std::string& name, ReferenceTest leads_nowhere) {
  auto master = std::move(masters_[name]);
  if (master == nullptr) master = database_.OpenTable(name, kAlone);
  if (master == nullptr) return;
  StructureChange change(*master);
  if (RemoveReferences(change.dictionary, leads_nowhere)) change.Apply();
}

void LinkedChange::FinishFailed(TnxSqlDatabaseProxy& database) noexcept {
  if (!has_failed || database.InTransaction()) return;
  IgnoreFailure([&] {
    std::string folder;
    (void)database.Database().GetPath(folder);
    {
      const std::lock_guard lock(failed_mutex);
      const auto found = failed.find(folder);
      if (found == failed.end() || NowTicks() < found->second) return;
      failed.erase(found);
      has_failed = !failed.empty();
    }
    FinishInterrupted(database);
  });
}

void LinkedChange::FinishInterrupted(TnxSqlDatabaseProxy& database) noexcept {
  IgnoreFailure([&] {
    if (database.InTransaction()) return;
    for (const std::string& name : database.Database().sdTableGetList(/*allow_system=*/true)) {
      if (!name.starts_with(kMarkPrefix)) continue;
      auto mark =
          database.OpenTable(name, {.kind = OpenKind::kExclusive, .raise = false, .kept = false});
      if (mark != nullptr) LinkedChange(database, std::move(mark));
    }
  });
}

}  // namespace nx
