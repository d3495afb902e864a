#include "engine/dictionary/fulltext/token_stage.h"

namespace nx {
namespace {

// How deep hubs may lie inside each other, since all work on them is recursive.
constexpr int32_t kDeepestStage = 32;

}  // namespace

TokenStage::TokenStage(TnxDictionaryItem& parent, std::string_view name)
    : TnxLocalizedDictionaryItem(&parent), name_(name) {
  const auto* around = dynamic_cast<const TokenStage*>(&parent);
  depth_ = around == nullptr ? 0 : around->depth_ + 1;
  if (depth_ > kDeepestStage)
    throw EnxBaseException(ErrorCode::kInvalidDescriptor, "Token hubs are nested too deeply");
}

// Stage part: item part, Int 1 x3, Int number.
void TokenStage::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  for (int i = 0; i < 3; ++i) writer.WriteInteger(1);
  writer.WriteInteger(Number());
}

void TokenStage::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  for (int i = 0; i < 3; ++i) ReadPartVersion(reader);
  if (reader.ReadInteger() != Number()) throw EnxBaseException(ErrorCode::kIncompatibleStream);
}

}  // namespace nx
