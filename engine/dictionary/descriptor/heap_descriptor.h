#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/dictionary/descriptor/engine_descriptor.h"

namespace nx {

// The engine that gives whole blocks to a heap.
class TnxBaseBlockHeapDescriptor final : public EngineDescriptor {
 public:
  explicit TnxBaseBlockHeapDescriptor(TnxDictionaryItem& parent) : EngineDescriptor(parent) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxBaseBlockHeapDescriptor"; }
  [[nodiscard]] const std::string& BlockHeapEngine() const { return engine_; }
  void SetBlockHeapEngine(std::string_view name) { SetEngine(name); }
};

// The engine of a heap, which stores records or BLOBs as pieces of any length.
class TnxBaseHeapDescriptor final : public EngineDescriptor {
 public:
  explicit TnxBaseHeapDescriptor(TnxDictionaryItem& parent) : EngineDescriptor(parent) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxBaseHeapDescriptor"; }
  [[nodiscard]] const std::string& HeapEngine() const { return engine_; }
  void SetHeapEngine(std::string_view name) { SetEngine(name); }

  // Null until one is added or the table is checked.
  [[nodiscard]] const TnxBaseBlockHeapDescriptor* BlockHeapDescriptor() const {
    return block_heap_.get();
  }
  TnxBaseBlockHeapDescriptor& AddBlockHeapDescriptor() { return AddPart(block_heap_); }
  void RemoveBlockHeapDescriptor() { RemovePart(block_heap_); }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;
  // Reads the heap from the part of a record or BLOB descriptor; null if the part has none. In
  // `version` 1 of those parts there always is a heap.
  static std::unique_ptr<TnxBaseHeapDescriptor> LoadOptional(TnxReader& reader, int32_t version,
                                                             TnxDictionaryItem& parent);

 private:
  std::unique_ptr<TnxBaseBlockHeapDescriptor> block_heap_;
};

}  // namespace nx
