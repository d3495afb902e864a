#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/dictionary/item_list.h"
#include "engine/base/registry.h"

namespace nx {

// Each of these descriptors names the engine that serves one need of a table. An engine is looked
// up by its name among those of its kind, which the descriptor's class decides. Blocks of the
// engine are owned by the descriptor's ID; its header section is where it keeps a few bytes in a
// file's header block.

using EnxBaseStreamDescriptorException =
    ItemException<class TnxBaseStreamDescriptor, EnxDictionaryItemException>;
using EnxBaseBlockHeapDescriptorException =
    ItemException<class TnxBaseBlockHeapDescriptor, EnxDictionaryItemException>;
using EnxBaseHeapDescriptorException =
    ItemException<class TnxBaseHeapDescriptor, EnxDictionaryItemException>;
using EnxBaseRecordCompressionDescriptorException =
    ItemException<class TnxBaseRecordCompressionDescriptor, EnxDictionaryItemException>;
using EnxBaseRecordDescriptorException =
    ItemException<class TnxBaseRecordDescriptor, EnxDictionaryItemException>;
using EnxBaseBlobDescriptorException =
    ItemException<class TnxBaseBlobDescriptor, EnxDictionaryItemException>;
using EnxBaseAutoIncDescriptorException =
    ItemException<class TnxBaseAutoIncDescriptor, EnxDictionaryItemException>;
using EnxAdvAutoIncDescriptorException =
    ItemException<class TnxAdvAutoIncDescriptor, EnxBaseAutoIncDescriptorException>;

inline constexpr std::string_view kDefaultEngine = "nx1xDefault";

// The named streams of a table's main file.
class TnxBaseStreamDescriptor final : public TnxDictionaryItem {
 public:
  TnxBaseStreamDescriptor(TnxDictionaryItem& parent, std::string_view header_section)
      : TnxDictionaryItem(&parent), header_section_(header_section) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxBaseStreamDescriptor"; }
  [[nodiscard]] const std::string& HeaderSection() const { return header_section_; }
  [[nodiscard]] const std::string& StreamEngine() const { return engine_; }
  void SetStreamEngine(std::string_view name);

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  std::string header_section_;
  std::string engine_{kDefaultEngine};
};

// Whole blocks for a heap.
class TnxBaseBlockHeapDescriptor final : public TnxDictionaryItem {
 public:
  explicit TnxBaseBlockHeapDescriptor(TnxDictionaryItem& parent) : TnxDictionaryItem(&parent) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxBaseBlockHeapDescriptor"; }

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  std::string BlockHeapEngine{kDefaultEngine};
};

// Pieces of any length for records and BLOBs.
class TnxBaseHeapDescriptor final : public TnxDictionaryItem {
 public:
  explicit TnxBaseHeapDescriptor(TnxDictionaryItem& parent) : TnxDictionaryItem(&parent) {}

  [[nodiscard]] std::string_view ClassName() const override { return "TnxBaseHeapDescriptor"; }

  // Null until one is added or the table is checked.
  [[nodiscard]] const TnxBaseBlockHeapDescriptor* BlockHeapDescriptor() const {
    return block_heap_.get();
  }
  TnxBaseBlockHeapDescriptor& AddBlockHeapDescriptor();
  void RemoveBlockHeapDescriptor();

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

  std::string HeapEngine{kDefaultEngine};

 private:
  std::unique_ptr<TnxBaseBlockHeapDescriptor> block_heap_;
};

class TnxBaseRecordCompressionDescriptor final : public TnxDictionaryItem {
 public:
  explicit TnxBaseRecordCompressionDescriptor(TnxDictionaryItem& parent)
      : TnxDictionaryItem(&parent) {}

  [[nodiscard]] std::string_view ClassName() const override {
    return "TnxBaseRecordCompressionDescriptor";
  }
  [[nodiscard]] const std::string& RecordCompressionEngine() const { return engine_; }
  void SetRecordCompressionEngine(std::string_view name);

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  std::string engine_ = "Smart";
};

// What records, BLOBs and the auto-increment counter have in common: an engine that lives in one of
// the table's files and keeps it from being removed.
template <typename Exception>
class EngineInFileDescriptor : public TnxDictionaryItem {
 public:
  [[nodiscard]] const std::string& HeaderSection() const { return header_section_; }
  [[nodiscard]] int32_t FileNumber() const { return file_.Get(); }
  void SetFileNumber(int32_t number);

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;

 protected:
  EngineInFileDescriptor(TnxDictionaryItem& parent, std::string_view header_section);

  void SetEngine(std::string_view name);

  std::string header_section_;
  std::string engine_{kDefaultEngine};
  ItemReference file_;
};

class TnxBaseRecordDescriptor : public EngineInFileDescriptor<EnxBaseRecordDescriptorException> {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxBaseRecordDescriptor> (*create)(TnxDictionaryItem& parent,
                                                       std::string_view header_section);
  };
  static ClassRegistry<Class>& Classes();
  static const Class kClass;

  TnxBaseRecordDescriptor(TnxDictionaryItem& parent, std::string_view header_section)
      : EngineInFileDescriptor(parent, header_section) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] const std::string& RecordEngine() const { return engine_; }
  void SetRecordEngine(std::string_view name) { SetEngine(name); }

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;
};

// Records of varying stored length.
class TnxHeapRecordDescriptor final : public TnxBaseRecordDescriptor {
 public:
  static const Class kClass;

  using TnxBaseRecordDescriptor::TnxBaseRecordDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  // Null until one is added or the table is checked.
  [[nodiscard]] const TnxBaseHeapDescriptor* HeapDescriptor() const { return heap_.get(); }
  TnxBaseHeapDescriptor& AddHeapDescriptor();
  void RemoveHeapDescriptor();

  // Null for uncompressed records.
  [[nodiscard]] const TnxBaseRecordCompressionDescriptor* RecordCompressionDescriptor() const {
    return compression_.get();
  }
  TnxBaseRecordCompressionDescriptor& AddRecordCompressionDescriptor();
  void RemoveRecordCompressionDescriptor();

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  std::unique_ptr<TnxBaseHeapDescriptor> heap_;
  std::unique_ptr<TnxBaseRecordCompressionDescriptor> compression_;
};

class TnxBaseBlobDescriptor : public EngineInFileDescriptor<EnxBaseBlobDescriptorException> {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxBaseBlobDescriptor> (*create)(TnxDictionaryItem& parent,
                                                     std::string_view header_section);
  };
  static ClassRegistry<Class>& Classes();
  static const Class kClass;

  TnxBaseBlobDescriptor(TnxDictionaryItem& parent, std::string_view header_section)
      : EngineInFileDescriptor(parent, header_section) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] const std::string& BlobEngine() const { return engine_; }
  void SetBlobEngine(std::string_view name) { SetEngine(name); }

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;
};

class TnxHeapBlobDescriptor final : public TnxBaseBlobDescriptor {
 public:
  static const Class kClass;

  using TnxBaseBlobDescriptor::TnxBaseBlobDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }

  // Null until one is added or the table is checked.
  [[nodiscard]] const TnxBaseHeapDescriptor* HeapDescriptor() const { return heap_.get(); }
  TnxBaseHeapDescriptor& AddHeapDescriptor();
  void RemoveHeapDescriptor();

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  std::unique_ptr<TnxBaseHeapDescriptor> heap_;
};

// The counter of an auto-increment field.
class TnxBaseAutoIncDescriptor : public EngineInFileDescriptor<EnxBaseAutoIncDescriptorException> {
 public:
  struct Class {
    std::string_view name;
    std::unique_ptr<TnxBaseAutoIncDescriptor> (*create)(TnxDictionaryItem& parent,
                                                        std::string_view header_section);
  };
  static ClassRegistry<Class>& Classes();
  static const Class kClass;

  TnxBaseAutoIncDescriptor(TnxDictionaryItem& parent, std::string_view header_section)
      : EngineInFileDescriptor(parent, header_section) {}

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] const std::string& AutoIncEngine() const { return engine_; }
  void SetAutoIncEngine(std::string_view name) { SetEngine(name); }

  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;
};

// A counter that doesn't go 1, 2, 3.
class TnxAdvAutoIncDescriptor final : public TnxBaseAutoIncDescriptor {
 public:
  static const Class kClass;

  using TnxBaseAutoIncDescriptor::TnxBaseAutoIncDescriptor;

  [[nodiscard]] std::string_view ClassName() const override { return kClass.name; }
  [[nodiscard]] uint32_t InitialValue() const { return initial_value_; }
  void SetInitialValue(uint32_t value);
  [[nodiscard]] uint32_t Step() const { return step_; }
  void SetStep(uint32_t step);

  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 private:
  uint32_t initial_value_ = 1;
  uint32_t step_ = 1;
};

}  // namespace nx
