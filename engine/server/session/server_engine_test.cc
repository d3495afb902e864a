/*
 * Checks how the engine is set up and how it ends: the sizes it picks, both forms of its options,
 * its settings stream, the text that holds the aliases, and the effects of closing it. A map plays
 * the stored configuration, so that what one call saves can be loaded by the next and compared as
 * text. The stream test writes its input field by field, which pins down the order of the format.
 */
#include "engine/server/session/server_engine.h"

#include <gmock/gmock.h>

#include <map>

#include "engine/server/server_testing.h"

namespace nx {
namespace {

using testing::Contains;
using testing::IsSupersetOf;
using testing::Pair;

using Texts = std::map<std::string, std::string>;

// Keeps each value as UTF-8 text, numbers too, so the engine has to convert "64" back to a number.
// An absent key returns the caller's default, and warnings collect in errors.
struct Configuration final : TnxBaseComponentConfiguration {
  explicit Configuration(Texts given) : values(std::move(given)) {}
  Variant GetValue(std::string_view name, const Variant& otherwise) override {
    const auto found = values.find(std::string(name));
    return found == values.end() ? otherwise : Variant(ToUtf16(found->second));
  }
  void SetValue(std::string_view name, const Variant& value) override {
    values[std::string(name)] = ToUtf8(value.ToText());
  }
  void AppendErrorText(std::string_view text) override { errors += text; }

  Texts values;
  std::string errors;
};

TEST(ServerEngineTest, SizesGoByTheMachine) {
  constexpr uint64_t kMega = 1 << 20;
  // One row for each rule: half of the memory, all but 2048 MB, and all but a fifth.
  for (const auto& [memory, cache] : {std::pair{3000u, 1500u}, {8192, 6144}, {16384, 13108}})
    EXPECT_EQ(TnxServerEngine::AutomaticMaxRAM(memory * kMega), cache);
  // A third of the largest file, 4096 / 3 = 1365, is less than ten times 2048. In the next line
  // ten times 100 is the smaller one.
  EXPECT_EQ(TnxServerEngine::AutomaticTempStoreSize(2048, 30000 * kMega, 4096 * kMega), 1365u);
  EXPECT_EQ(TnxServerEngine::AutomaticTempStoreSize(100, 30000 * kMega, 4096 * kMega), 1000u);
}

TEST(ServerEngineTest, ReadsBothFormsOfOptionsAndWritesBoth) {
  // Without "NewOptionsLogic" the numbered names count. The unknown one is dropped, so saving
  // writes two names, in the order of their bits, and 1 + 16 = 17.
  Configuration config({{"OptionsCount", "3"},
                        {"Options1", "seoInMemOnly"},
                        {"Options2", "unknown"},
                        {"Options3", "seoReadOnly"},
                        {"MaxRAM", "64"}});
  TnxServerEngine engine;
  engine.LoadConfig(config);
  engine.SaveConfig(config);
  EXPECT_THAT(config.values,
              IsSupersetOf(Texts{{"OptionsCount", "2"},
                                 {"Options1", "seoReadOnly"},
                                 {"Options2", "seoInMemOnly"},
                                 {"Options3", ""},
                                 {"Options", "17"},
                                 {"NewOptionsLogic", "1"},
                                 {"MaxRAM", "64"},
                                 {"JournalEngineClass", "Tnx1xRollbackJournalEngine"}}));
  // The save above has set "NewOptionsLogic", so this number wins although "Options1" and
  // "Options2" still name other options.
  config.values["Options"] = "2";
  engine.LoadConfig(config);
  EXPECT_EQ(engine.Options(), seoForceFailSafe);
}

TEST(ServerEngineTest, ReadsAndWritesItsSettingsStream) {
  TnxMemoryStream given;
  {
    TnxWriter writer(given);
    // The qualified call bypasses the engine's own override and writes just the part that precedes
    // its fields.
    TnxServerEngine().TnxStateComponent::SaveSettingsToStream(writer);
    writer.WriteInteger(1);
    writer.WriteString("School");
    writer.WriteInteger(300);
    writer.WriteInteger(40);
    writer.WriteString("/spill");
    writer.WriteString("Tnx1xRollbackJournalEngine");
    writer.WriteListBegin();
    writer.WriteString("seoForceFailSafe");
    writer.WriteString("seoIsSecure");
    writer.WriteListEnd();
  }
  given.Seek(0, TnxStream::Origin::kStart);
  TnxServerEngine engine;
  TnxReader reader(given);
  engine.LoadSettingsFromStream(reader);
  EXPECT_EQ(engine.MaxRAM(), 300);
  EXPECT_EQ(engine.TempStorePath(), "/spill");
  EXPECT_EQ(engine.Options(), seoForceFailSafe | seoIsSecure);

  TnxMemoryStream written;
  TnxWriter writer(written);
  engine.SaveSettingsToStream(writer);
  // This writer is still alive when the bytes are compared, so its buffer must be emptied by hand.
  writer.FlushBuffer();
  EXPECT_TRUE(std::ranges::equal(written.Memory(), given.Memory()));
}

TEST(ServerEngineTest, KeepsAliasesInOneTextAndWarnsOfMissingFolders) {
  TestServer server;
  TnxSimpleAliasHandler& aliases = server.engine.AliasHandler();
  // The path of "c" contains an equals sign itself: the first one in an entry ends the name.
  Configuration config(Texts{{"Aliases", "b=/db;a=#m;c=/gone=1;"}});
  aliases.LoadConfig(config);
  EXPECT_EQ(config.errors, "WARNING: Database folder for \"c\" does not exist: \"/gone=1\"\r\n");

  TnxMemoryStream stream;
  TnxWriter writer(stream);
  aliases.SaveSettingsToStream(writer);
  writer.FlushBuffer();
  stream.Seek(0, TnxStream::Origin::kStart);
  TnxReader reader(stream);
  TnxSimpleAliasHandler copy;
  copy.LoadSettingsFromStream(reader);
  EXPECT_EQ(copy.Add("A0", "/x;b=/elsewhere", false), ErrorCode::kSuccess);  // mustn't redirect "b"
  copy.SaveConfig(config);
  // The entries come back sorted by name, and "b" still has its old path.
  EXPECT_EQ(config.values["Aliases"], "a=#m;b=/db;c=/gone=1;");
}

TEST(ServerEngineTest, ItsStopEndsEverything) {
  TestServer server;
  TnxServerEngine& engine = server.engine;
  const auto database = server.Connect();
  BuildPairs(*database, "T");
  BuildPairs(*database, "<Memory>");
  // The cursor is left open on purpose, so that Close has something to end.
  OpenCursor(*database, "T");
  TnxComponent::Statistics statistics;
  engine.GetStatsValues(statistics);
  EXPECT_THAT(statistics, Contains(Pair("Active Tables", "2")));
  EXPECT_THROW(engine.SetMaxRAM(20), EnxStateComponentException);

  engine.Close();
  EXPECT_EQ(engine.SessionCount() + engine.CursorCount() + engine.TableCount(), 0);
  EXPECT_EQ(engine.FolderCount(), 0);
  EXPECT_THROW(server.OpenSession(), EnxStateComponentException);
  // The engine is inactive now, so the state check passes and the colon is what gets refused.
  EXPECT_EQ(CodeOf([&] { engine.SetTableExtension("a:b"); }), ErrorCode::kInvalidFileExtension);

  engine.SetOptions(seoIsSecure);
  engine.Open();
  EXPECT_EQ(CodeOf([&] { server.OpenSession(); }), ErrorCode::kUnknownUser);
  // The refused session was created before it was turned away, and must not stay counted.
  EXPECT_EQ(engine.SessionCount(), 0);
}

}  // namespace
}  // namespace nx
