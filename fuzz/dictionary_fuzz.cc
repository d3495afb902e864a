// Dictionary streams come with table files and from clients. Whatever they say, a dictionary that
// was read describes records whose parts lie inside them, and says the same again once written.

#include <cstdint>
#include <cstdlib>

#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/register_classes.h"

namespace {

void Require(bool condition) {
  if (!condition) std::abort();
}

void CheckLayout(const nx::RecordLayout& layout) {
  uint64_t end = 0;
  for (const nx::FieldSlot& field : layout.fields) {
    Require(field.offset == end);
    end += field.shape.length;
    Require(field.null_byte >= layout.null_flags && field.null_byte < layout.record_length);
  }
  Require(end <= layout.null_flags && layout.null_flags <= layout.record_length);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  nx::RegisterDictionaryClasses();
  nx::TnxMemoryStream stream;
  stream.Write(std::as_bytes(std::span(data, size)));
  stream.Seek(0, nx::TnxStream::Origin::kStart);
  nx::TnxDataDictionary dictionary;
  try {
    dictionary.ReadFromStream(stream, "Table");
    dictionary.MakeReadOnly();
  } catch (const nx::EnxBaseException&) {
    return 0;
  }
  CheckLayout(dictionary.FieldsDescriptor().Layout());

  nx::TnxMemoryStream written;
  dictionary.WriteToStream(written, nx::nxEngineVersion);
  written.Seek(0, nx::TnxStream::Origin::kStart);
  nx::TnxDataDictionary copy;
  copy.ReadFromStream(written, "Table");
  Require(copy.IsEqual(dictionary));
  return 0;
}
