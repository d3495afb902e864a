#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/server/table/server_base_table.h"
#include "engine/server/table/server_data_dict.h"
#include "engine/storage/file/base_file.h"
#include "engine/storage/table/stream_engine.h"

namespace nx {

class TnxBaseTransactionMgr;
class TnxBufferManager;

// Table files are named after the table and this. Further files of a table have extensions of their
// own.
inline constexpr std::string_view kTableExtension = "nx1";

// How long a table lives and who sees it. All but persistent ones are in memory and vanish with
// their object.
enum class TnxTableScope : uint8_t { tsPersistent, tsTempGlobal, tsTempDatabase, tsTempUnnamed };

// An open table with its files and its dictionary, shared by everybody who uses it.
//
// Belongs to its folder, where one thread makes, opens and closes it. Made without its files; then
// srtCreate or srtOpen is called, once. When that fails, the table is good for nothing but its
// destruction, which closes what was opened.
class TnxServerRootTable final : public TnxServerBaseTable {
 public:
  struct Options {
    TnxTableScope scope = TnxTableScope::tsPersistent;
    TnxOpenMode open_mode = TnxOpenMode::omReadWrite;
    TnxShareMode share_mode = TnxShareMode::smExclusive;
    bool for_server = false;  // a table that the server keeps for itself
  };

  // Both are older than the table. The name has no extension.
  TnxServerRootTable(TnxBufferManager& manager, TnxBaseTransactionMgr& folder, std::string name,
                     const Options& options);
  ~TnxServerRootTable();

  // Makes the files, which don't exist yet, in a transaction of its own. After a failure none of
  // them is there.
  void srtCreate(const TnxDataDictionary& dictionary);
  // Finds the files in whatever case; the table takes the spelling on the disk. Throws
  // kTableDoesNotExist also when others keep the files to themselves.
  void srtOpen();
  // What was committed is durable then, or this throws. The destructor closes too, but a failure is
  // lost there.
  void srtCloseFiles();

  [[nodiscard]] const std::string& Name() const { return name_; }
  // omReadOnly as soon as one of the files can't be changed.
  [[nodiscard]] TnxOpenMode OpenMode() const { return options_.open_mode; }
  [[nodiscard]] const TnxServerDataDict& Dictionary() const { return dictionary_; }
  [[nodiscard]] TnxSimpleStreamEngine& StreamEngine() { return *streams_; }

 private:
  TnxBaseFile& OpenFile(std::string_view extension, bool write_through, bool create,
                        TnxBaseFile::Settings settings);
  void CreateFile(const TnxFileDescriptor& descriptor, TnxBaseTransaction& transaction);
  void OpenExistingFile(std::string_view extension);
  void ConfigureFiles();
  void WriteName(TnxBaseTransaction& transaction);
  void DeleteFiles();

  TnxBufferManager& manager_;
  TnxBaseTransactionMgr& folder_;
  Options options_;
  TnxServerDataDict dictionary_;
  std::vector<std::unique_ptr<TnxBaseFile>> files_;  // the main file first
  std::unique_ptr<TnxSimpleStreamEngine> streams_;
};

}  // namespace nx
