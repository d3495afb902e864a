// Recovers a table of a folder that nobody else has open. What can be read goes to the table
// NAME_Recovered, the rest to NAME_Failed. Tells how many rows each has.
#include <engine/host/connection.h>
#include <engine/host/query.h>
#include <engine/interface/abstract_task_info.h>
#include <engine/sql/host/embedded_engine.h>

#include <chrono>
#include <iostream>
#include <string>
#include <thread>

int main(int argc, char** argv) try {
  if (argc != 3) {
    std::cerr << "Usage: " << argv[0] << " FOLDER TABLE\n";
    return 2;
  }
  const std::string folder = argv[1], table = argv[2];
  nx::EmbeddedEngine engine;
  const nx::Connection school(engine.Server(), folder);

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
