#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/service/registry.h"
#include "engine/dictionary/descriptor/engine_descriptor.h"
#include "engine/dictionary/descriptor/heap_descriptor.h"

namespace nx {

// The named streams of a table's main file.
class TnxBaseStreamDescriptor final : public EngineDescriptor {
 public:
  TnxBaseStreamDescriptor(TnxDictionaryItem& parent, std::string_view header_section)
      : EngineDescriptor(parent), header_section_(header_section) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxBaseStreamDescriptor"; }
  [[nodiscard]] const std::string& HeaderSection() const { return header_section_; }
  [[nodiscard]] const std::string& StreamEngine() const { return engine_; }
  void SetStreamEngine(std::string_view name) { SetEngine(name); }

 private:
  std::string header_section_;
};

class TnxBaseRecordCompressionDescriptor final : public EngineDescriptor {
 public:
  explicit TnxBaseRecordCompressionDescriptor(TnxDictionaryItem& parent)
      : EngineDescriptor(parent, "Smart") {}

  [[nodiscard]] std::string_view ClassName() const override {
    return "TnxBaseRecordCompressionDescriptor";
  }
  [[nodiscard]] const std::string& RecordCompressionEngine() const { return engine_; }
  void SetRecordCompressionEngine(std::string_view name) { SetEngine(name); }
};

class TnxBaseRecordDescriptor : public EngineInFileDescriptor {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxBaseRecordDescriptor> (*create)(TnxDictionaryItem& parent,
                                                       std::string_view header_section);
  };
  static ClassRegistry<Class>& Classes();
  static const Class kClass;

  TnxBaseRecordDescriptor(TnxDictionaryItem& parent, std::string_view header_section);

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] const std::string& RecordEngine() const { return engine_; }
  void SetRecordEngine(std::string_view name) { SetEngine(name); }
};

// Records of varying stored length.
class TnxHeapRecordDescriptor final : public TnxBaseRecordDescriptor {
 public:
  static const Class kClass;

  using TnxBaseRecordDescriptor::TnxBaseRecordDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  // Null until one is added or the table is checked.
  [[nodiscard]] const TnxBaseHeapDescriptor* HeapDescriptor() const { return heap_.get(); }
  TnxBaseHeapDescriptor& AddHeapDescriptor() { return AddPart(heap_); }
  void RemoveHeapDescriptor() { RemovePart(heap_); }

  // Null for uncompressed records.
  [[nodiscard]] const TnxBaseRecordCompressionDescriptor* RecordCompressionDescriptor() const {
    return compression_.get();
  }
  TnxBaseRecordCompressionDescriptor& AddRecordCompressionDescriptor() {
    return AddPart(compression_);
  }
  void RemoveRecordCompressionDescriptor() { RemovePart(compression_); }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  std::unique_ptr<TnxBaseHeapDescriptor> heap_;
  std::unique_ptr<TnxBaseRecordCompressionDescriptor> compression_;
};

class TnxBaseBlobDescriptor : public EngineInFileDescriptor {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxBaseBlobDescriptor> (*create)(TnxDictionaryItem& parent,
                                                     std::string_view header_section);
  };
  static ClassRegistry<Class>& Classes();
  static const Class kClass;

  TnxBaseBlobDescriptor(TnxDictionaryItem& parent, std::string_view header_section);

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] const std::string& BlobEngine() const { return engine_; }
  void SetBlobEngine(std::string_view name) { SetEngine(name); }
};

class TnxHeapBlobDescriptor final : public TnxBaseBlobDescriptor {
 public:
  static const Class kClass;

  using TnxBaseBlobDescriptor::TnxBaseBlobDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  // Null until one is added or the table is checked.
  [[nodiscard]] const TnxBaseHeapDescriptor* HeapDescriptor() const { return heap_.get(); }
  TnxBaseHeapDescriptor& AddHeapDescriptor() { return AddPart(heap_); }
  void RemoveHeapDescriptor() { RemovePart(heap_); }

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  std::unique_ptr<TnxBaseHeapDescriptor> heap_;
};

// The counter of an auto-increment field.
class TnxBaseAutoIncDescriptor : public EngineInFileDescriptor {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxBaseAutoIncDescriptor> (*create)(TnxDictionaryItem& parent,
                                                        std::string_view header_section);
  };
  static ClassRegistry<Class>& Classes();
  static const Class kClass;

  TnxBaseAutoIncDescriptor(TnxDictionaryItem& parent, std::string_view header_section);

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] const std::string& AutoIncEngine() const { return engine_; }
  void SetAutoIncEngine(std::string_view name) { SetEngine(name); }

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;
};

// A counter with an initial value and a step of its own.
class TnxAdvAutoIncDescriptor final : public TnxBaseAutoIncDescriptor {
 public:
  static const Class kClass;

  using TnxBaseAutoIncDescriptor::TnxBaseAutoIncDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] uint32_t InitialValue() const { return initial_value_; }
  void SetInitialValue(uint32_t value);
  [[nodiscard]] uint32_t Step() const { return step_; }
  void SetStep(uint32_t step);  // 0 counts as 1

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  uint32_t initial_value_ = 1;
  uint32_t step_ = 1;
};

}  // namespace nx
