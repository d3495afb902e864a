#include "engine/storage/table/record_engine.h"

#include "engine/dictionary/data_dictionary.h"

namespace nx {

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
    TnxBaseTransaction* transaction) {
  return FindSubEngine(RecordEngines(), "Record", descriptor.RecordEngine())
      .create(descriptor, files, transaction);
}

void TnxBaseRecordEngine::CheckValidDictionary(TnxBaseTableDescriptor& table) {
  if (table.RecordDescriptor() == nullptr) return;
  FindSubEngine(RecordEngines(), "Record", table.RecordDescriptor()->RecordEngine())
      .check_valid(table);
}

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
