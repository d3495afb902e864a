#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/service/component.h"
#include "engine/base/text.h"
#include "engine/interface/extendable_object.h"

namespace nx {

// The names under which clients open folders. Belongs to the server engine; any thread may call.
//
// Names ignore case. A name that is taken gives kNameNotUnique, an unknown name kUnknownDatabase.
// `enforce` makes the folder where it is missing, or answers kCannotAccessDirectory. A failure
// changes nothing.
class TnxSimpleAliasHandler final : public TnxComponent {
 public:
  ~TnxSimpleAliasHandler() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSimpleAliasHandler"; }

  ErrorCode Add(std::string_view alias, std::string_view path, bool enforce);
  ErrorCode Delete(std::string_view alias);
  // An empty new name or path keeps the old one.
  ErrorCode Modify(std::string_view alias, std::string_view new_name, std::string_view new_path,
                   bool enforce);
  void Clear();

  // Grows with every change. Who keeps what an alias led to compares this, and asks again only if
  // it has grown.
  [[nodiscard]] uint64_t Generation() const { return generation_; }
  ErrorCode GetPath(std::string_view alias, std::string& path) const;
  // In the order of the names.
  [[nodiscard]] std::vector<TnxAliasDescriptor> GetList() const;

  // The setting "Aliases": "name=path;" for each.
  void GetConfigSettings(TnxBaseSettings& settings) const override;
  void LoadConfig(TnxBaseComponentConfiguration& config) override;
  void SaveConfig(TnxBaseComponentConfiguration& config) const override;
  void SaveSettingsToStream(TnxWriter& writer) const override;
  void LoadSettingsFromStream(TnxReader& reader) override;

 private:
  mutable std::mutex mutex_;  // guards the paths; held also while a folder is made
  std::map<std::string, std::string, LessIgnoringAsciiCase> paths_;
  std::atomic<uint64_t> generation_ = 0;
};

}  // namespace nx
