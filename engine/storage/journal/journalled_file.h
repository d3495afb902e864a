#pragma once

#include <exception>
#include <span>
#include <string>
#include <string_view>

#include "engine/base/error_code.h"
#include "engine/base/text.h"
#include "engine/storage/disk/block_types.h"
#include "engine/storage/disk/file_system.h"

namespace nx {

class TnxBaseTransactionMgr;

// What journals ask of a table file that they name. Any thread may call.
class JournalledFile {
 public:
  [[nodiscard]] virtual const std::string& Name() const = 0;
  // None for a file without journals.
  [[nodiscard]] virtual TnxBaseTransactionMgr* Folder() const = 0;
  // The committed content of these blocks, which may be in memory only, is durable in the table
  // when it returns. After a failure it may be tried again, unless the file refuses changes.
  virtual void MakeDurable(std::span<const TnxBlockNumber> blocks) = 0;
  // Only recovery can make the file whole; it refuses all further changes, and gives the
  // first reason. Takes no memory: that may be what has run out.
  virtual void Refuse(const std::exception_ptr& reason) = 0;
  [[nodiscard]] virtual bool Refuses() const = 0;

 protected:
  ~JournalledFile() = default;
};

using JournalledFiles = std::span<JournalledFile* const>;

// For two paths into one folder, which they may spell differently.
inline bool SameTable(std::string_view a, std::string_view b) {
  return EqualIgnoringAsciiCase(NameOf(a), NameOf(b));
}

}  // namespace nx
