/*
 * Times committing and reading the blocks of an encrypted table, and sets each time against the
 * bare cipher run over a buffer in memory. TimeCommit writes the file anew and leaves it behind,
 * and TimeRead opens that file, so a commit has to come before the first read. The local Compare
 * takes functions that return their own time, which keeps the opening of files out of the figures.
 */
#include <algorithm>
#include <limits>
#include <thread>
#include <vector>

#include "bench/bench.h"
#include "bench/peer.h"
#include "engine/base/cipher/blowfish_rc4.h"
#include "engine/storage/file/storage_testing.h"
#include "engine/storage/register_classes.h"

// An encrypted table beside a plain loop of its cipher over as many bytes, on one thread. Figures
// are for one block.

namespace {

using namespace nx;

constexpr uint32_t kBlocks = 4096;
constexpr size_t kBlockSize = 4096;
constexpr size_t kCodedSize = kBlockSize - 2 * TnxBlowFishRC4::kBlockLength;
constexpr int32_t kOwner = 1;
constexpr int kRounds = 5;

// Opened anew, so that none of its blocks is in the cache.
struct EncryptedTable {
  explicit EncryptedTable(const std::string& path)
      : table(manager, path, {.encryption_engine = "nx1xDefault"}) {
    manager.Cache().SetBudget(uint64_t{1} << 30);
  }

  // Comes before the table, which is built on it, so that it is also destroyed later.
  TnxBufferManager manager{"/tmp"};
  TestTable table;
};

double TimeCommit(const std::string& path) {
  std::filesystem::remove(path);
  EncryptedTable file(path);
  const BlockScope scope;
  TestTransaction transaction(file.manager);
  // The blocks are made before the clock starts; only the commit is timed.
  for (uint32_t i = 0; i < kBlocks; ++i)
    file.table.access.GetNewBlock(transaction, kOwner, BlockSignature("TEST"));
  return Bench::Time([&] { transaction.Commit(); });
}

double TimeRead(const std::string& path, uint32_t threads) {
  const EncryptedTable file(path);
  const auto read = [&](uint32_t first) {
    const BlockScope scope;
    // The threads share the blocks by stride: of 8 threads the first reads 1, 9, 17 up to 4089 and
    // the last 8, 16 up to 4096, so each block is read once.
    for (uint32_t number = first; number <= kBlocks; number += threads)
      Keep(file.table.access.GetBlock(nullptr, number, kOwner));
  };
  return Bench::Time([&] {
    // The threads are joined at the end of this lambda, within the measured time.
    std::vector<std::jthread> readers;
    for (uint32_t first = 1; first <= threads; ++first) readers.emplace_back(read, first);
  });
}

double TimeCipher(bool encode) {
  std::vector<std::byte> bytes(kBlocks * kBlockSize);
  const TnxBlowFishRC4 cipher(Bytes(bytes).first(16));
  return Bench::Time([&] {
    for (uint32_t i = 0; i < kBlocks; ++i) {
      // Blocks start kBlockSize apart, but only the first kCodedSize bytes of each go through the
      // cipher, in place.
      const MutableBytes block = MutableBytes(bytes).subspan(i * kBlockSize, kCodedSize);
      Keep(encode ? cipher.Encode({i, i}, block, block) : cipher.Decode({i, i}, block));
    }
  });
}

void Compare(Bench& bench, std::string_view name, bool encode, FunctionRef<double()> ours) {
  if (!bench.Wants(name)) return;
  double best_ours = std::numeric_limits<double>::infinity();
  double best_loop = best_ours;
  for (int round = 0; round < kRounds; ++round) {
    best_ours = std::min(best_ours, ours());
    best_loop = std::min(best_loop, TimeCipher(encode));
  }
  bench.Report(name, best_ours / kBlocks, best_loop / kBlocks);
}

}  // namespace

void encryption_bench(Bench& bench) {
  constexpr std::string_view kCommit = "storage.encrypted.commit";
  constexpr std::string_view kReadByMany = "storage.encrypted.read.threads";
  // The third name needs no test: "storage.encrypted.read" is the beginning of kReadByMany, so a
  // prefix that fits it fits both.
  if (!bench.Wants(kCommit) && !bench.Wants(kReadByMany)) return;
  RegisterStorageClasses();
  const peer::Folder folder;
  const std::string path = folder / "secret.nx1";
  // Makes the file for the reads, in case the comparison of commits is not wanted.
  TimeCommit(path);
  Compare(bench, kCommit, true, [&] { return TimeCommit(path); });
  Compare(bench, "storage.encrypted.read", false, [&] { return TimeRead(path, 1); });
  Compare(bench, kReadByMany, false, [&] { return TimeRead(path, 8); });
}
