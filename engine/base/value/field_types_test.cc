#include "engine/base/value/field_types.h"

#include <gtest/gtest.h>

#include "engine/base/error.h"

namespace nx {
namespace {

TEST(FieldTypesTest, SqlNamesFindTheFirstTypeThatBearsThem) {
  const struct {
    std::string_view name;
    TnxFieldType type;
  } cases[] = {
      {"character varying", TnxFieldType::nxtNullString},
      {"CHARACTER", TnxFieldType::nxtNullString},
      {"NATIONAL CHARACTER", TnxFieldType::nxtWideString},
      {"decimal", TnxFieldType::nxtBCD},
      {"", TnxFieldType::nxtInterval},
      {"GUID", TnxFieldType::nxtGuid},
  };
  for (const auto& c : cases) EXPECT_EQ(nxFieldTypeFromSqlName(c.name), c.type) << c.name;
  try {
    nxFieldTypeFromSqlName("VARCHAR");
    ADD_FAILURE() << "an unknown name was taken";
  } catch (const EnxBaseException& e) {
    EXPECT_EQ(e.Code(), ErrorCode::kObjectNotFound);
  }
}

// The table of names has no ordinals of its own: a name at both ends and in the middle shows that
// nothing has shifted.
TEST(FieldTypesTest, NamesStandAtTheirOrdinals) {
  EXPECT_EQ(nxFieldTypeName(TnxFieldType{0}), "nxtBoolean");
  EXPECT_EQ(nxFieldTypeName(TnxFieldType{17}), "nxtDateTime");
  EXPECT_EQ(nxFieldTypeDisplayName(TnxFieldType{30}), "Formatted BCD");
}

TEST(FieldTypesTest, TypesAreCompatibleInsideTheirGroupOnly) {
  using enum TnxFieldType;
  EXPECT_TRUE(FieldTypeCompatibility(nxtRecRev, nxtWord32));
  EXPECT_TRUE(FieldTypeCompatibility(nxtInt32, nxtInt32));
  EXPECT_FALSE(FieldTypeCompatibility(nxtInt32, nxtWord32));
  EXPECT_FALSE(FieldTypeCompatibility(nxtCurrency, nxtDateTime));
}

TEST(FieldTypesTest, ParameterTypesByName) {
  EXPECT_EQ(nxParamTypeFromName("inout"), TnxParamType::nxptInputOutput);
  EXPECT_EQ(nxParamTypeFromName("BOTH"), TnxParamType::nxptUnknown);
  EXPECT_EQ(nxParamTypeName(TnxParamType::nxptResult), "RESULT");
}

}  // namespace
}  // namespace nx
