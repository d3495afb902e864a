// Stores films in the table of that name, all at once, as a class does at the end of a lesson. Says
// for each whether it is stored. Usage: hand_in SERVER KEY_FILE FILMS MEGABYTES

#include <fstream>
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "engine/base/process_settings.h"
#include "engine/host/connection.h"
#include "engine/host/query.h"
#include "engine/protocol/client/network_engine.h"

int main(int, char** arguments) {
  const std::string address = arguments[1];
  const std::string key_file = arguments[2];
  std::string key;
  std::ifstream(key_file) >> key;
  nx::SetProcessSettings({.login_key = key});
  const std::vector<std::byte> film(std::stoul(arguments[4]) << 20);
  std::vector<std::jthread> pupils(std::stoul(arguments[3]));
  for (std::jthread& pupil : pupils) {
    pupil = std::jthread([&] {
      std::string answer = "stored\n";
      try {
        nx::NetworkEngine server(address);  // such as "192.168.1.5"
        const nx::Connection school(server.Server(), "KTData", nx::Connection::kTimeout,
                                    nx::Connection::kAlias);
        nx::Query(school.Database(), "INSERT INTO films VALUES (?)")
            .Execute({{nx::Variant(nx::Bytes(film)), nx::TnxFieldType::nxtBlob}});
      } catch (const std::exception& error) {
        answer = nx::PlainMessage(error) + "\n";
      }
      std::cout << answer;
    });
  }
}
