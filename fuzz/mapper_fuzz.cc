// Clients send a table mapper along with a new dictionary. One that can be read says the same again
// once written.

#include <cstdint>
#include <cstdlib>
#include <optional>

#include "engine/base/stream/value_stream.h"
#include "engine/dictionary/descriptor/mapper_descriptor.h"
#include "fuzz/try.h"

namespace {

nx::TnxTableMapperDescriptor ReadFromStart(nx::TnxMemoryStream& stream) {
  stream.Seek(0, nx::TnxStream::Origin::kStart);
  nx::TnxReader reader(stream);
  return nx::TnxTableMapperDescriptor::CreateFromReader(reader);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  nx::TnxMemoryStream given;
  given.Write(std::as_bytes(std::span(data, size)));
  std::optional<nx::TnxTableMapperDescriptor> mapper;
  Try([&] { mapper = ReadFromStart(given); });
  if (!mapper) return 0;

  nx::TnxMemoryStream written;
  {
    nx::TnxWriter writer(written);
    mapper->WriteToWriter(writer);
  }
  if (ReadFromStart(written) != *mapper) std::abort();
  return 0;
}
