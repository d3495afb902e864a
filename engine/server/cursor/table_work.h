#pragma once

#include <cstdint>

#include "engine/base/function_ref.h"
#include "engine/storage/cache/block_scope.h"
#include "engine/storage/table/blob_engine.h"

namespace nx {

class TnxServerBaseTable;

// Small steps that cursors, BLOB handlers and results have in common.

// Runs one call of a storage engine in a BlockScope. The call's result mustn't point into a block.
template <typename Work>
auto InScope(Work work) {
  const BlockScope scope;
  return work();
}

// The value of a record's auto-increment field; 0 when it is null or the table has no counter.
uint32_t AutoIncOf(const TnxServerBaseTable& table, const std::byte* record);

// The number in a BLOB field; 0 when it is null.
RefNr BlobOf(const TnxServerBaseTable& table, const std::byte* record, int32_t field);
// 0 makes the field null.
void SetBlob(const TnxServerBaseTable& table, std::byte* record, int32_t field, RefNr blob);

// What a table without BLOBs throws.
[[noreturn]] void RefuseBlobs();

inline constexpr uint32_t kWholeBlob = UINT32_MAX;

// Reads a part of some BLOB and appends it to the stream. Behind the end of the BLOB there is
// nothing to append, which is no error.
using BlobSource = FunctionRef<ErrorCode(uint32_t offset, uint32_t length, TnxStream& stream)>;
// Reads a BLOB from its start and gives it to `write`, a megabyte at a time. Returns how many bytes
// that were. Throws the error that the source returns.
uint32_t CopyBlobContent(BlobSource source, uint32_t max_length,
                         FunctionRef<void(uint32_t offset, Bytes bytes)> write);
// Writes the bytes into a BLOB of the engine.
uint32_t CopyBlobContent(BlobSource source, TnxBaseBlobEngine& engine,
                         TnxBaseTransaction& transaction, RefNr blob,
                         uint32_t max_length = kWholeBlob);

}  // namespace nx
