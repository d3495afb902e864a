/*
 * Builds and tears down what a database engine needs as it changes state, and refuses changes to
 * its settings while they are in use. Initializing creates the block cache from the size settings;
 * starting puts the open folders on it and then starts the clean-up timer. Stopping and
 * deactivating undo this in reverse. Both pointers are replaced under parts_mutex_, so that
 * GetStatsValues can ask for figures in whatever state the engine is.
 */
#include "engine/server/session/server_engine.h"

#include <malloc.h>

#include <algorithm>
#include <filesystem>

#include "engine/base/identifiers.h"
#include "engine/base/memory_status.h"
#include "engine/base/service/class_factories.h"
#include "engine/base/service/error_conversion.h"
#include "engine/server/folder/open_folders.h"
#include "engine/server/session/server_session.h"
#include "engine/server/session/server_statement.h"
#include "engine/storage/cache/spare_memory.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {
namespace {

constexpr std::chrono::seconds kCleanUpInterval{1};

// What queries leave for the next ones goes back to the system once nobody has wanted it for a
// while.
void GiveBackSpareMemory(Ticks now) {
  constexpr Ticks kLongestSpare = 10'000;
  // The minimum keeps the subtraction from going below zero: at a count of 4000 the result is 0,
  // at 25'000 it is 15'000.
  const Ticks since = now - std::min(now, kLongestSpare);
  // Both calls are made before the test, because || between the calls themselves would skip the
  // pages whenever pieces were freed.
  const bool pieces = FreeSparePieces(since);
  const bool pages = FreeSparePages(since);
  if (pieces || pages) malloc_trim(0);
}

}  // namespace

TnxServerEngine::TnxServerEngine() : table_extension_(kTableExtension) {
  alias_handler_.SetDisplayName("Aliases");
  LinkComponent(alias_handler_);
}

// Has to happen in this destructor: in a base class's, virtual calls would no longer reach the
// Do... methods here, and the members they use would be gone.
TnxServerEngine::~TnxServerEngine() { PrepareDestroy(); }

void TnxServerEngine::SetName(std::string_view name) {
  TnxBaseServerEngine::SetName(name);
  alias_handler_.SetName(name.empty() ? std::string() : std::string(name) + "_AliasHandler");
}

void TnxServerEngine::SetServerName(std::string_view name) {
  CheckInactive();
  server_name_ = name;
}

void TnxServerEngine::SetOptions(TnxServerEngineOptions options) {
  CheckInactive();
  options_ = options;
}

void TnxServerEngine::SetTableExtension(std::string extension) {
  // Comes before the state check, so that setting the present value again is no error on an active
  // engine.
  if (extension == table_extension_) return;
  CheckInactive();
  const ErrorCode check = nxCheckIdentifier(extension, ErrorCode::kInvalidFileExtension,
                                            EmptyNames::kRefuse, SystemNames::kAllow);
  if (check != ErrorCode::kSuccess) throw EnxServerEngineException(*this, check);
  table_extension_ = std::move(extension);
}

void TnxServerEngine::SetSqlEngine(TnxBaseSqlEngine* engine) {
  if (engine == sql_engine_) return;
  CheckInactive();
  if (sql_engine_ != nullptr) UnlinkComponent(*sql_engine_);
  sql_engine_ = engine;
  if (sql_engine_ != nullptr) LinkComponent(*sql_engine_);
}

bool TnxServerEngine::DependsOn(const TnxStateComponent& other) const {
  return &other == sql_engine_;
}

// The pointer is cleared after Close, because DoStopping still reads it.
void TnxServerEngine::DependentDestroyed(TnxComponent& other) {
  if (&other != sql_engine_) return;
  Close();
  sql_engine_ = nullptr;
}

// Leaves a fifth of the memory to others, but at least 2048 MB, and takes no less than half. With
// 20000 MB, 4000 are left and 16000 taken. With 1000 MB the difference is -1048, which is why the
// sums are signed, and half wins: 500.
uint32_t TnxServerEngine::AutomaticMaxRAM(uint64_t physical_bytes) {
  const auto total = static_cast<int64_t>(physical_bytes >> 20);
  const int64_t left_to_others = std::max<int64_t>(total * 2 / 10, 2048);
  return static_cast<uint32_t>(std::max(total - left_to_others, total / 2));
}

uint32_t TnxServerEngine::AutomaticTempStoreSize(uint32_t max_ram, uint64_t free_bytes,
                                                 uint64_t largest_file) {
  // Dividing bytes by three megabytes gives a third in megabytes. With 6000 MB free, a larger file
  // limit and a cache of 1000 MB, the third is 2000 and stays below ten times the cache, so 2000
  // is the result.
  const uint64_t third = std::min(free_bytes, largest_file) / (3 << 20);
  return static_cast<uint32_t>(std::min(uint64_t{max_ram} * 10, third));
}

void TnxServerEngine::DoInitializing() {
  std::string folder(Trim(temp_store_path_));
  if (folder.empty()) folder = std::filesystem::temp_directory_path().string();
  folder = TnxServerFolder::Expand(folder);
  const uint32_t max_ram =
      max_ram_ >= 1 ? static_cast<uint32_t>(max_ram_) : AutomaticMaxRAM(nxGetMemoryStatus().total);
  FileSystem& disk = FileSystem::Instance();
  auto manager = std::make_unique<TnxBufferManager>(folder);
  manager->SetMaxRAM(max_ram);
  // Unlike the cache size, 0 is taken literally here; a negative number asks for the automatic
  // size.
  manager->SetTempStoreSize(
      temp_store_size_ >= 0
          ? static_cast<uint32_t>(temp_store_size_)
          : AutomaticTempStoreSize(max_ram, disk.FreeSpace(folder), disk.MaxFileSize(folder)));
  // The manager is complete by now, so the lock covers just the move, and a failure above leaves
  // buffer_manager_ as it was.
  const std::lock_guard lock(parts_mutex_);
  buffer_manager_ = std::move(manager);
}

void TnxServerEngine::DoStarting() {
  const auto has = [this](TnxServerEngineOption option) { return (options_ & option) != 0; };
  const TnxServerFolder::Settings settings = {.extension = table_extension_,
                                              .in_memory = has(seoInMemOnly),
                                              .read_only = has(seoReadOnly),
                                              .force_fail_safe = has(seoForceFailSafe),
                                              .verify_names = has(seoVerifyTableNames)};
  {
    const std::lock_guard lock(parts_mutex_);
    folders_ = std::make_unique<OpenFolders>(*this, *buffer_manager_, settings);
  }
  // The callback uses folders_ without a lock or a null test. That works because the folders are
  // created before the timer, and DoStopping ends the timer before it takes them away.
  clean_up_.emplace("nx clean-up", kCleanUpInterval, [this] {
    folders_->CloseTablesForRecovery();
    folders_->CloseReplaced();
    folders_->CloseOldest(NowTicks());
    GiveBackSpareMemory(NowTicks());
  });
  TnxBaseServerEngine::DoStarting();
}

void TnxServerEngine::DoStopping() {
  clean_up_.reset();
  // A failure in the SQL engine mustn't keep this engine from stopping.
  if (sql_engine_ != nullptr) IgnoreFailure([this] { sql_engine_->PrepareShutdown(); });
  TnxBaseServerEngine::DoStopping();
  // Locals are destroyed in reverse order, so this one has to be declared before the lock.
  std::unique_ptr<OpenFolders> folders;  // closed after the lock is released
  const std::lock_guard lock(parts_mutex_);
  folders.swap(folders_);
}

void TnxServerEngine::DoDeactivating() {
  const std::lock_guard lock(parts_mutex_);
  // The cache goes last, since the folders were built on it.
  buffer_manager_.reset();
}

ErrorCode TnxServerEngine::SessionOpenEx(std::shared_ptr<TnxAbstractSession>& session,
                                         const Login& login) {
  session = nullptr;
  CheckStarted();
  try {
    Owned opened = TnxServerSession::Make<TnxServerSession>(*this, login);
    // Returning here drops the new session, which its owner still holds; the caller's pointer
    // stays null.
    if ((options_ & seoIsSecure) != 0 && !opened->Authenticated()) return ErrorCode::kUnknownUser;
    session = opened.Release();
    return ErrorCode::kSuccess;
  } catch (...) {
    return nxConvertException(nullptr, EventLog(), nxEngineVersion);
  }
}

HResult TnxServerEngine::bseCreateInstance(std::string_view name, const InstanceRequest& request,
                                           std::shared_ptr<InxInterface>& instance) {
  if (EqualIgnoringAsciiCase(name, "<AliasHandler>"))
    return alias_handler_.nxcCreateInstance(request, instance);
  if (EqualIgnoringAsciiCase(name, "<Registry>"))
    return ClassFactoryRegistry()->CreateInstance(request, instance);
  return TnxBaseServerEngine::bseCreateInstance(name, request, instance);
}

void TnxServerEngine::GetStatsValues(Statistics& statistics) const {
  TnxBaseServerEngine::GetStatsValues(statistics);
  const std::lock_guard lock(parts_mutex_);
  // Without folders nothing counts as inactive. With five tables open, three of them inactive, the
  // figures are 2 and 3.
  const auto folders = static_cast<int64_t>(folders_ ? folders_->InactiveFolderCount() : 0);
  const auto tables = static_cast<int64_t>(folders_ ? folders_->InactiveTableCount() : 0);
  AddFigure(statistics, "Active Folders", FolderCount() - folders);
  AddFigure(statistics, "Inactive Folders", folders);
  AddFigure(statistics, "Active Tables", TableCount() - tables);
  AddFigure(statistics, "Inactive Tables", tables);
  for (auto& line :
       buffer_manager_ ? buffer_manager_->GetStats() : TnxBufferManager::GetStatsStatic())
    statistics.push_back(std::move(line));
}

}  // namespace nx
