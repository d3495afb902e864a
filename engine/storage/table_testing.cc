#include "engine/storage/table_testing.h"

#include "engine/dictionary/register_classes.h"
#include "engine/storage/register_classes.h"
#include "engine/storage/table_check.h"

namespace nx {

DescribedTable::DescribedTable(const Settings& settings) : path_(settings.path) {
  RegisterDictionaryClasses();
  RegisterStorageClasses();
  for (const FieldSetup& field : settings.fields) {
    const std::string name = "F" + std::to_string(dictionary.FieldsDescriptor().FieldCount());
    dictionary.FieldsDescriptor().AddField(name, "", field);
  }
  if (settings.records == "Variable") {
    auto& descriptor = static_cast<TnxHeapRecordDescriptor&>(
        dictionary.AddRecordDescriptor(TnxHeapRecordDescriptor::kClass));
    descriptor.AddRecordCompressionDescriptor().SetRecordCompressionEngine(settings.compression);
  }
  dictionary.RecordDescriptor()->SetRecordEngine(settings.records);
  dictionary.AddBlobDescriptor().SetBlobEngine(settings.blobs);
  dictionary.FilesDescriptor().FileDescriptor(0).SetBlockSize(settings.block_size);
  dictionary.CheckValid(true);
  CheckValidAll(dictionary);
  dictionary.MakeReadOnly();

  OpenFile();
  TnxBlockAccess* const files[] = {&File()};
  records = TnxBaseRecordEngine::CreateEngine(*dictionary.RecordDescriptor(), files, *transaction_);
  blobs = TnxBaseBlobEngine::CreateEngine(*dictionary.BlobDescriptor(), files, *transaction_);
  Commit();
}

void DescribedTable::OpenFile() {
  TnxBaseFile::Settings settings;
  if (path_.empty()) settings.attributes = nxfaTemporary;
  settings.block_size = dictionary.FilesDescriptor().FileDescriptor(0).BlockSize();
  transaction_.reset();
  file_.reset();
  file_ = std::make_unique<TestTable>(manager, path_.empty() ? "/memory/table" : path_, settings);
  transaction_ = std::make_unique<TestTransaction>(manager);
}

void DescribedTable::Commit() {
  transaction_->Commit();
  transaction_ = std::make_unique<TestTransaction>(manager);
}

void DescribedTable::Rollback() {
  transaction_->Rollback();
  transaction_ = std::make_unique<TestTransaction>(manager);
}

void DescribedTable::Reopen() {
  if (!path_.empty()) {
    scope->Renew();
    OpenFile();
  }
  TnxBlockAccess* const files[] = {&File()};
  records = TnxBaseRecordEngine::OpenEngine(*dictionary.RecordDescriptor(), files);
  blobs = TnxBaseBlobEngine::OpenEngine(*dictionary.BlobDescriptor(), files);
}

}  // namespace nx
