#include "engine/base/service/component_settings.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/base/error_testing.h"
#include "engine/base/service/state_component.h"

namespace nx {
namespace {

using std::string_literals::operator""s;

class Service final : public TnxStateComponent {
 public:
  explicit Service(std::string_view name) { SetName(name); }
  ~Service() override { PrepareDestroy(); }
  [[nodiscard]] std::string_view ClassName() const override { return "Service"; }
};

void Load(const std::string& stored, const std::vector<TnxComponent*>& components) {
  std::vector<std::byte> bytes(stored.size());
  std::ranges::transform(stored, bytes.begin(), [](char c) { return std::byte(c); });
  TnxStaticMemoryStream stream(bytes);
  TnxReader reader(stream);
  LoadComponentSettings(components, reader);
}

// Of a component "A" with its log switched on: its version and name, then the same for its state.
const std::string kSettings = "\2\1\6\1A\2\1\x09\x08"s;

TEST(ComponentSettingsTest, EachComponentGetsItsOwnBytes) {
  Service a("A"), unnamed("");
  a.SetEventLogEnabled(true);
  TnxMemoryStream stream;
  {
    TnxWriter writer(stream);
    SaveComponentSettings({&a, &unnamed}, writer);
  }
  const Bytes saved = stream.Memory();
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(saved.data()), saved.size()),
            "\2\2\1\6\1A\2\x09"s + kSettings + "\0"s);

  a.SetEventLogEnabled(false);
  Load("\2\2\1\6\1X\2\1?\6\1a\2\x09"s + kSettings + "\0"s, {&unnamed, &a});
  EXPECT_TRUE(a.EventLogEnabled());
  a.SetEventLogEnabled(false);
  Load("\2\1\6\2A\n"s + kSettings, {&a});
  EXPECT_TRUE(a.EventLogEnabled());
}

TEST(ComponentSettingsTest, RefusesWhatItCantPlaceOrSkip) {
  Service a("A");
  for (const std::string& stored :
       {"\2\3"s, "\2\1\6\1a"s + kSettings, "\2\2\1\6\1A\2\x7F"s + kSettings,
        "\2\2\1\6\1A\2\xFF"s + kSettings})
    EXPECT_EQ(CodeOf([&] { Load(stored, {&a}); }), ErrorCode::kIncompatibleStream);
}

}  // namespace
}  // namespace nx
