#include "engine/base/service/component_settings.h"

#include <algorithm>
#include <sstream>

#include "engine/base/text.h"

namespace nx {
namespace {

constexpr int32_t kNamesFirst = 1;  // all names in one text, then all settings
constexpr int32_t kVersion = 2;

template <typename IsName>
TnxComponent* Find(const std::vector<TnxComponent*>& components, IsName is_name) {
  const auto found = std::ranges::find_if(
      components, [&](const TnxComponent* component) { return is_name(component->Name()); });
  return found == components.end() ? nullptr : *found;
}

void LoadNamesFirst(const std::vector<TnxComponent*>& components, TnxReader& reader) {
  std::istringstream names(reader.ReadString());
  for (std::string name; std::getline(names, name);) {
    if (name.ends_with('\r')) name.pop_back();
    TnxComponent* const component =
        Find(components, [&](std::string_view other) { return other == name; });
    if (component == nullptr) throw EnxBaseException(ErrorCode::kIncompatibleStream);
    component->LoadSettingsFromStream(reader);
  }
}

}  // namespace

void SaveComponentSettings(const std::vector<TnxComponent*>& components, TnxWriter& writer) {
  writer.WriteInteger(kVersion);
  writer.WriteListBegin();
  for (const TnxComponent* const component : components) {
    if (component->Name().empty()) continue;
    TnxMemoryStream settings;
    {
      TnxWriter own(settings);
      component->SaveSettingsToStream(own);
    }
    writer.WriteString(component->Name());
    writer.WriteInteger(static_cast<int64_t>(settings.Memory().size()));
    writer.Write(settings.Memory());
  }
  writer.WriteListEnd();
}

void LoadComponentSettings(const std::vector<TnxComponent*>& components, TnxReader& reader) {
  const int32_t version = reader.ReadInteger();
  if (version == kNamesFirst) return LoadNamesFirst(components, reader);
  if (version != kVersion) throw EnxBaseException(ErrorCode::kIncompatibleStream);
  reader.ReadListBegin();
  while (!reader.EndOfList()) {
    const std::string name = reader.ReadString();
    const int32_t size = reader.ReadInteger();
    if (size < 0 || size > reader.BytesLeft())
      throw EnxBaseException(ErrorCode::kIncompatibleStream);
    std::vector<std::byte> bytes(static_cast<size_t>(size));
    reader.Read(bytes);
    TnxComponent* const component = Find(components, [&](std::string_view other) {
      return !other.empty() && EqualIgnoringAsciiCase(other, name);
    });
    if (component == nullptr) continue;
    TnxStaticMemoryStream settings(bytes);
    TnxReader own(settings);
    component->LoadSettingsFromStream(own);
  }
  reader.ReadListEnd();
}

}  // namespace nx
