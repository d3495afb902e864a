#include "engine/storage/file/crash_testing.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <utility>

#include "engine/base/error_testing.h"
#include "engine/storage/file/blowfish_rc4_engine.h"

namespace nx {
namespace {

using Random = CrashEngine::Random;

constexpr uint32_t kSignature = BlockSignature("TEST");
constexpr int32_t kOwner = 7;

std::vector<TnxBlockNumber> BlocksOf(const TnxBlockAccess& access,
                                     const TnxBaseTransaction* transaction) {
  std::vector<TnxBlockNumber> blocks;
  for (TnxBlockNumber number = 1; access.ValidBlock(transaction, number); ++number) {
    const auto signature = Load<uint32_t>(access.GetBlock(transaction, number, 0));
    if (signature != BlockSignature("DEAD")) blocks.push_back(number);
  }
  return blocks;
}

void Fill(Random& random, MutableBytes block) {
  const uint64_t content = random();
  for (size_t at = block_header::kSize; at + 8 <= block.size(); at += 200)  // into each sector
    Store<uint64_t>(block, at, content + at);
}

void ChangeBlock(Random& random, TnxBaseTransaction& transaction, TnxBlockAccess& access) {
  std::vector<TnxBlockNumber> blocks = BlocksOf(access, &transaction);
  std::erase_if(blocks, [&](TnxBlockNumber number) {
    return Load<uint32_t>(access.GetBlock(&transaction, number, 0)) != kSignature;
  });
  const size_t action = Pick(random, 8);
  if (blocks.empty() || action < 3) {
    for (size_t i = action == 0 ? 1 + Pick(random, 5) : 1; i > 0; --i)
      Fill(random, access.GetNewBlock(transaction, kOwner, kSignature).bytes);
  } else if (action < 6) {
    Fill(random, access.DirtyBlock(transaction, blocks[Pick(random, blocks.size())], kOwner));
  } else {
    for (size_t i = 1 + Pick(random, 24); i > 0 && !blocks.empty(); --i) {
      access.DeleteBlock(transaction, blocks.back());
      blocks.pop_back();
    }
  }
}

}  // namespace

CrashEngine::Shape CrashEngine::Shape::Any(Random& random) {
  return {.tables = 1 + Pick(random, 3),
          .little_memory = Pick(random, 2) == 0,
          .most_journals = 1 + Pick(random, 5),
          .long_names = Pick(random, 4) == 0};
}

Disk CrashEngine::NewTables(const Shape& shape) {
  RecordingFileSystem system({{kFolders[0], {}}, {kFolders[1], {}}, {"/tmp/", {}}});
  { const CrashEngine engine(shape); }
  return system.Now();
}

CrashEngine::CrashEngine(Shape shape) : shape_(std::move(shape)), tables_(shape_.tables) {
  if (shape_.encrypted) TnxBaseEncryptionEngine::Register(kUserBlowfishRC4Engine);
  if (shape_.little_memory) {
    manager_.SetTempStoreSize(1);
    manager_.Cache().SetBudget(16 * 4096);
  }
  for (size_t table = 0; table < shape_.tables; table += 2) {
    const std::string folder = FolderOf(Path(table));
    Tnx1xJournalEngine::Check(folder);
    folders_.push_back(std::make_unique<TnxBaseTransactionMgr>(
        folder,
        SharedJournals::Settings{.most_journals = shape_.most_journals, .in_background = false}));
  }
  for (size_t table = 0; table < shape_.tables; ++table) Open(table);
}

// The tables of both folders have the same names.
std::string CrashEngine::Path(size_t table) const {
  const std::string name(shape_.long_names ? 206 : 1, 't');
  return fmt::format("{}{}{}{}.nx1", shape_.root, kFolders[table / 2], name, table % 2);
}

void CrashEngine::Open(size_t table) {
  tables_[table] = std::make_unique<TestTable>(
      manager_, Path(table),
      TnxBaseFile::Settings{.transactions = &Folder(table),
                            .encryption_engine = shape_.encrypted ? "nx1xDefault" : ""});
}

void CrashEngine::Reopen() {
  for (int tries = 1;; ++tries) {
    for (size_t table = 0; table < tables_.size(); ++table) Close(table);
    try {
      for (size_t table = 0; table < tables_.size(); ++table) Open(table);
      return;
    } catch (...) {
      if (tries == 100) throw;
    }
  }
}

CrashEngine::State CrashEngine::Read(const TnxBaseTransaction* transaction) {
  const BlockScope scope;
  State state;
  for (const auto& table : tables_) {
    std::vector<std::byte>& blocks = state.emplace_back();
    const Bytes header = table->access.Header(transaction);
    blocks.assign(header.begin() + block_header::kSize, header.end());  // a commit adds its number
    for (const TnxBlockNumber number : BlocksOf(table->access, transaction)) {
      const Bytes block = table->access.GetBlock(transaction, number, 0);
      blocks.insert(blocks.end(), block.begin(), block.end());
    }
  }
  return state;
}

std::optional<CrashEngine::State> CrashEngine::TryRead() {
  std::optional<State> state;
  const ErrorCode code = CodeOf([&] { state = Read(); });
  EXPECT_TRUE(state || code == ErrorCode::kReadFailure);
  return state;
}

std::unique_ptr<TestTransaction> CrashEngine::Change(Random& random, bool fail_safe,
                                                     size_t tables) {
  BlockScope scope;
  auto transaction =
      std::make_unique<TestTransaction>(manager_, TestTransaction::Kind{.fail_safe = fail_safe});
  if (tables == 0) {
    tables = 1 + Pick(random, tables_.size());
  } else {
    for (size_t i = 0; i < tables; ++i) ChangeBlock(random, *transaction, tables_[i]->access);
  }
  for (size_t i = 1 + Pick(random, 12); i > 0; --i, scope.Renew()) {
    const size_t action = Pick(random, 10);
    if (action == 0) {
      transaction->StartNested();
    } else if (action == 1 && transaction->Nested()) {
      Pick(random, 2) == 0 ? transaction->Commit() : transaction->Rollback();
    } else {
      ChangeBlock(random, *transaction, tables_[Pick(random, tables)]->access);
    }
  }
  while (transaction->Nested()) transaction->Commit();
  return transaction;
}

}  // namespace nx
