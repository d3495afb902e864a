#include "engine/server/table/server_data_dict.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/register_classes.h"
#include "engine/storage/file/encryption_engine.h"
#include "engine/storage/register_classes.h"

namespace nx {
namespace {

TEST(ServerDataDictTest, BlocksKeepRoomForTheFormatAndTheEncryption) {
  RegisterDictionaryClasses();
  RegisterStorageClasses();
  static constexpr TnxBaseEncryptionEngine::Class kEngine = {.name = "Sixteen",
                                                             .reserved_space_per_block = 16};
  TnxBaseEncryptionEngine::Register(kEngine);

  TnxServerDataDict dictionary(false);
  dictionary.FieldsDescriptor().AddField("Data", "", {TnxFieldType::nxtByteArray, 10});
  EXPECT_EQ(dictionary.UsableBlockSize(TnxBlockSize::nxbs4k), 4092u);
  dictionary.EncryptionEngine = "sixteen";
  EXPECT_EQ(dictionary.UsableBlockSize(TnxBlockSize::nxbs64k), 65516u);
  dictionary.HeaderSignature = {'N', 'X', '!', '1'};
  EXPECT_EQ(dictionary.UsableBlockSize(TnxBlockSize::nxbs4k), 4080u);

  EXPECT_EQ(CodeOf([&] { dictionary.CheckValid(true); }), ErrorCode::kSuccess);
  dictionary.HeaderSignature = {'N', 'X', '!', '9'};
  EXPECT_EQ(CodeOf([&] { dictionary.CheckValid(true); }), ErrorCode::kHeaderAccessNotSupported);
  dictionary.HeaderSignature = {'N', 'X', '!', '2'};
  dictionary.EncryptionEngine = "Seventeen";
  EXPECT_EQ(CodeOf([&] { dictionary.CheckValid(true); }), ErrorCode::kSubEngineNotSupported);
}

}  // namespace
}  // namespace nx
