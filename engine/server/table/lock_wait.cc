#include "engine/server/table/lock_wait.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "engine/interface/abstract_session.h"

namespace nx {
namespace {

// In milliseconds.
constexpr uint32_t kShortestWait = 5;
constexpr uint32_t kGlance = 100;  // how often a waiter looks whether its work was called off

constinit std::atomic<uint64_t> begun = 0;

}  // namespace

void TnxLockFailureReason::Describe(const Wording& wording, const TnxAbstractSession* asking,
                                    const TnxAbstractSession* other) {
  same_session_ = other != nullptr && other == asking;
  TnxStrings lines = {wording.conflict, ""};
  if (other == nullptr) {
    lines.push_back(wording.unknown_session + nxMakeCustomInfo("LockError.UnknownSession", "1"));
  } else if (same_session_) {
    lines.push_back(nxMakeCustomInfo("LockError.SameSession", "1"));
  } else {
    lines.emplace_back(wording.met);
    other->GetUserInfo(lines);
  }
  text_.clear();
  for (const std::string& line : lines) text_ += line + "\r\n";
}

ErrorCode TnxLockFailureReason::Error(ErrorCode code) {
  if (text_.empty()) return nxSetMessage(code, {});
  return nxSetMessage(same_session_ ? ErrorCode::kLockConflictInSession : code,
                      fmt::format("{}\r\r{}", kStandardMessageMark, std::exchange(text_, {})));
}

bool LockWait::Allowed() { return GetThreadTimeoutRemaining().value_or(0) > kShortestWait; }

uint64_t LockWait::Begun() { return begun; }

// What was granted counts, whatever the clock says.
bool LockWait::Wait(std::unique_lock<std::mutex>& lock) {
  ++begun;
  while (!answered_) {
    const uint32_t left = GetThreadTimeoutRemaining().value_or(0);
    if (left <= 1) return false;
    changed_.wait_for(lock, std::chrono::milliseconds(std::min(left, kGlance)));
  }
  return true;
}

void LockWait::Answer() {
  answered_ = true;
  changed_.notify_one();
}

}  // namespace nx
