#include <cstdlib>

#include "engine/base/error.h"
#include "engine/base/stream/exception_data.h"

// An error text as a peer sends it. What can be read must read the same after another trip.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  try {
    const auto read = nx::nxExceptionDataFromString(text);
    const std::string dump = read->ToString();
    if (nx::nxExceptionDataFromString(read->SaveToString(31100))->ToString() != dump) std::abort();
  } catch (const nx::EnxBaseException&) {
  }
  (void)nx::EnxBaseException(nx::ErrorCode::kOsError, text).ProcessedErrorString();
  return 0;
}
