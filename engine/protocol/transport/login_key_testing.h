#pragma once

#include <gtest/gtest.h>

#include <string>

#include "engine/base/process_settings.h"

namespace nx {

inline const std::string kTestLoginKey(64, 'k');

// Gives the test program a login key before its first test, without which no transport starts.
class LoginKeyEnvironment final : public testing::Environment {
 public:
  void SetUp() override {
    ProcessSettings settings;
    settings.login_key = kTestLoginKey;
    SetProcessSettings(settings);
  }
};
inline testing::Environment* const login_key_environment =
    testing::AddGlobalTestEnvironment(new LoginKeyEnvironment);

}  // namespace nx
