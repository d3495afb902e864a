#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/storage/file/block_access.h"
#include "engine/storage/index/indices_engine.h"
#include "engine/storage/table/auto_inc_engine.h"
#include "engine/storage/table/blob_engine.h"
#include "engine/storage/table/record_engine.h"

namespace nx {

class TnxBaseTableDescriptor;
class TnxNestedTableDescriptor;

// An open table: its part of the description, and the engines that keep what it describes.
//
// Either a root, which has files, or a table inside another one, which belongs to that one and
// lives in the files of the root. Who changes records keeps the other engines in step with them.
class TnxServerBaseTable {
 public:
  // A table inside another one. With a transaction it is being created.
  TnxServerBaseTable(TnxServerBaseTable& parent, const TnxNestedTableDescriptor& descriptor,
                     TnxBaseTransaction* creating);
  TnxServerBaseTable(const TnxServerBaseTable&) = delete;
  TnxServerBaseTable& operator=(const TnxServerBaseTable&) = delete;

  // The names from the root on: "Orders:Lines:Notes".
  [[nodiscard]] std::string FullName() const;
  // Follows a path of such names from here, in which "." stays and ".." goes up. Throws
  // kTableDoesNotExist.
  [[nodiscard]] TnxServerBaseTable& GetChild(std::string_view path);

  [[nodiscard]] const TnxBaseTableDescriptor& TableDescriptor() const { return *descriptor_; }

  [[nodiscard]] TnxBaseRecordEngine& RecordEngine() const { return *engines_->records; }
  // Null where the description has none.
  [[nodiscard]] TnxBaseBlobEngine* BlobEngine() const { return engines_->blobs.get(); }
  [[nodiscard]] TnxSimpleAutoIncEngine* AutoIncEngine() const { return engines_->auto_inc.get(); }
  [[nodiscard]] TnxSimpleIndicesEngine* IndicesEngine() const { return engines_->indices.get(); }

  // The transaction or a level of it was rolled back: what the engines remember of it is void, here
  // and in the tables inside.
  void ForgetChanges(const TnxBaseTransaction& transaction);

 protected:
  explicit TnxServerBaseTable(std::string name) : name_(std::move(name)) {}

  // With those of the tables inside.
  void OpenEngines(const TnxBaseTableDescriptor& descriptor, TnxBaseTransaction* creating);
  void CloseEngines();

  std::string name_;
  std::deque<TnxBlockAccess> block_access_;  // one for each file of the root

 private:
  struct Engines {
    Engines(const TnxBaseTableDescriptor& descriptor, BlockAccessList files,
            TnxBaseTransaction* creating);

    std::unique_ptr<TnxBaseBlobEngine> blobs;
    std::unique_ptr<TnxBaseRecordEngine> records;
    std::unique_ptr<TnxSimpleAutoIncEngine> auto_inc;
    std::unique_ptr<TnxSimpleIndicesEngine> indices;
  };

  TnxServerBaseTable* const parent_ = nullptr;  // none of a root
  const TnxBaseTableDescriptor* descriptor_ = nullptr;
  std::optional<Engines> engines_;
  std::vector<std::unique_ptr<TnxServerBaseTable>> children_;
};

}  // namespace nx
