#include "engine/server/session/alias_handler.h"

#include <fmt/format.h>

#include <algorithm>
#include <tuple>

#include "engine/interface/names.h"
#include "engine/server/folder/server_folder.h"

namespace nx {
namespace {

constexpr std::string_view kSetting = "Aliases";
constexpr int32_t kSettingsVersion = 1;

bool Succeeds(FunctionRef<void()> step) {
  try {
    step();
    return true;
  } catch (const EnxBaseException&) {
    return false;
  }
}

bool MakeFolder(std::string_view path) {
  return TnxServerFolder::IsMemoryPath(Trim(path)) ||
         Succeeds([&] { FileSystem::Instance().CreateFolder(TnxServerFolder::Expand(path)); });
}

}  // namespace

ErrorCode TnxSimpleAliasHandler::Add(std::string_view alias, std::string_view path, bool enforce) {
  const std::lock_guard lock(mutex_);
  if (paths_.contains(alias)) return ErrorCode::kNameNotUnique;
  if (enforce && !MakeFolder(path)) return ErrorCode::kCannotAccessDirectory;
  paths_.emplace(alias, path);
  ++generation_;
  return ErrorCode::kSuccess;
}

ErrorCode TnxSimpleAliasHandler::Delete(std::string_view alias) {
  const std::lock_guard lock(mutex_);
  if (paths_.erase(std::string(alias)) == 0) return ErrorCode::kUnknownDatabase;
  ++generation_;
  return ErrorCode::kSuccess;
}

ErrorCode TnxSimpleAliasHandler::Modify(std::string_view alias, std::string_view new_name,
                                        std::string_view new_path, bool enforce) {
  const std::lock_guard lock(mutex_);
  const auto old = paths_.find(alias);
  if (old == paths_.end()) return ErrorCode::kUnknownDatabase;
  std::string name(new_name.empty() || new_name == alias ? old->first : new_name);
  std::string path(new_path.empty() ? old->second : new_path);
  if (const auto other = paths_.find(name); other != paths_.end() && other != old)
    return ErrorCode::kNameNotUnique;
  if (enforce && !MakeFolder(path)) return ErrorCode::kCannotAccessDirectory;
  auto entry = paths_.extract(old);
  entry.key() = std::move(name);
  entry.mapped() = std::move(path);
  paths_.insert(std::move(entry));
  ++generation_;
  return ErrorCode::kSuccess;
}

void TnxSimpleAliasHandler::Clear() {
  const std::lock_guard lock(mutex_);
  paths_.clear();
  ++generation_;
}

ErrorCode TnxSimpleAliasHandler::GetPath(std::string_view alias, std::string& path) const {
  const std::lock_guard lock(mutex_);
  const auto found = paths_.find(alias);
  if (found == paths_.end()) return ErrorCode::kUnknownDatabase;
  path = found->second;
  return ErrorCode::kSuccess;
}

std::vector<TnxAliasDescriptor> TnxSimpleAliasHandler::GetList() const {
  std::vector<TnxAliasDescriptor> list;
  const std::lock_guard lock(mutex_);
  for (const auto& [alias, path] : paths_) list.push_back({alias, path});
  return list;
}

void TnxSimpleAliasHandler::GetConfigSettings(TnxBaseSettings& settings) const {
  TnxComponent::GetConfigSettings(settings);
  settings.push_back({.name = std::string(kSetting),
                      .type = TnxSettingType::nxstAliases,
                      .default_value = Variant(u"")});
}

void TnxSimpleAliasHandler::LoadConfig(TnxBaseComponentConfiguration& config) {
  TnxComponent::LoadConfig(config);
  std::string text = ToUtf8(config.GetValue(kSetting, Variant(u"")).ToText());
  std::ranges::replace_if(
      text, [](char c) { return c == '\r' || c == '\n'; }, ';');
  Clear();
  for (std::string_view rest = text; !rest.empty();) {
    std::string_view entry;
    std::tie(entry, rest) = SplitAtFirst(rest, ';');
    if (entry.find('=') == std::string_view::npos) continue;
    const auto alias = SplitAtFirst(entry, '=');
    if (!Succeeds([&] { TnxServerFolder::Resolve(alias.second); })) {
      config.AppendErrorText(
          fmt::format("WARNING: Database folder for \"{}\" does not exist: \"{}\"\r\n", alias.first,
                      alias.second));
    }
    (void)Add(alias.first, alias.second, /*enforce=*/false);
  }
}

void TnxSimpleAliasHandler::SaveConfig(TnxBaseComponentConfiguration& config) const {
  TnxComponent::SaveConfig(config);
  std::string text;
  for (const auto& [alias, path] : GetList()) {
    // What follows the semicolon would be read as another alias.
    if (path.find(';') != path.npos) {
      config.AppendErrorText(fmt::format(
          "WARNING: Alias \"{}\" is not saved, since its path has a semicolon.\r\n", alias));
    } else {
      text += fmt::format("{}={};", alias, path);
    }
  }
  std::erase_if(text, [](char c) { return c == '\r' || c == '\n'; });
  config.SetValue(kSetting, Variant(ToUtf16(text)));
}

void TnxSimpleAliasHandler::SaveSettingsToStream(TnxWriter& writer) const {
  TnxComponent::SaveSettingsToStream(writer);
  writer.WriteInteger(kSettingsVersion);
  writer.WriteListBegin();
  const std::vector<TnxAliasDescriptor> list = GetList();
  for (auto alias = list.rbegin(); alias != list.rend(); ++alias) {
    writer.WriteString(alias->adAlias);
    writer.WriteString(alias->adPath);
  }
  writer.WriteListEnd();
}

void TnxSimpleAliasHandler::LoadSettingsFromStream(TnxReader& reader) {
  TnxComponent::LoadSettingsFromStream(reader);
  Clear();
  if (reader.ReadInteger() != kSettingsVersion)
    throw EnxComponentException(*this, ErrorCode::kIncompatibleStream);
  reader.ReadListBegin();
  while (!reader.EndOfList()) {
    const std::string alias = reader.ReadString();
    (void)Add(alias, reader.ReadString(), /*enforce=*/false);
  }
  reader.ReadListEnd();
}

}  // namespace nx
