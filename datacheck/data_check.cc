#include "datacheck/data_check.h"

#include <fmt/format.h>

#include <algorithm>
#include <tuple>

#include "engine/interface/abstract_task_info.h"
#include "engine/server/register_classes.h"
#include "engine/server/session/server_engine.h"

namespace nx {
namespace {

constexpr std::chrono::milliseconds kFirstPause{1};
constexpr std::chrono::milliseconds kLongestPause{250};
constexpr uint32_t kTimeout = 10'000;

// Runs a step and adds the name of the table or folder to the message of its failure.
template <typename Step>
void About(std::string_view subject, Step step) {
  try {
    step();
  } catch (const EnxBaseException& error) {
    throw EnxBaseException(
        error.Code(), fmt::format("{}: {}", BreakMarks(subject), error.ProcessedErrorString()));
  }
}

}  // namespace

DataCheck::DataCheck(const std::string& folder) : engine_(std::make_unique<TnxServerEngine>()) {
  RegisterServerClasses();
  engine_->SetOptions(seoForceFailSafe);
  engine_->Open();
  About(folder, [&] {
    nxCheckErrorCode(engine_->SessionOpenEx(session_, {.timeout = kTimeout}));
    nxCheckErrorCode(session_->DatabaseOpen(database_, "Path", folder, nullptr,
                                            TnxOpenMode::omReadWrite, TnxShareMode::smExclusive,
                                            kTimeout));
    nxCheckErrorCode(database_->TableGetList(tables_));
  });
}

DataCheck::~DataCheck() {
  if (task_ != nullptr) std::ignore = task_->Close();
  engine_->Close();
}

bool DataCheck::Continue() {
  if (done_ == TableCount()) return false;
  const std::string& table = tables_[static_cast<size_t>(done_)];
  About(table, [&] {
    if (task_ == nullptr) {
      nxCheckErrorCode(database_->TablePack(table, "", task_));
      pause_ = kFirstPause;
    }
    bool completed = false;
    TnxTaskStatus status;
    nxCheckErrorCode(task_->GetStatus(completed, status));
    percent_ = status.tsPercentDone;
    pause_ = std::min(2 * pause_, kLongestPause);
    if (!completed) return;
    nxCheckErrorCode(status.tsErrorCode);
    nxCheckErrorCode(task_->Close());
    task_.reset();
    ++done_;
    pause_ = {};
  });
  return true;
}

}  // namespace nx
