#include "engine/server/table/server_root_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/register_classes.h"
#include "engine/server/table/server_transaction.h"
#include "engine/storage/disk/file_system_testing.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/journal/transaction_manager.h"
#include "engine/storage/register_classes.h"

namespace nx {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

constexpr const char* kFolder = "/db/";

class ServerRootTableTest : public testing::Test {
 protected:
  ServerRootTableTest() {
    RegisterDictionaryClasses();
    RegisterStorageClasses();
    dictionary_.FieldsDescriptor().AddField("Number", "", {TnxFieldType::nxtInt32});
  }

  std::unique_ptr<TnxServerRootTable> Make(const std::string& name,
                                           TnxServerRootTable::Options options = {}) {
    return std::make_unique<TnxServerRootTable>(manager_, folder_, name, options);
  }
  void Create(const std::string& name) { Make(name)->srtCreate(dictionary_); }
  std::unique_ptr<TnxServerRootTable> Open(const std::string& name) {
    auto table = Make(name);
    table->srtOpen();
    return table;
  }

  std::vector<std::string> FileNames() {
    std::vector<std::string> names = system_.ListFiles(kFolder);
    std::ranges::sort(names);
    return names;
  }

  RecordingFileSystem system_{{{kFolder, {}}}};
  TnxBufferManager manager_{"/tmp"};
  TnxBaseTransactionMgr folder_{kFolder};
  TnxDataDictionary dictionary_;
};

void AddNumber(const TnxServerBaseTable& table, TnxBaseTransaction& transaction, int32_t number) {
  const TnxFieldsDescriptor& fields = table.TableDescriptor().FieldsDescriptor();
  std::vector<std::byte> record(fields.RecordLength());
  fields.InitRecord(record.data());
  fields.fsdSetFieldByIndexAsVariant(record.data(), 0, Variant(number));
  const RefNr ref = table.RecordEngine().AddRecord(transaction, record.data());
  ASSERT_EQ(table.IndicesEngine()->InsertKeys(transaction, ref, record.data()),
            ErrorCode::kSuccess);
}

std::vector<int64_t> NumbersOf(const TnxServerBaseTable& table) {
  const BlockScope scope;
  std::vector<int64_t> numbers;
  const TnxStaticKeyBstarTreeIndexEngine& index = table.IndicesEngine()->Index(0);
  TnxBaseIndexPath path(index);
  index.Iterate(
      nullptr, {}, std::nullopt,
      [&](RefNr, const std::byte* record) {
        const auto& fields = table.TableDescriptor().FieldsDescriptor();
        numbers.push_back(fields.FieldByIndexAsVariant(record, 0).ToInt64());
        return TnxRecordIteratorResult::rirContinue;
      },
      path);
  return numbers;
}

TEST_F(ServerRootTableTest, TablesInsideShareTheFilesOfTheirRoot) {
  const int32_t file =
      dictionary_.FilesDescriptor().AddFile("nx2", TnxBlockSize::nxbs8k, "").Number();
  TnxBaseTableDescriptor* table = &dictionary_;
  for (const char* name : {"Lines", "Notes"}) {
    table = &table->TablesDescriptor().AddTable(name);
    table->FieldsDescriptor().AddField("Number", "", {TnxFieldType::nxtInt32});
    table->AddRecordDescriptor().SetFileNumber(file);
    table->AddIndicesDescriptor().AddIndex("ByNumber", 0, TnxIndexDups::idNone, "",
                                           TnxRefKeyDescriptor::kClass);
  }
  Create("Orders");
  EXPECT_THAT(FileNames(), testing::ElementsAre("Orders.nx1", "Orders.nx2"));

  {
    const BlockScope scope;
    const auto orders = Open("Orders");
    TnxServerTransaction transaction(manager_, {});
    AddNumber(*orders, transaction, 1);
    AddNumber(orders->GetChild("Lines"), transaction, 2);
    AddNumber(orders->GetChild("Lines:Notes"), transaction, 3);
    AddNumber(orders->GetChild("Lines:Notes"), transaction, 4);
    transaction.Commit();
  }
  const auto orders = Open("Orders");
  EXPECT_TRUE(orders->Dictionary().IsEqual(dictionary_));
  TnxServerBaseTable& notes = orders->GetChild("lines:.:NOTES");
  EXPECT_EQ(notes.FullName(), "Orders:Lines:Notes");
  EXPECT_THAT(NumbersOf(notes), testing::ElementsAre(3, 4));
  EXPECT_THAT(NumbersOf(notes.GetChild("..")), testing::ElementsAre(2));
  EXPECT_EQ(&notes.GetChild("..:.."), orders.get());
  EXPECT_THAT(NumbersOf(*orders), testing::ElementsAre(1));

  EXPECT_THAT([&] { (void)notes.GetChild("..:..:.."); },
              ThrowsMessage<EnxServerException>(HasSubstr("No parent for table \"Orders\"")));
  EXPECT_THAT([&] { (void)orders->GetChild("Lines:Texts"); },
              ThrowsMessage<EnxServerException>(
                  HasSubstr("No child table called \"Texts\" in table \"Orders:Lines\"")));
}

// An index remembers its last page, which may be another one's after a rollback.
TEST_F(ServerRootTableTest, TablesInsideTakeOverFreedIndexPages) {
  TnxBaseTableDescriptor& inside = dictionary_.TablesDescriptor().AddTable("Lines");
  inside.FieldsDescriptor().AddField("Number", "", {TnxFieldType::nxtInt32});
  inside.AddRecordDescriptor();
  inside.AddIndicesDescriptor().AddIndex("Order", 0, TnxIndexDups::idNone, "",
                                         TnxRefKeyDescriptor::kClass);
  Create("Orders");
  const BlockScope scope;
  const auto orders = Open("Orders");
  {
    TnxServerTransaction transaction(manager_, {});
    AddNumber(*orders, transaction, 1);
    AddNumber(*orders, transaction, 2);
    transaction.Rollback();
    orders->ForgetChanges(transaction);
  }
  TnxServerTransaction transaction(manager_, {});
  AddNumber(orders->GetChild("Lines"), transaction, 3);
  AddNumber(*orders, transaction, 4);
  transaction.Commit();
  EXPECT_THAT(NumbersOf(*orders), testing::ElementsAre(4));
}

TEST_F(ServerRootTableTest, TakesItsNameFromTheDisk) {
  Create("Orders");
  const auto orders = Open("ORDERS");
  EXPECT_EQ(orders->NameInScope(), "Orders");
  EXPECT_EQ(orders->Dictionary().BaseName(), "Orders");
  TnxMemoryStream name;
  const BlockScope scope;
  ASSERT_EQ(orders->StreamEngine().ReadNamedStream(nullptr, "$tablename", name),
            ErrorCode::kSuccess);
  name.Seek(0, TnxStream::Origin::kStart);
  EXPECT_EQ(TnxReader(name).ReadString(), "Orders");
}

TEST_F(ServerRootTableTest, FailedCreationLeavesOnlyWhatWasThere) {
  dictionary_.FilesDescriptor().AddFile("nx2", TnxBlockSize::nxbs4k, "");
  const size_t first = system_.Steps();
  Create("Trial");
  const size_t steps = system_.Steps() - first;
  const std::vector<std::string> before = FileNames();
  for (size_t step = 0; step < steps; ++step) {
    auto table = Make("Orders");
    system_.FailStep(system_.Steps() + step);
    if (CodeOf([&] { table->srtCreate(dictionary_); }) == ErrorCode::kSuccess) break;
    table.reset();
    ASSERT_EQ(FileNames(), before) << step;
  }

  system_.DeleteFileOrRaise("/db/Trial.nx1");
  const Disk disk = system_.Now();
  EXPECT_EQ(CodeOf([&] { Create("TRIAL"); }), ErrorCode::kCannotAccessFile);
  EXPECT_EQ(system_.Now(), disk);
}

TEST_F(ServerRootTableTest, SaysWhyATableCannotBeOpened) {
  EXPECT_THAT([&] { Open("Missing"); },
              ThrowsMessage<EnxServerException>(testing::AllOf(
                  HasSubstr("Table does not exist. Error opening files for root table \"Missing\""),
                  HasSubstr("10024"))));

  Create("Used");
  const auto used = Open("Used");
  EXPECT_EQ(CodeOf([&] { Open("Used"); }), ErrorCode::kTableDoesNotExist);

  Create("Bare");
  {
    const BlockScope scope;
    const auto bare = Open("Bare");
    TnxServerTransaction transaction(manager_, {});
    ASSERT_EQ(bare->StreamEngine().DeleteNamedStream(transaction, "DICT"), ErrorCode::kSuccess);
    transaction.Commit();
  }
  EXPECT_THAT(
      [&] { Open("Bare"); },
      ThrowsMessage<EnxBaseException>(HasSubstr("The data dictionary is missing (/db/Bare.nx1)")));
}

TEST_F(ServerRootTableTest, TemporaryTablesHaveNoFiles) {
  auto table = Make("Result", {.scope = TnxTableScope::tsTempUnnamed});
  table->srtCreate(dictionary_);
  {
    const BlockScope scope;
    TnxServerTransaction transaction(manager_, {});
    AddNumber(*table, transaction, 7);
    transaction.Commit();
  }
  EXPECT_THAT(NumbersOf(*table), testing::ElementsAre(7));
  EXPECT_THAT(FileNames(), testing::IsEmpty());
}

}  // namespace
}  // namespace nx
