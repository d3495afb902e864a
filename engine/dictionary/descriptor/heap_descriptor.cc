#include "engine/dictionary/descriptor/heap_descriptor.h"

#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {

void TnxBaseHeapDescriptor::CheckValid(bool for_build) {
  if (block_heap_ == nullptr) AddBlockHeapDescriptor();
  block_heap_->CheckValid(for_build);
}

bool TnxBaseHeapDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return EngineDescriptor::IsEqual(other) &&
         SameParts(BlockHeapDescriptor(),
                   static_cast<const TnxBaseHeapDescriptor&>(other).BlockHeapDescriptor());
}

// Heap part:
//   item part
//   Int      2, or 1 for the oldest peers
//   Str      engine
//   Opt      block heap, which is there in 1 even if it isn't stored
void TnxBaseHeapDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  writer.WriteInteger(client_version < kPeerWithItemIds ? 1 : 2);
  writer.WriteString(engine_);
  WriteOptional(writer, block_heap_.get(), client_version);
}

void TnxBaseHeapDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  const int32_t version = ReadPartVersion(reader, 2);
  engine_ = reader.ReadString();
  RemoveBlockHeapDescriptor();
  if (reader.ReadBoolean()) {
    ReadClassName(reader, "BlockHeapDescriptor", {"TnxBaseBlockHeapDescriptor"});
    AddBlockHeapDescriptor().LoadFromReader(reader);
  } else if (version == 1) {
    AddBlockHeapDescriptor();
  }
}

std::unique_ptr<TnxBaseHeapDescriptor> TnxBaseHeapDescriptor::LoadOptional(
    TnxReader& reader, int32_t version, TnxDictionaryItem& parent) {
  std::unique_ptr<TnxBaseHeapDescriptor> heap;
  const bool stored = reader.ReadBoolean();
  if (stored) {
    ReadClassName(reader, "HeapDescriptor", {"TnxBaseHeapDescriptor"});
  }
  if (stored || version == 1) heap = std::make_unique<TnxBaseHeapDescriptor>(parent);
  if (stored) heap->LoadFromReader(reader);
  return heap;
}

}  // namespace nx
