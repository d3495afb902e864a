// The server engine's settings in configurations and in streams.

#include <fmt/format.h>

#include "engine/base/process_settings.h"
#include "engine/server/session/server_engine.h"
#include "engine/storage/journal/journal.h"

namespace nx {
namespace {

using enum TnxSettingType;

// Stands at the start of this class's part of the stream. Loading accepts exactly this number, so
// a change to the fields or their order needs a new one.
constexpr int32_t kSettingsVersion = 1;

// In the order of their bits.
constexpr std::string_view kOptionNames[] = {
    "seoReadOnly",  "seoForceFailSafe", "seoCloseInactiveFolders", "seoCloseInactiveTables",
    "seoInMemOnly", "seoIsSecure",      "seoVerifyTableNames"};
// Seven names give (1 << 7) - 1 = 127. A new option needs its name in the array at the position of
// its bit, or loading would mask it out.
constexpr TnxServerEngineOptions kAllOptions = (1 << std::size(kOptionNames)) - 1;

// Far more than any engine has ever written. Without a limit, a damaged count would hold up the
// start.
constexpr int32_t kMostNumberedOptions = 1000;

// The names come in the order of the bits, however the options were set: 17 is 1 + 16 and gives
// "seoReadOnly", then "seoInMemOnly".
TnxStrings NamesOf(TnxServerEngineOptions options) {
  TnxStrings names;
  for (size_t bit = 0; bit < std::size(kOptionNames); ++bit)
    if ((options >> bit & 1) != 0) names.emplace_back(kOptionNames[bit]);
  return names;
}

// 0 for an unknown name.
TnxServerEngineOptions OptionNamed(std::string_view name) {
  // The position is the bit: "seoInMemOnly" stands at index 4 and gives 16. Callers combine the
  // results with |=, so an unknown name changes nothing.
  for (size_t bit = 0; bit < std::size(kOptionNames); ++bit)
    if (EqualIgnoringAsciiCase(name, kOptionNames[bit])) return 1 << bit;
  return 0;
}

Variant Text(std::string_view text) { return Variant(ToUtf16(text)); }

std::string GetText(TnxBaseComponentConfiguration& config, std::string_view name,
                    std::string_view otherwise = {}) {
  return ToUtf8(config.GetValue(name, Text(otherwise)).ToText());
}

int32_t GetInteger(TnxBaseComponentConfiguration& config, std::string_view name,
                   int32_t otherwise = 0) {
  return config.GetValue(name, Variant(otherwise)).ToInt32();
}

// The keys of the older form: "Options1" and so on.
TnxStrings NumberedKeys(int32_t count) {
  TnxStrings keys;
  // A count of 3 gives "Options1" to "Options3", zero or a negative count gives no keys, and 5000
  // stops at 1000.
  for (int32_t number = 1; number <= std::min(count, kMostNumberedOptions); ++number)
    keys.push_back(fmt::format("Options{}", number));
  return keys;
}

}  // namespace

void TnxServerEngine::GetConfigSettings(TnxBaseSettings& settings) const {
  TnxBaseServerEngine::GetConfigSettings(settings);
  // -1 is both the default and the smallest value allowed for the two sizes, and leaves them to
  // the engine.
  const Variant automatic(-1);
  settings.insert(
      settings.end(),
      {{.name = "ServerName", .default_value = Text("VuzovIZ"), .property_name = "ServerName"},
       {.name = "MaxRam",
        .type = nxstInteger,
        .default_value = automatic,
        .property_name = "MaxRAM",
        .min = automatic,
        .max = Variant(131072)},
       {.name = "TempStoreSize",
        .type = nxstInteger,
        .default_value = automatic,
        .property_name = "TempStoreSize",
        .min = automatic},
       {.name = "TempStorePath", .default_value = Text(""), .property_name = "TempStorePath"},
       {.name = "JournalEngineClass",
        .default_value = Text(""),
        .value_list = "Tnx1xRollbackJournalEngine,Tnx1xJournalEngine,Tnx1xCommitJournalEngine",
        .enforce_values = true},
       {.name = "Options",
        .type = nxstMultiOption,
        .default_value = Text(""),
        .property_name = "Options",
        .value_list = "ReadOnly,ForceFailSafe,CloseInactiveFolders,CloseInactiveTables,InMemOnly,"
                      "IsSecure,VerifyTableNames"},
       {.name = "ActiveOptions", .type = nxstCaption, .label = "Active Options"}});
}

std::string TnxServerEngine::GetDisplayOnlyValue(std::string_view setting) const {
  // This setting is put together on request and stored nowhere; other names are left to the base
  // class.
  if (!EqualIgnoringAsciiCase(setting, "ActiveOptions"))
    return TnxBaseServerEngine::GetDisplayOnlyValue(setting);
  return fmt::format("SecureServer, NX_PROTECT_SERVER_ON_CRITICAL_ERROR{}",
                     GetProcessSettings().disable_locale_fixes ? ", Disable30900LocaleFixes" : "");
}

void TnxServerEngine::LoadConfig(TnxBaseComponentConfiguration& config) {
  TnxBaseServerEngine::LoadConfig(config);
  // The present value is passed as the default, so a key that is absent leaves its setting alone.
  // The options further down differ: they start from 0.
  SetServerName(GetText(config, "ServerName", server_name_));
  SetMaxRAM(GetInteger(config, "MaxRAM", max_ram_));
  SetTempStorePath(GetText(config, "TempStorePath", temp_store_path_));
  SetTempStoreSize(GetInteger(config, "TempStoreSize", temp_store_size_));
  // The journal class is set through a static function, so it isn't a setting of this engine
  // object alone.
  Tnx1xJournalEngine::SetJournalEngineClass(GetText(config, "JournalEngineClass"));
  options_ = 0;
  if (GetInteger(config, "NewOptionsLogic") == 1) {
    // The newer form is one number. The mask drops bits without a name: 130 is 128 + 2 and becomes
    // 2, seoForceFailSafe.
    options_ = static_cast<TnxServerEngineOptions>(GetInteger(config, "Options")) & kAllOptions;
  } else {
    for (const std::string& key : NumberedKeys(GetInteger(config, "OptionsCount")))
      options_ |= OptionNamed(GetText(config, key));
  }
}

void TnxServerEngine::SaveConfig(TnxBaseComponentConfiguration& config) const {
  TnxBaseServerEngine::SaveConfig(config);
  config.SetValue("ServerName", Text(server_name_));
  config.SetValue("MaxRAM", Variant(max_ram_));
  config.SetValue("TempStorePath", Text(temp_store_path_));
  config.SetValue("TempStoreSize", Variant(temp_store_size_));
  config.SetValue("JournalEngineClass", Text(Tnx1xJournalEngine::JournalEngineClass()));
  // Reads the count of the previous save, so it must run before that count is overwritten below.
  // If three names were stored and two remain, "Options3" is emptied here and doesn't linger.
  for (const std::string& key : NumberedKeys(GetInteger(config, "OptionsCount")))
    config.SetValue(key, Text(""));
  const TnxStrings names = NamesOf(options_);
  const auto count = static_cast<int32_t>(names.size());
  // There is one key for each name, since the number of options is far below the limit in
  // NumberedKeys; so the index stays within names.
  for (size_t i = 0; const std::string& key : NumberedKeys(count))
    config.SetValue(key, Text(names[i++]));
  config.SetValue("OptionsCount", Variant(count));
  config.SetValue("Options", Variant(static_cast<int32_t>(options_)));
  // Tells LoadConfig to take the number in "Options" and to ignore the numbered names, which are
  // still written for readers of the older form.
  config.SetValue("NewOptionsLogic", Variant(1));
}

// The order of these calls is the format: LoadSettingsFromStream reads the same fields in the same
// order. Here the size of the temporary store precedes its path, unlike in SaveConfig.
void TnxServerEngine::SaveSettingsToStream(TnxWriter& writer) const {
  TnxBaseServerEngine::SaveSettingsToStream(writer);
  writer.WriteInteger(kSettingsVersion);
  writer.WriteString(server_name_);
  writer.WriteInteger(max_ram_);
  writer.WriteInteger(temp_store_size_);
  writer.WriteString(temp_store_path_);
  writer.WriteString(Tnx1xJournalEngine::JournalEngineClass());
  writer.WriteListBegin();
  for (const std::string& name : NamesOf(options_)) writer.WriteString(name);
  writer.WriteListEnd();
}

void TnxServerEngine::LoadSettingsFromStream(TnxReader& reader) {
  TnxBaseServerEngine::LoadSettingsFromStream(reader);
  if (reader.ReadInteger() != kSettingsVersion)
    throw EnxServerEngineException(*this, ErrorCode::kIncompatibleStream);
  SetServerName(reader.ReadString());
  SetMaxRAM(reader.ReadInteger());
  SetTempStoreSize(reader.ReadInteger());
  SetTempStorePath(reader.ReadString());
  const std::string journal_class = reader.ReadString();
  Tnx1xJournalEngine::SetJournalEngineClass(journal_class);
  // Reading the class back shows whether the name was accepted. If another class is in effect,
  // loading fails rather than going on with a different journal; a difference in case doesn't
  // matter.
  if (!EqualIgnoringAsciiCase(journal_class, Tnx1xJournalEngine::JournalEngineClass()))
    throw EnxReadError(fmt::format("Class {} not found", journal_class));
  // The stream holds the complete set of options, so earlier ones are dropped and not merged.
  options_ = 0;
  reader.ReadListBegin();
  while (!reader.EndOfList()) options_ |= OptionNamed(reader.ReadString());
  reader.ReadListEnd();
}

}  // namespace nx
