#pragma once

#include <string_view>

#include "engine/dictionary/descriptor/data_dictionary.h"

namespace nx {

class TnxBaseFile;
class TnxBaseTransaction;
class TnxSimpleStreamEngine;

// The description of an open table, which the table's main file carries as the stream "DICT".
class TnxServerDataDict final : public TnxDataDictionary {
 public:
  // Servers and other programs have encryption engines of their own.
  explicit TnxServerDataDict(bool for_server) : for_server_(for_server) {}

  // Also checks what the file format and the engines that the table names can do.
  void CheckValid(bool for_build) override;
  // The block size without the bytes that the encryption engine and the file format need.
  [[nodiscard]] uint32_t UsableBlockSize(TnxBlockSize size) const override;

  // Both leave the dictionary read-only, under the name that the table has now. A file without one
  // is refused with kCannotOpenFile.
  void ReadFromFile(const TnxSimpleStreamEngine& streams, const TnxBaseFile& file,
                    std::string_view name);
  void WriteToFile(TnxSimpleStreamEngine& streams, TnxBaseTransaction& transaction,
                   std::string_view name);

 private:
  const bool for_server_;
};

}  // namespace nx
