// Recovers a table of a server. What can be read goes to the table NAME_Recovered, the rest to
// NAME_Failed. Tells how many rows each has.
#include <engine/base/process_settings.h>
#include <engine/host/connection.h>
#include <engine/host/query.h>
#include <engine/interface/abstract_task_info.h>
#include <engine/protocol/client/network_engine.h>

#include <chrono>
#include <fstream>
#include <iostream>
#include <string>
#include <thread>

int main(int argc, char** argv) try {
  if (argc != 4) {
    std::cerr << "Usage: recover SERVER KEY_FILE TABLE\n";
    return 2;
  }
  const std::string address = argv[1], table = argv[3];
  std::string key;
  std::ifstream(argv[2]) >> key;
  nx::SetProcessSettings({.login_key = key});  // the text in the server's login.key
  nx::NetworkEngine server(address);           // such as "192.168.1.5"
  const nx::Connection school(server.Server(), "KTData", nx::Connection::kTimeout,
                              nx::Connection::kAlias);

  nx::TnxAbstractDatabase::Task task;
  nx::nxCheckErrorCode(school.Database().TableRecover(table, "", task));  // no password
  nx::TnxTaskStatus status;
  for (bool completed = false; !completed;) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    nx::nxCheckErrorCode(task->GetStatus(completed, status));
  }
  nx::nxCheckErrorCode(status.tsErrorCode);

  const auto count = [&](const std::string& name) {
    nx::Query rows(school.Database(), "SELECT COUNT(*) FROM \"" + name + '"');
    rows.Execute();
    return rows.Next() ? rows.Value(0).ToInt64() : 0;
  };
  const std::string recovered = table + "_Recovered", failed = table + "_Failed";
  std::cout << "Rows in " << recovered << ": " << count(recovered) << ", in " << failed << ": "
            << count(failed) << '\n';
} catch (const std::exception& error) {
  std::cerr << nx::PlainMessage(error) << '\n';
  return 1;
}
