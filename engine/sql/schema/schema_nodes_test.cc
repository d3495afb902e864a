#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "engine/sql/host/sql_testing.h"
#include "engine/sql/register_classes.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/schema/alter_table.h"
#include "engine/sql/tree/parse.h"

namespace nx {
namespace {

using namespace std::string_literals;

std::unique_ptr<TnxSqlNode> Parse(std::string_view text) {
  RegisterSqlClasses();
  return ParseSqlText(text, SyntaxErrorForm::kShort)->statements.Take(0);
}

std::string Text(const std::string& text) {
  return StoredInt(static_cast<char>(text.size())) + text;
}
// Of one letter.
std::string WideText(char letter) { return StoredInt(1) + letter + '\0'; }
std::string Column(char name) { return StoredNode("TnxSqlColumn") + WideText(name); }
const std::string kEmpty = StoredInt(0);
const std::string kCzech = "\5\4\0\0"s;

// From the table's name to its compare flags, with nothing but the name written.
std::string PlainTable(char version) {
  return StoredNode("TnxSqlCREATETABLE", version) + Text("t") + StoredInt(4) + StoredInt(1) +
         StoredInt(4) + kEmpty + kEmpty + kEmpty + kEmpty + kEmpty + StoredInt(0) + kEmpty +
         StoredInt(0) + "\0\0\0"s;
}

TEST(SchemaNodesTest, StoredFormsAreTheseBytes) {
  const std::string like = StoredInt(0) + StoredInt(0) + StoredInt(1) +
                           StoredNode("TnxSqlCloneName") + kEmpty + Text("u") + StoredInt(0);
  for (const auto& [text, code] : {
           std::pair{"DROP TABLE IF EXISTS t", StoredNode("TnxSqlDROPTABLE") + Text("t") + '\1'},
           {"DROP TABLE d.t", StoredNode("TnxSqlDROPTABLE", 2) + Text("t") + '\0' + Text("d")},
           {"CREATE TABLE t (LIKE u)", PlainTable(1) + like},
           {"CREATE TABLE d.t (LIKE u)", PlainTable(2) + like + Text("d") + '\0'},
           {"CREATE TABLE t DESCRIPTION 'x' BLOCK 8 INITIAL 2 GROW 3 STORAGE 's' ENCRYPTION 'e' "
            "ENCRYPT WITH 'p' DEFAULT CODEPAGE 1250 DEFAULT LOCALE 1029 ("
            "a AUTOINC(5, 6) DEFAULT EMPTY CONSTRAINT k PRIMARY KEY CONSTRAINT r REFERENCES m (b) "
            "ON DELETE SET NULL DESCRIPTION 'y', "
            "CONSTRAINT f FOREIGN KEY (a) REFERENCES m (c) ON UPDATE SET DEFAULT)",
            StoredNode("TnxSqlCREATETABLE") + Text("t") + StoredInt(8) + StoredInt(3) +
                StoredInt(2) + WideText('x') + Text("s") + Text("e") + Text("p") + kEmpty +
                "\xE2\4\0\0"s + kEmpty + kCzech + "\0\0\0"s +  //
                StoredInt(1) + StoredNode("TnxSqlTableElement") + Column('a') + "\0\0"s +
                StoredInt(10) + StoredInt(0) + StoredInt(0) + StoredInt(2) + WideText('y') + '\1' +
                StoredInt(0) + kEmpty + StoredInt(0) + kEmpty + "\1\0\1"s + Text("m") + '\1' +
                Column('b') + StoredInt(1) + StoredInt(2) + Text("k") + kEmpty + kEmpty +
                Text("r") + StoredInt(5) + StoredInt(6) +  //
                StoredInt(1) + StoredNode("TnxSqlTableConstraint", 2) + '\0' + Text("f") +
                StoredInt(1) + Column('a') + "\0\0"s + Text("m") + StoredInt(1) + Column('c') +
                StoredInt(1) + StoredInt(3) + StoredInt(0)},
           {"ALTER TABLE t ALTER a CAST CHAR(5) RESTRICT",
            StoredNode("TnxSqlALTERTABLE", 2) + StoredInt(1) + "\0\1"s + Column('a') +
                StoredInt(0) + "\0\0\0\0\0"s + Text("t") + kEmpty + kEmpty + kEmpty + '\0' +
                kEmpty + kEmpty + StoredInt(2) + "\1\0"s + kEmpty + StoredInt(24) + StoredInt(1) +
                StoredInt(5) + kEmpty + StoredInt(0) + kEmpty + StoredInt(0) +
                StoredNode("TnxSqlCompareFlags") + "\0\0\0\0\0"s},
           {"CREATE PRIMARY INDEX i ON t (a LOCALE 1029 IGNORE WIDTH DESC NULLS ONLY)",
            StoredNode("TnxSqlCREATEINDEX") + "\0\1"s + Text("i") + Text("t") + kEmpty +
                StoredInt(1) + StoredNode("TnxSqlIndexElement") + Column('a') + "\1\0\1"s +
                StoredNode("TnxSqlCompareFlags") + "\0\0\0\1\0"s + kCzech + StoredInt(4)},
           {"DROP INDEX d.t.i",
            StoredNode("TnxSqlDROPINDEX") + Text("d") + Text("i") + Text("t") + '\0'},
           {"CREATE ALIAS a FROM 'o''p' ENFORCE",
            StoredNode("TnxSqlCREATEALIAS") + Text("a") + Text("o'p") + '\1'},
           {"ALTER ALIAS a SET NAME TO b",
            StoredNode("TnxSqlALTERALIAS") + Text("a") + Text("b") + kEmpty + '\0'},
           {"DROP ALIAS IF EXISTS a", StoredNode("TnxSqlDROPALIAS") + Text("a")},
           {"USE a", StoredNode("TnxSqlUseAlias") + Text("a")},
           {"DROP VIEW IF EXISTS v", StoredNode("TnxSqlDROPVIEW") + Text("v") + kEmpty + '\1'},
       }) {
    SCOPED_TRACE(text);
    const auto node = Parse(text);
    EXPECT_EQ(Stored(*node), code);
    EXPECT_EQ(Stored(*node->Clone()), code);
    EXPECT_EQ(Stored(*Loaded(code)), code);
    for (size_t size = 0; size < code.size(); ++size)
      EXPECT_THROW(Loaded(code.substr(0, size)), EnxInternalSQLException);
  }
}

TEST(SchemaNodesTest, SomeKeepTheDatabaseThatWasCurrent) {
  for (const char* text : {"ALTER TABLE t DROP a", "CREATE INDEX i ON t (a)", "DROP INDEX t.i",
                           "CREATE VIEW v AS SELECT 1", "DROP VIEW v"}) {
    TnxSqlPSMWriter writer("archive");
    writer.WriteNode(*Parse(text));
    const std::string code = Stored(*TnxSqlPSMReader(writer.Code()).ReadNode());
    EXPECT_NE(code.find(Text("archive")), code.npos) << text;
  }
}

TEST(SchemaNodesTest, AViewIsStoredWithoutItsSource) {
  const std::string code = Stored(*Parse("CREATE VIEW v (a) DESCRIPTION 'x' AS SELECT 1"));
  EXPECT_TRUE(code.starts_with(StoredNode("TnxSqlCREATEVIEW") + Text("v") + kEmpty + '\1' +
                               StoredNode("TnxSqlNodeList") + StoredInt(1) +
                               StoredNode("TnxSqlInsertItem") + WideText('a')));
  EXPECT_TRUE(code.ends_with(WideText('x')));
}

TEST(SchemaNodesTest, OldFormsAreReadAndDamagedOnesRefused) {
  RegisterSqlClasses();
  const auto version_1 = [](char operation, const std::string& constraint) {
    return StoredNode("TnxSqlALTERTABLE") + StoredInt(operation) + "\0\0"s + StoredInt(0) +
           "\0\0\0\0\0"s + Text("t") + kEmpty + kEmpty + kEmpty + constraint + kEmpty + kEmpty;
  };
  const std::string foreign_key = '\1' + StoredNode("TnxSqlTableConstraint") + '\0' + kEmpty +
                                  StoredInt(1) + Column('a') + "\0\0"s + Text("m");
  const auto node = Loaded(version_1(3, foreign_key));
  const SqlReference& reference = static_cast<TnxSqlALTERTABLE&>(*node).constraint->reference;
  EXPECT_EQ(reference.on_update, ReferentialAction::kCascade);
  EXPECT_EQ(reference.on_delete, ReferentialAction::kCascade);

  for (const char operation : {'\0', '\1', '\2', '\3', '\5', '\10'})
    EXPECT_THROW(Loaded(version_1(operation, "\0"s)), EnxInternalSQLException);
  EXPECT_THROW(Loaded(PlainTable(1) + StoredInt(0) + StoredInt(0) + StoredInt(1) +
                      StoredNode("TnxSqlCloneName") + kEmpty + Text("u") + StoredInt(1)),
               EnxInternalSQLException);
  // Only the number of a collation would be stored.
  EXPECT_THROW(Stored(*Parse("CREATE INDEX i ON t (a COLLATE 'nowhere')")),
               EnxInternalSQLException);
}

TEST(SchemaNodesTest, TextsShowNoPassword) {
  EXPECT_EQ(Parse("CREATE TABLE t BLOCK 8 ENCRYPTION 'e' ENCRYPT WITH 'sesame' (a INT NOT NULL, "
                  "UNIQUE (a))")
                ->GetSqlText(),
            "CREATE TABLE t BLOCKSIZE: 8 K ( a INT DEFAULT NULL  NOT NULL) UNIQUE ( a) ");
  EXPECT_EQ(Parse("ALTER SYSTEMPASSWORD TO 'sesame'")->GetSqlText(), "");
}

}  // namespace
}  // namespace nx
