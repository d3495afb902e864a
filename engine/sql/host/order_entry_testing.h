#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "engine/interface/base_server_engine.h"

// Order entry after TPC-C: five kinds of transactions in the standard mix and the usual order of
// statements, without pauses, each on a few of nine tables that all of them share. Money is in
// cents, times are seconds. For tests, and for the comparison with a peer.
namespace nx::order_entry {

using Value = std::variant<std::monostate, int64_t, std::string>;
using Row = std::vector<Value>;
using Rows = std::vector<Row>;

// Thrown by a client: the transaction met another one, and may be tried again.
struct Conflict {
  bool timed_out;  // else it was refused at once
};

// One connection to a database.
class Client {
 public:
  virtual ~Client() = default;
  // The text is a literal, and is prepared once.
  virtual Rows Run(const char* sql, const Row& parameters = {}) = 0;
  virtual void Begin(bool writes) = 0;
  virtual void Commit() = 0;
  // The transaction may have ended with its failure.
  virtual void Rollback() = 0;

  Row One(const char* sql, const Row& parameters = {}) { return Run(sql, parameters).at(0); }
};

// On this engine. The time-out is that of a wait for a lock, in milliseconds.
std::unique_ptr<Client> ConnectTo(TnxBaseServerEngine& engine, const std::string& folder,
                                  uint32_t timeout);

// How many there are of what grows with the shop.
struct Scale {
  int64_t warehouses = 2;
  int64_t items = 100'000;
  int64_t customers = 3000;  // in each of a warehouse's ten districts
};

class Shop {
 public:
  // With the time-out of its waits, in milliseconds.
  using Connect = std::function<std::unique_ptr<Client>(uint32_t timeout)>;

  // Makes the tables and fills them.
  Shop(Connect connect, const Scale& scale);

  struct Result {
    int64_t committed = 0;
    int64_t refused = 0;  // and tried again at once, like the next ones
    int64_t timed_out = 0;
    std::chrono::duration<double, std::milli>
        longest{};  // of one transaction, with what it repeated
    std::vector<std::string> failures;
  };
  // So many clients, each with a connection of its own, work for that time.
  Result Work(int clients, std::chrono::milliseconds time, uint32_t timeout);

  // What the tables say of each other and doesn't agree; nothing when all is well. Also compares
  // the numbers of orders and payments with what the clients were told.
  std::vector<std::string> FindContradictions();

 private:
  const Connect connect_;
  const Scale scale_;
  const std::unique_ptr<Client> own_;
  int64_t orders_ = 0;
  int64_t payments_ = 0;
};

}  // namespace nx::order_entry
