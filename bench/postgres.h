#pragma once

#include <libpq-fe.h>

#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

// What comparisons with PostgreSQL share. scripts/bench starts the server and sets the variables by
// which libpq finds it.
namespace nx::peer {

// One connection. Its results are in libpq's text form, as programs usually read them.
class Postgres {
 public:
  using Result = std::unique_ptr<PGresult, decltype(&PQclear)>;
  struct Failure : std::runtime_error {
    using std::runtime_error::runtime_error;
    std::string state{};  // SQLSTATE
  };

  Postgres() : connection_(PQconnectdb("")) {
    if (PQstatus(connection_) != CONNECTION_OK) Raise();
  }
  ~Postgres() { PQfinish(connection_); }
  Postgres(const Postgres&) = delete;
  Postgres& operator=(const Postgres&) = delete;

  // Any number of statements.
  void Run(const std::string& sql) { (void)Checked(PQexec(connection_, sql.c_str())); }
  // Parameters are $1, $2 and so on.
  void Prepare(const char* name, const char* sql) {
    (void)Checked(PQprepare(connection_, name, sql, 0, nullptr));
  }
  Result Execute(const char* name, const std::vector<const char*>& parameters = {}) {
    return Checked(PQexecPrepared(connection_, name, static_cast<int>(parameters.size()),
                                  parameters.data(), nullptr, nullptr, 0));
  }

 private:
  [[noreturn]] void Raise() const { throw std::runtime_error(PQerrorMessage(connection_)); }
  Result Checked(PGresult* answer) const {
    Result result(answer, PQclear);
    const ExecStatusType status = PQresultStatus(answer);
    if (status != PGRES_COMMAND_OK && status != PGRES_TUPLES_OK) {
      Failure failure(PQerrorMessage(connection_));
      if (const char* const state = PQresultErrorField(answer, PG_DIAG_SQLSTATE))
        failure.state = state;
      throw failure;
    }
    return result;
  }

  PGconn* connection_;
};

}  // namespace nx::peer
