#pragma once

#include <string>
#include <string_view>

#include "engine/base/service/log.h"

namespace nx {

// Keeps all lines. Only for one thread at a time.
struct LogText : TnxBaseLog {
  ~LogText() override { PrepareDestroy(); }
  void Write(std::string_view line, Bytes /*data*/, const TnxLogInfo& /*info*/) override {
    text += std::string(line) + '\n';
  }
  std::string text;
};

}  // namespace nx
