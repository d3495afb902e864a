/*
 * Shows that an unknown engine name in a nested table is found by checking the dictionary around
 * it.
 */
#include "engine/storage/table_check.h"

#include <gtest/gtest.h>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/register_classes.h"
#include "engine/storage/register_classes.h"

namespace nx {
namespace {

TEST(TableCheckTest, TablesNameOnlyEnginesThatExist) {
  RegisterDictionaryClasses();
  RegisterStorageClasses();
  TnxDataDictionary dictionary;
  // The dictionary passes while it is still empty, so the later error must come from the nested
  // table.
  CheckValidAll(dictionary);
  TnxNestedTableDescriptor& nested = dictionary.TablesDescriptor().AddTable("Lines");
  nested.AddAutoIncDescriptor().SetAutoIncEngine("Other");
  try {
    CheckValidAll(dictionary);
    // Reached only if nothing was thrown.
    ADD_FAILURE();
  } catch (const EnxBaseException& e) {
    EXPECT_EQ(e.Code(), ErrorCode::kSubEngineNotSupported);
    EXPECT_EQ(e.ErrorString(), "Unknown autoinc engine: \"Other\"");
  }
}

}  // namespace
}  // namespace nx
