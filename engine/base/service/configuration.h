#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/stream/stream.h"
#include "engine/base/value/variant.h"

namespace nx {

class TnxComponent;

// What an editor of settings has to know of one of them. The numbers are those of configuration
// tables.
enum class TnxSettingType : uint8_t {
  nxstString,
  nxstInteger,
  nxstBoolean,
  nxstStream,
  nxstList,
  nxstThreadPriority,
  nxstSingleOption,
  nxstMultiOption,
  nxstAliases,
  nxstUsers,
  nxstExtended,
  nxstPasswordString,
  nxstCaption,
  nxstMemo,
  nxstPasswordMemo,
};

struct TnxBaseSetting {
  std::string name;
  TnxSettingType type = TnxSettingType::nxstString;
  Variant default_value{};
  std::string property_name{};
  std::string hint{};
  std::string value_list{};
  bool enforce_values = false;  // only values of the list
  Variant min{};
  Variant max{};
  std::string label{};

  // The name with its words apart where no label is given: "Temp Store Path".
  [[nodiscard]] std::string GetLabel() const;
};
using TnxBaseSettings = std::vector<TnxBaseSetting>;

class TnxBaseServerConfiguration;

// The stored settings of one component.
class TnxBaseComponentConfiguration {
 public:
  // Null for settings that stand alone.
  explicit TnxBaseComponentConfiguration(TnxBaseServerConfiguration* config = nullptr)
      : config_(config) {}
  virtual ~TnxBaseComponentConfiguration() = default;

  [[nodiscard]] TnxBaseServerConfiguration* Config() const { return config_; }
  virtual Variant GetValue(std::string_view name, const Variant& default_value) = 0;
  virtual void SetValue(std::string_view name, const Variant& value) = 0;
  // The same for whole streams. Nothing is read where there is none.
  virtual void GetValueStream(std::string_view /*name*/, TnxStream& /*stream*/) {}
  virtual void SetValueStream(std::string_view /*name*/, TnxStream& /*stream*/) {}
  // Reports a problem with the loaded settings to the user.
  virtual void AppendErrorText(std::string_view /*text*/) {}

 private:
  TnxBaseServerConfiguration* const config_;
};

// The stored settings of all components of a server, in one file. Hosts derive their form of it.
class TnxBaseServerConfiguration {
 public:
  explicit TnxBaseServerConfiguration(std::string file_name) : file_name_(std::move(file_name)) {}
  virtual ~TnxBaseServerConfiguration() = default;

  [[nodiscard]] const std::string& FileName() const { return file_name_; }
  // Makes a place for the component's settings if there is none, and fills it with the default
  // values.
  virtual void EnsureComponentConfiguration(const TnxComponent& component,
                                            const TnxBaseSettings& settings) = 0;
  // Null if there is no place for the component's settings.
  virtual TnxBaseComponentConfiguration* GetComponentConfiguration(
      const TnxComponent& component) = 0;
  virtual void Save() = 0;

  bool ReportErrors = false;
  std::string Errors;

 private:
  const std::string file_name_;
};

}  // namespace nx
