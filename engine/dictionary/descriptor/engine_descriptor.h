#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/dictionary/descriptor/item_list.h"

namespace nx {

inline constexpr std::string_view kDefaultEngine = "nx1xDefault";

// Names the engine for one task of a table, such as storing its records. The descriptor's class
// gives the kind of engine; the name, ignoring case, selects one of that kind. The engine's blocks
// have the descriptor's ID as their owner.
class EngineDescriptor : public TnxDictionaryItem {
 public:
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  explicit EngineDescriptor(TnxDictionaryItem& parent, std::string_view engine = kDefaultEngine)
      : TnxDictionaryItem(&parent), engine_(engine) {}

  void SetEngine(std::string_view name);

  std::string engine_;
};

// An engine that stores its data in one of the table's files, and a few bytes in a section of that
// file's header block. The file can't be removed as long as the descriptor exists.
class EngineInFileDescriptor : public EngineDescriptor {
 public:
  [[nodiscard]] const std::string& HeaderSection() const { return header_section_; }
  [[nodiscard]] int32_t FileNumber() const { return file_.Get(); }
  void SetFileNumber(int32_t number);

  void CheckValid(bool for_build) override;
  [[nodiscard]] bool IsEqual(const TnxDictionaryItem& other) const override;
  void SaveToWriter(TnxWriter& writer, int32_t client_version) const override;
  void LoadFromReader(TnxReader& reader) override;

 protected:
  EngineInFileDescriptor(TnxDictionaryItem& parent, std::string_view header_section,
                         ItemReference::Refuse refuse);

  std::string header_section_;
  ItemReference file_;
};

}  // namespace nx
