/*
 * Enters the record, BLOB and encryption engines in their registries, once per process.
 */
#include "engine/storage/register_classes.h"

#include <mutex>

#include "engine/storage/file/blowfish_rc4_engine.h"
#include "engine/storage/table/segmented_blob_engine.h"
#include "engine/storage/table/simple_blob_engine.h"
#include "engine/storage/table/static_record_engine.h"
#include "engine/storage/table/variable_record_engine.h"

namespace nx {

void RegisterStorageClasses() {
  static std::once_flag once;
  // Callers that arrive meanwhile wait until all engines are registered. If a registration throws,
  // the next call runs the whole list again.
  std::call_once(once, [] {
    RecordEngines().Register(kStaticRecordEngine);
    // The same engine a second time, so that kDefaultEngine leads to it too.
    RecordEngines().Register(kStaticRecordEngine, kDefaultEngine);
    RecordEngines().Register(kVariableRecordEngine);
    BlobEngines().Register(kSegmentedBlobEngine);
    BlobEngines().Register(kSimpleBlobEngine);
    TnxBaseEncryptionEngine::Register(kUserBlowfishRC4Engine);
    TnxBaseEncryptionEngine::Register(kServerBlowfishRC4Engine);
  });
}

}  // namespace nx
