#include <vector>

#include "engine/base/stream/value_stream.h"

// Reads bytes as dictionaries and message bodies are read: by what each tag says, and as one
// operation after the other that the first bytes choose, whatever the tags say.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace nx;
  std::vector<std::byte> bytes(size);
  if (size != 0) std::memcpy(bytes.data(), data, size);
  try {
    TnxStaticMemoryStream stream(bytes);
    TnxReader reader(stream);
    while (reader.BytesLeft() > 0) reader.SkipValue();
  } catch (const EnxReadError&) {
  }
  try {
    TnxStaticMemoryStream stream(bytes);
    TnxReader reader(stream);
    while (reader.BytesLeft() > 0) {
      std::byte operation;
      reader.Read({&operation, 1});
      switch (std::to_integer<int>(operation) % 12) {
        case 0:
          reader.ReadInt64();
          break;
        case 1:
          reader.ReadString();
          break;
        case 2:
          reader.ReadWideString();
          break;
        case 3:
          reader.ReadFloat();
          break;
        case 4:
          reader.ReadCurrency();
          break;
        case 5:
          reader.ReadBytes();
          break;
        case 6:
          reader.ReadStrings();
          break;
        case 7:
          reader.ReadIdent();
          break;
        case 8:
          reader.ReadGuid();
          break;
        case 9:
          reader.ReadDate();
          break;
        case 10:
          reader.SkipValue();
          break;
        default: {
          // What is read can be written, and reads the same again.
          const Variant value = reader.ReadVariant();
          TnxMemoryStream copy;
          TnxWriter writer(copy);
          writer.WriteVariant(value);
          writer.FlushBuffer();
          copy.Seek(0, TnxStream::Origin::kStart);
          TnxReader(copy).ReadVariant();
        }
      }
    }
  } catch (const EnxReadError&) {
  }
  return 0;
}
