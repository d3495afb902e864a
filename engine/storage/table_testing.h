#pragma once

#include <memory>
#include <optional>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/storage/file/storage_testing.h"
#include "engine/storage/table/blob_engine.h"
#include "engine/storage/table/record_engine.h"

namespace nx {

// A table without its server: the description, the file, the engines, and the transaction that
// changes them, within a scope that is open as long as the table, unless a test ends it.
class DescribedTable {
 public:
  struct Settings {
    std::string path = "";  // none: in memory
    std::string_view records = "Static";
    std::string_view compression = "Null";  // of variable records
    std::string_view blobs = "nx1xDefault";
    std::vector<FieldSetup> fields = {{TnxFieldType::nxtInt32}};
    TnxBlockSize block_size = TnxBlockSize::nxbs4k;

    // Names tests that take settings as their parameter.
    friend std::ostream& operator<<(std::ostream& stream, const Settings& settings) {
      return stream << settings.records << ' ' << settings.compression << ' ' << settings.blobs
                    << ' ' << BlockSizeBytes(settings.block_size);
    }
  };
  explicit DescribedTable(const Settings& settings);

  [[nodiscard]] TnxBlockAccess& File() const { return file_->access; }
  [[nodiscard]] TnxBaseTransaction& Transaction() const { return *transaction_; }

  // Both end the transaction and begin the next one.
  void Commit();
  void Rollback();
  // Opens the table anew: all that is left is what was committed.
  void Reopen();

  TnxBufferManager manager{"/tmp"};
  std::optional<BlockScope> scope{std::in_place};
  TnxDataDictionary dictionary;
  std::unique_ptr<TnxBaseRecordEngine> records;
  std::unique_ptr<TnxBaseBlobEngine> blobs;

 private:
  void OpenFile();

  std::string path_;
  std::unique_ptr<TestTable> file_;
  std::unique_ptr<TestTransaction> transaction_;
};

}  // namespace nx
