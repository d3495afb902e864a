#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace nx {

struct TestReport {
  int64_t passed = 0;
  int64_t failed = 0;
  std::vector<std::string> failures;  // the first few, each with what came and what was wanted
};

// Runs a test file on an engine and a database of its own, `remote` over the network. Any number of
// threads may, at once.
TestReport RunTestFile(const std::filesystem::path& file, int64_t shown_failures, bool remote);

}  // namespace nx
