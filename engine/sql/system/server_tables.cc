// The system tables about the server, and the one about nothing.

#include "engine/base/locale/code_page.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/system/definitions.h"
#include "engine/sql/table/database_proxy.h"

namespace nx {
namespace {

// A setting on its way to the rows. It borrows all three parts, and the value may be a temporary
// made for a single call, so a row has to be turned into cells before the add call returns.
struct Setting {
  std::string_view component;
  std::string_view name;
  const Variant& value;
};

// Makes a row of each setting that a component saves. Passwords are listed without their values.
class TnxListConfiguration final : public TnxBaseComponentConfiguration {
 public:
  // A component without a name is listed under its class name.
  TnxListConfiguration(const TnxComponent& component, EachRow<Setting> add)
      : component_(component.Name().empty() ? component.ClassName() : component.Name()), add_(add) {
    // The settings are fetched before SaveConfig runs, because IsSecret looks up the types of the
    // saved names in them.
    component.GetConfigSettings(settings_);
  }

  // Nothing is stored here, so a component that asks for a value while it saves gets back its own
  // default.
  Variant GetValue(std::string_view /*name*/, const Variant& default_value) override {
    return default_value;
  }
  // The component calls this as it saves, and the row is passed on at once instead of being
  // collected.
  void SetValue(std::string_view name, const Variant& value) override {
    add_({component_, name, IsSecret(name) ? Variant::Null() : value});
  }

 private:
  [[nodiscard]] bool IsSecret(std::string_view name) const {
    // A saved name may be the setting's name or its property name, so both are compared.
    return std::ranges::any_of(settings_, [&](const TnxBaseSetting& setting) {
      using enum TnxSettingType;
      return (setting.type == nxstPasswordString || setting.type == nxstPasswordMemo) &&
             (setting.name == name || setting.property_name == name);
    });
  }

  std::string_view component_;
  EachRow<Setting> add_;
  TnxBaseSettings settings_;
};

// Lets the components write their configuration into a TnxListConfiguration instead of a real
// store. A new one is made for each component, since it holds that component's name and settings.
void SettingRows(const SystemQuery& query, EachRow<Setting> add) {
  TnxBaseServerEngine& engine = query.database.Database().Session().ServerEngine();
  for (TnxComponent* component :
       engine.IterateDependents({"TnxSession", "TnxDatabase", "TnxCursor"})) {
    TnxListConfiguration list(*component, add);
    component->SaveConfig(list);
  }
}

void AliasRows(const SystemQuery& query, EachRow<TnxAliasDescriptor> add) {
  // Lives until the function returns, so it spans the adding of the rows as well as the alias
  // call.
  const KeepThreadTimeout keep_deadline;
  std::vector<TnxAliasDescriptor> aliases;
  nxCheckErrorCode(query.database.Database().Session().AliasGetList(aliases));
  for (const TnxAliasDescriptor& alias : aliases) add(alias);
}

}  // namespace

SystemTableDef DummyTable() {
  // The row is itself the null value, and the column hands it back, which gives one row with one
  // cell.
  SystemTable<Variant> t([](const SystemQuery&, EachRow<Variant> add) { add(Variant::Null()); });
  t.Flag("#DUMMY", [](auto& null) { return null; });
  return t.Done();
}

SystemTableDef CollationsTable() {
  SystemTable<NamedLocale> t([](const SystemQuery&, EachRow<NamedLocale> add) {
    for (const NamedLocale& locale : nxLocaleList()) add(locale);
  });
  t.Number("COLLATION_ID", [](auto& r) { return r.id; });
  t.Text("COLLATION_NAME", [](auto& r) { return r.name; });
  return t.Done();
}

SystemTableDef CodePagesTable() {
  SystemTable<NamedCodePage> t([](const SystemQuery&, EachRow<NamedCodePage> add) {
    for (const NamedCodePage& page : nxCodePageList()) add(page);
  });
  t.Number("CODEPAGE_ID", [](auto& r) { return r.number; });
  t.Text("CODEPAGE_NAME", [](auto& r) { return r.name; });
  return t.Done();
}

SystemTableDef SchemasTable() {
  SystemTable<TnxAliasDescriptor> t(AliasRows);
  t.Text("SCHEMA_NAME", [](auto& r) { return r.adAlias; });
  // Paths get 260 units instead of the default 128.
  t.Text("SCHEMA_PATH", 260, [](auto& r) { return r.adPath; });
  return t.Done();
}

SystemTableDef ServerSettingsTable() {
  SystemTable<Setting> t(SettingRows);
  t.Text("Component", 256, [](auto& r) { return r.component; });
  t.Text("Name", 256, [](auto& r) { return r.name; });
  // A memo, since a setting's value can be of any length.
  t.Column("Value", TnxFieldType::nxtBlobMemo, 0, [](auto& r) { return r.value; });
  return t.Done();
}

}  // namespace nx
