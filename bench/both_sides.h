#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "bench/bench.h"
#include "bench/peer.h"
#include "engine/host/connection.h"
#include "engine/sql/host/embedded_engine.h"

// The same SQL on this engine and on SQLite.
namespace nx::peer {

using Value = std::variant<int32_t, std::string_view>;
using Values = std::initializer_list<Value>;

// Two empty databases in files, both safe from a power cut and large enough to keep their tables in
// memory. SQLite has its cache as it comes, maps its file and keeps it locked, which is its
// fastest.
class BothSides {
 public:
  BothSides();

  // "TEXT(n)" in it is a Czech text here, and a plain one there; START TRANSACTION is BEGIN there.
  void Run(std::string_view sql);
  // Prepare one query, run it once and count its rows.
  int64_t QueryOurs(const std::string& sql);
  int64_t QueryTheirs(const std::string& sql);

 private:
  Folder folder_;
  EmbeddedEngine engine_;

 public:
  Connection ours;
  Peer theirs;
};

// A statement that is prepared on both sides. Each run reads all its rows and counts them.
class Prepared {
 public:
  Prepared(BothSides& sides, const std::string& sql) : Prepared(sides, sql, sql) {}
  Prepared(BothSides& sides, const std::string& ours, const std::string& theirs);

  int64_t Ours(Values parameters = {});
  int64_t Theirs(Values parameters = {});
  void Both(Values parameters) {
    Ours(parameters);
    Theirs(parameters);
  }

  // The best of some runs of each side, in nanoseconds. Throws unless both find as many rows.
  struct Times {
    double ours, theirs;
  };
  Times Time();

 private:
  Owned<TnxAbstractStatement> ours_;
  TnxSqlParamList parameters_;
  std::vector<std::byte> record_;
  Statement theirs_;
  std::vector<int> their_types_;
};

struct NamedQuery {
  const char* name;
  const char* sql;
  const char* theirs = nullptr;  // where SQLite writes it otherwise
};
[[nodiscard]] bool WantsAny(const Bench& bench, std::string_view line,
                            std::span<const NamedQuery> queries);
// Reports LINE.NAME for each query, in microseconds, and at last LINE with the geometric means.
void CompareEach(Bench& bench, BothSides& sides, std::string_view line,
                 std::span<const NamedQuery> queries);

}  // namespace nx::peer
