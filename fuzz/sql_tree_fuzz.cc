// Any bytes are taken for an SQL text, and for the stored form of a routine. A tree that comes of
// them can be printed, copied and stored, and what is stored can be loaded.

#include <cstdint>
#include <cstdlib>

#include "engine/sql/register_classes.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/tree/parse.h"
#include "fuzz/try.h"

namespace {

void Use(nx::TnxSqlNode& tree) {
  (void)tree.Clone()->GetSqlText();
  nx::TnxSqlPSMWriter writer;
  writer.WriteNode(tree);
  try {
    nx::TnxSqlPSMReader(writer.Code()).ReadNode();
  } catch (const nx::EnxBaseException&) {
    std::abort();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  nx::RegisterSqlClasses();
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  Try([&] { Use(*nx::ParseSqlText(input, nx::SyntaxErrorForm::kShort)); });
  Try([&] { Use(*nx::TnxSqlPSMReader(std::as_bytes(std::span(input))).ReadNode()); });
  return 0;
}
