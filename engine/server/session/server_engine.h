#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/thread/engine_thread.h"
#include "engine/interface/base_server_engine.h"
#include "engine/server/session/alias_handler.h"
#include "engine/server/table/turns.h"

namespace nx {

class OpenFolders;
class TnxBaseSqlEngine;
class TnxBufferManager;

// Configurations store these bits.
enum TnxServerEngineOption : uint32_t {
  seoReadOnly = 1,  // folders on a disk
  // Every transaction is fail-safe. Without it a power cut during one change can leave a table
  // unreadable, so a host that keeps data sets it.
  seoForceFailSafe = 2,
  seoCloseInactiveFolders = 4,  // this and the next one are stored, but have no effect
  seoCloseInactiveTables = 8,
  seoInMemOnly = 16,         // every folder
  seoIsSecure = 32,          // only authenticated sessions; the engine authenticates none itself
  seoVerifyTableNames = 64,  // a table file that was copied under another name doesn't open
};
using TnxServerEngineOptions = uint32_t;

class EnxServerEngineException : public EnxStateComponentException {
 public:
  using EnxStateComponentException::EnxStateComponentException;
};

// The engine in this process: the owner of the block cache, the folders and the aliases.
//
// A host calls RegisterServerClasses, sets the engine up while it is inactive, opens it, and opens
// sessions on it. While it is started, a timer closes what nobody has used for long.
class TnxServerEngine final : public TnxBaseServerEngine {
 public:
  TnxServerEngine();
  ~TnxServerEngine() override;
  [[nodiscard]] std::string_view ClassName() const override { return "TnxServerEngine"; }
  void SetName(std::string_view name) override;

  [[nodiscard]] Guid ServerGuid() const override { return guid_; }
  [[nodiscard]] std::string ServerName() const override { return server_name_; }
  void SetServerName(std::string_view name);
  [[nodiscard]] TnxServerEngineOptions Options() const { return options_; }
  void SetOptions(TnxServerEngineOptions options);
  // The memory of the block cache, in megabytes. Below 1 the engine goes by the machine's memory.
  [[nodiscard]] int32_t MaxRAM() const { return max_ram_; }
  void SetMaxRAM(int32_t megabytes) { Change(max_ram_, megabytes); }
  // The folder for blocks that don't fit in memory; empty for the system's temporary folder.
  [[nodiscard]] const std::string& TempStorePath() const { return temp_store_path_; }
  void SetTempStorePath(const std::string& path) { Change(temp_store_path_, path); }
  // How much room such blocks may take, in megabytes. A negative number lets the engine go by the
  // free space of the disk.
  [[nodiscard]] int32_t TempStoreSize() const { return temp_store_size_; }
  void SetTempStoreSize(int32_t megabytes) { Change(temp_store_size_, megabytes); }
  [[nodiscard]] const std::string& TableExtension() const { return table_extension_; }
  void SetTableExtension(std::string extension);
  // May be null. It is started before this engine; when it is destroyed, this one is closed.
  [[nodiscard]] TnxBaseSqlEngine* SqlEngine() const { return sql_engine_; }
  void SetSqlEngine(TnxBaseSqlEngine* engine);
  [[nodiscard]] TnxSimpleAliasHandler& AliasHandler() { return alias_handler_; }

  // What the two sizes become, in megabytes, where they are left to the engine.
  static uint32_t AutomaticMaxRAM(uint64_t physical_bytes);
  static uint32_t AutomaticTempStoreSize(uint32_t max_ram, uint64_t free_bytes,
                                         uint64_t largest_file);

  // kUnknownUser for everybody with seoIsSecure.
  ErrorCode SessionOpenEx(std::shared_ptr<TnxAbstractSession>& session,
                          const Login& login) override;

  // BufferManager needs an active engine, Folders a started one.
  [[nodiscard]] TnxBufferManager& BufferManager() const { return *buffer_manager_; }
  [[nodiscard]] OpenFolders& Folders() const { return *folders_; }
  [[nodiscard]] Turns& WriterTurns() { return turns_; }
  [[nodiscard]] int32_t FolderCount() const { return Count(ObjectKind::kFolder); }
  [[nodiscard]] int32_t TableCount() const { return Count(ObjectKind::kTable); }

  // Also knows "<AliasHandler>" and "<Registry>".
  HResult bseCreateInstance(std::string_view name, const InstanceRequest& request,
                            std::shared_ptr<InxInterface>& instance) override;
  void GetStatsValues(Statistics& statistics) const override;

  void GetConfigSettings(TnxBaseSettings& settings) const override;
  [[nodiscard]] std::string GetDisplayOnlyValue(std::string_view setting) const override;
  void LoadConfig(TnxBaseComponentConfiguration& config) override;
  void SaveConfig(TnxBaseComponentConfiguration& config) const override;
  void SaveSettingsToStream(TnxWriter& writer) const override;
  void LoadSettingsFromStream(TnxReader& reader) override;

 private:
  void DoInitializing() override;
  void DoStarting() override;
  void DoStopping() override;
  void DoDeactivating() override;
  [[nodiscard]] bool DependsOn(const TnxStateComponent& other) const override;
  void DependentDestroyed(TnxComponent& other) override;

  template <typename Value>
  void Change(Value& setting, const Value& value) {
    if (value == setting) return;
    CheckInactive();
    setting = value;
  }

  const Guid guid_ = nxNewGuid();
  Turns turns_;
  std::string server_name_;
  TnxServerEngineOptions options_ = 0;
  int32_t max_ram_ = -1;
  std::string temp_store_path_;
  int32_t temp_store_size_ = -1;
  std::string table_extension_;
  TnxBaseSqlEngine* sql_engine_ = nullptr;
  TnxSimpleAliasHandler alias_handler_;

  mutable std::mutex parts_mutex_;  // keeps the next two for the statistics, which anybody may ask
  std::unique_ptr<TnxBufferManager> buffer_manager_;
  std::unique_ptr<OpenFolders> folders_;
  std::optional<TnxSimpleTimerThread> clean_up_;
};

}  // namespace nx
