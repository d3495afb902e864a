// Filters as clients send them: a stream, or with 0 as the first byte the image of an expression.
// Both are followed by what they are asked about.

#include <algorithm>
#include <cstdint>

#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/filter/filter_engine.h"
#include "engine/dictionary/register_classes.h"

namespace {

// A table with a field of every type.
const nx::TnxFieldsDescriptor& Fields() {
  static const nx::TnxDataDictionary* dictionary = [] {
    nx::RegisterDictionaryClasses();
    auto* table = new nx::TnxDataDictionary;  // kept for the whole run
    for (int type = 0; type < nx::kFieldTypeCount; ++type)
      table->FieldsDescriptor().AddField("F" + std::to_string(type), "",
                                         {nx::TnxFieldType(type), 5, 2});
    return table;
  }();
  return dictionary->FieldsDescriptor();
}

std::unique_ptr<nx::TnxBaseFilterDescriptor> ReadFilter(nx::Bytes input) {
  if (!input.empty() && input[0] == std::byte{0}) {
    input = input.subspan(1);
    return std::make_unique<nx::TnxSimpleExpressionFilterDescriptor>(
        std::vector<std::byte>(input.begin(), input.end()), 1250);
  }
  nx::TnxMemoryStream stream;
  stream.Write(input);
  stream.Seek(0, nx::TnxStream::Origin::kStart);
  return nx::TnxBaseFilterDescriptor::CreateFromStream(stream);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const nx::TnxFieldsDescriptor& fields = Fields();
  const nx::Bytes input = std::as_bytes(std::span(data, size));
  // The end of the input also serves as a record, allocated to the byte.
  std::vector<std::byte> record(fields.RecordLength());
  const nx::Bytes tail = input.last(std::min(size, record.size()));
  std::copy(tail.begin(), tail.end(), record.begin());
  try {
    const auto filter = nx::TnxBaseFilterEngine::CreateFor(*ReadFilter(input), fields);
    nx::nxCheckErrorCode(filter->ActivateFilter(0));
    (void)filter->MatchesBuffer(record.data());
    (void)filter->MatchesBuffer(nullptr);
    nx::TnxMemoryStream copy;
    filter->CreateDescriptor()->WriteToStream(copy, nx::nxEngineVersion);
  } catch (const nx::EnxBaseException&) {
    // Refused.
  }
  return 0;
}
