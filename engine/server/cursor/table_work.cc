/*
 * Reads and writes single fields of a raw record, and copies a BLOB piece by piece from a source
 * to a callback or a storage engine. The field functions find their place in the record through
 * the table's descriptor and treat null and 0 as the same thing. Both copy functions run the same
 * loop; the one for an engine only supplies the write.
 */
#include "engine/server/cursor/table_work.h"

#include <algorithm>

#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/server/table/server_base_table.h"

namespace nx {

uint32_t AutoIncOf(const TnxServerBaseTable& table, const std::byte* record) {
  if (table.AutoIncField() < 0 || table.AutoIncEngine() == nullptr) return 0;
  const std::byte* value =
      table.TableDescriptor().FieldsDescriptor().GetRecordField(table.AutoIncField(), record);
  return value == nullptr ? 0 : Load<uint32_t>(value);
}

RefNr BlobOf(const TnxServerBaseTable& table, const std::byte* record, int32_t field) {
  const std::byte* value = table.TableDescriptor().FieldsDescriptor().GetRecordField(field, record);
  return value == nullptr ? 0 : Load<RefNr>(value);
}

void SetBlob(const TnxServerBaseTable& table, std::byte* record, int32_t field, RefNr blob) {
  const FieldSlot slot = table.TableDescriptor().FieldsDescriptor().SlotAt(field);
  // The number is stored even when it is 0, so a field that becomes null doesn't keep its former
  // number.
  Store<RefNr>(record + slot.offset, blob);
  slot.SetNull(record, blob == 0);
}

void RefuseBlobs() {
  throw EnxServerException(ErrorCode::kNotSupported,
                           "Operation not supported by TnxNullBlobHandler");
}

uint32_t CopyBlobContent(BlobSource source, TnxBaseBlobEngine& engine,
                         TnxBaseTransaction& transaction, RefNr blob, uint32_t max_length) {
  return CopyBlobContent(source, max_length, [&](uint32_t offset, Bytes bytes) {
    engine.Write(transaction, blob, offset, bytes);
  });
}

uint32_t CopyBlobContent(BlobSource source, uint32_t max_length,
                         FunctionRef<void(uint32_t offset, Bytes bytes)> write) {
  constexpr uint32_t kPart = 1 << 20;
  TnxMemoryStream part;
  uint32_t copied = 0;
  while (copied < max_length) {
    // The source appends to the stream, so without this the earlier bytes would be written again
    // at the next offset.
    part.Clear();
    nxCheckErrorCode(source(copied, std::min(kPart, max_length - copied), part));
    const Bytes bytes = part.Memory();
    if (!bytes.empty()) write(copied, bytes);
    copied += static_cast<uint32_t>(bytes.size());
    // A short part marks the end. A BLOB of exactly 2 MiB, read without a limit, takes a third
    // call, which appends nothing and ends the loop with 2097152 copied.
    if (bytes.size() < kPart) break;
    CheckThreadTimeout();
  }
  return copied;
}

}  // namespace nx
