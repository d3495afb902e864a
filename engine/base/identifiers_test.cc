/*
 * Tests the rules for identifiers and table names, both by the code that is returned and by the
 * text a user would see. The table name test looks only at codes, as several different reasons
 * share kInvalidTableName.
 */
#include "engine/base/identifiers.h"

#include <gtest/gtest.h>

#include "engine/base/error.h"

namespace nx {
namespace {

// The text of the exception that a caller would raise for a refused name.
std::string Check(std::string_view name, EmptyNames empty_names = EmptyNames::kRefuse,
                  SystemNames system_names = SystemNames::kRefuse) {
  const ErrorCode code =
      nxCheckIdentifier(name, ErrorCode::kInvalidTableName, empty_names, system_names);
  // Constructing the exception picks up the reason that nxCheckIdentifier has left for this
  // thread, so nothing may raise another one in between.
  return code == ErrorCode::kSuccess ? "" : EnxBaseException(code).ProcessedErrorString();
}

TEST(IdentifierTest, TellsWhatIsWrong) {
  EXPECT_EQ(Check("Orders of 2024 (old) [~1]"), "");
  EXPECT_EQ(Check(""), "Invalid table name. Empty string is not allowed.");
  EXPECT_EQ(Check("", EmptyNames::kAllow), "");
  EXPECT_EQ(Check(" Orders"), "Invalid table name. Leading/trailing spaces are not allowed.");
  EXPECT_EQ(Check(std::string(128, 'a')), "");
  // The semicolons are wrong as well, but the length is reported first.
  EXPECT_EQ(Check(std::string(129, ';')),
            "Invalid table name. Maximum length of 128 characters has been exceeded.");
  EXPECT_EQ(Check("Order;s"), "Invalid table name. \";\" is not a valid character.");
  // The character takes two bytes in UTF-8 and must be shown whole, not as its first byte.
  EXPECT_EQ(Check("Äpfel"), "Invalid table name. \"Ä\" is not a valid character.");
  EXPECT_EQ(Check("a😀"), "Invalid table name. \"😀\" is not a valid character.");
  EXPECT_EQ(Check("$Sys"), "Invalid table name. Reserved Identifier not allowed.");
  EXPECT_EQ(Check("$Sys", EmptyNames::kRefuse, SystemNames::kAllow), "");
}

TEST(IdentifierTest, MendsNames) {
  EXPECT_EQ(nxMakeValidIdentifier("  a:b c "), "__a_b c_");
  EXPECT_EQ(nxMakeValidIdentifier("   "), "___");
  // The 202 characters are cut to 128: the "$" stays, "Ä" becomes "_", and 126 of the x remain.
  EXPECT_EQ(nxMakeValidIdentifier("$Ä" + std::string(200, 'x')), "$_" + std::string(126, 'x'));
}

TEST(IdentifierTest, KnowsNameParts) {
  // Letters beyond ASCII are fine in a file name, though nxCheckIdentifier refuses them.
  EXPECT_TRUE(nxIsValidNamePart("Žáci 1"));
  EXPECT_FALSE(nxIsValidNamePart(""));
  EXPECT_FALSE(nxIsValidNamePart("a.b"));
  EXPECT_FALSE(nxIsValidNamePart("a\\b"));
  // The length is given because the text would otherwise end at its zero.
  EXPECT_FALSE(nxIsValidNamePart(std::string_view("a\0b", 3)));
}

TEST(IdentifierTest, TableNamesMayHaveBracketsAndAPath) {
  using enum ErrorCode;
  // "A:B:$C" passes although system names are refused, since that applies to the first part only.
  // "A:" has an empty path, which is valid.
  for (const char* name : {"A", "<A>", "A:", "A:B:$C", "A:.", "A:..:B"})
    EXPECT_EQ(CheckTableName(name, Existence::kRequired, SystemNames::kRefuse), kSuccess) << name;
  // Brackets may surround only the first part, so "A:<B>" fails. ":A" isn't an empty name and thus
  // gives kInvalidTableName, not kTableDoesNotExist.
  for (const char* name : {"$A", "<>", ":A", "A::B", "A:*", "A:<B>", "../A"})
    EXPECT_EQ(CheckTableName(name, Existence::kRequired, SystemNames::kRefuse), kInvalidTableName)
        << name;
  EXPECT_EQ(CheckTableName("$A", Existence::kRequired, SystemNames::kAllow), kSuccess);
  EXPECT_EQ(CheckTableName("", Existence::kRequired, SystemNames::kRefuse), kTableDoesNotExist);
  EXPECT_EQ(CheckTableName("", Existence::kOptional, SystemNames::kRefuse), kInvalidTableName);
  // What is valid as a whole name is refused as a part, which can't contain a colon even at its
  // end.
  EXPECT_EQ(CheckTableNamePart("A:", Existence::kRequired, SystemNames::kRefuse),
            kInvalidTableName);
  EXPECT_EQ(CheckTableNamePart("A:B", Existence::kRequired, SystemNames::kRefuse),
            kInvalidTableName);
}

}  // namespace
}  // namespace nx
