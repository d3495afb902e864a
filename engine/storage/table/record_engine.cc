/*
 * Holds what record engines share: finding the engine class that a descriptor names, creating or
 * opening an engine through it, and helpers for the engines themselves. Creating is opening with
 * one step before it, the adding of the engine's section to the table's header. Both go through
 * the registry, so a class has to be registered there before a table that names it is used.
 */
#include "engine/storage/table/record_engine.h"

#include <algorithm>

#include "engine/dictionary/descriptor/data_dictionary.h"

namespace nx {
namespace {

const RecordEngineClass& ClassOf(const TnxBaseRecordDescriptor& descriptor) {
  return FindSubEngine(RecordEngines(), "Record", descriptor.RecordEngine());
}

}  // namespace

// Built on the first call, so it can be used during static initialization, in whatever order the
// files come.
ClassRegistry<RecordEngineClass>& RecordEngines() {
  static ClassRegistry<RecordEngineClass> engines;
  return engines;
}

TnxBaseRecordEngine::TnxBaseRecordEngine(const TnxBaseRecordDescriptor& descriptor,
                                         BlockAccessList files)
    : TnxBaseSubEngine(descriptor.ID(), FileAt(files, descriptor.FileNumber()).TableVersion()),
      file_(FileAt(files, descriptor.FileNumber())),
      record_length_(descriptor.Fields()->RecordLength()) {}

std::unique_ptr<TnxBaseRecordEngine> TnxBaseRecordEngine::CreateEngine(
    const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
    TnxBaseTransaction& transaction) {
  FileAt(files, descriptor.FileNumber())
      .AddHeaderSection(transaction, descriptor.HeaderSection(), ClassOf(descriptor).section_size);
  // Opening looks up the section that was just added, so it gets the same transaction.
  return OpenEngine(descriptor, files, &transaction);
}

std::unique_ptr<TnxBaseRecordEngine> TnxBaseRecordEngine::OpenEngine(
    const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
    const TnxBaseTransaction* transaction) {
  const RecordEngineClass& engine = ClassOf(descriptor);
  const uint16_t section =
      FileAt(files, descriptor.FileNumber())
          .FindHeaderSection(transaction, descriptor.HeaderSection(), engine.section_size);
  return engine.open(descriptor, files, section);
}

// A table without a record descriptor passes unchecked.
void TnxBaseRecordEngine::CheckValidDictionary(TnxBaseTableDescriptor& table) {
  if (table.RecordDescriptor() != nullptr) ClassOf(*table.RecordDescriptor()).check_valid(table);
}

void TnxBaseRecordEngine::CopyRecord(const TnxBaseTransaction* transaction, RefNr ref,
                                     std::byte* buffer) const {
  // Has to outlive the copying below, as the record may still be in its block.
  const BlockScope scope;
  const std::byte* record = ReadRecord(transaction, ref, buffer);
  if (record != buffer) std::copy_n(record, record_length_, buffer);
}

// Takes the first size code that offers enough and never lowers the file's own: if code 2 is the
// first to do, a file with 1 is raised to 2 and one with 3 stays. The table must have a record
// descriptor.
void TnxBaseRecordEngine::EnsureBlockSize(TnxBaseTableDescriptor& table, uint32_t usable_bytes) {
  TnxDataDictionary& dictionary = *table.Dictionary();
  TnxFileDescriptor& file =
      dictionary.FilesDescriptor().FileDescriptor(table.RecordDescriptor()->FileNumber());
  for (uint8_t code = 0; code < kFileBlockSizes; ++code) {
    const auto size = static_cast<TnxBlockSize>(code);
    if (dictionary.UsableBlockSize(size) < usable_bytes) continue;
    if (file.BlockSize() < size) file.SetBlockSize(size);
    return;
  }
  throw EnxServerException(ErrorCode::kRecordTooLong);
}

}  // namespace nx
