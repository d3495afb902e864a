#include "engine/server/task/server_task_info.h"

#include <gmock/gmock.h>

#include <latch>

#include "engine/base/error_testing.h"
#include "engine/server/tables_testing.h"

namespace nx {
namespace {

using enum ErrorCode;

// Stops half way until it may go on.
class PausedWork final : public TaskWork {
 public:
  struct Meeting {
    std::latch half_way{1};
    std::latch go_on{1};
    std::atomic<bool> cleaned_up = false;
  };
  PausedWork(Meeting& meeting, bool irrevocable) : meeting_(meeting), irrevocable_(irrevocable) {}
  ~PausedWork() override { meeting_.cleaned_up = true; }

  [[nodiscard]] uint32_t Total() const override { return 4'000'000'000; }
  void Execute(TaskProgress& progress) override {
    progress.MakeSnapshot(Total() / 2, 7);
    if (irrevocable_) progress.PassPointOfNoReturn();
    meeting_.half_way.count_down();
    meeting_.go_on.wait();
    progress.MakeSnapshot(Total(), Total());
  }

 private:
  Meeting& meeting_;
  bool irrevocable_;
};

class TaskThreadsTest : public testing::Test {
 protected:
  TestTables::Task StartPaused(bool irrevocable) {
    auto task = TnxServerTaskInfo::Start(tables_.Session(),
                                         std::make_unique<PausedWork>(meeting_, irrevocable));
    meeting_.half_way.wait();
    return task;
  }
  static TnxTaskStatus StatusOf(TnxAbstractTaskInfo& task) {
    bool completed = false;
    TnxTaskStatus status;
    EXPECT_EQ(task.GetStatus(completed, status), kSuccess);
    EXPECT_EQ(completed, status.tsFinished);
    return status;
  }

  PausedWork::Meeting meeting_;
  TestTables tables_{"#memory"};
};

TEST_F(TaskThreadsTest, ACancelledTaskIsFinishedAtOnceAndCloseWaitsForItsThread) {
  const TestTables::Task task = StartPaused(false);
  EXPECT_FALSE(StatusOf(*task).tsFinished);
  EXPECT_EQ(task->Cancel(), kSuccess);
  EXPECT_TRUE(StatusOf(*task).tsFinished);
  meeting_.go_on.count_down();
  EXPECT_EQ(task->Close(), kSuccess);
  EXPECT_TRUE(meeting_.cleaned_up);
  EXPECT_EQ(StatusOf(*task).tsErrorCode, kUpdateAborted);
  EXPECT_EQ(StatusOf(*task).tsPercentDone, 50);
}

TEST_F(TaskThreadsTest, WhatCantBeTakenBackIsNotReportedAsCancelled) {
  const TestTables::Task task = StartPaused(true);
  EXPECT_EQ(task->Cancel(), kSuccess);
  EXPECT_FALSE(StatusOf(*task).tsFinished);
  meeting_.go_on.count_down();
  EXPECT_EQ(TestTables::Await(kSuccess, task).tsErrorCode, kSuccess);
}

TEST_F(TaskThreadsTest, TheEndOfASessionCallsItsTasksOffAndWaitsForNone) {
  const TestTables::Task task = StartPaused(false);
  EXPECT_EQ(tables_.Session().Close(), kSuccess);
  EXPECT_EQ(StatusOf(*task).tsErrorCode, kUpdateAborted);
  meeting_.go_on.count_down();
  std::ignore = task->Close();
}

TEST_F(TaskThreadsTest, ACountKeepsItsSessionToItself) {
  tables_.Build("T", TestLayout({{"ID", {TnxFieldType::nxtByte}}}), {"1", "2", "3"});
  const Owned<TnxAbstractCursor> cursor = tables_.Open("T");
  TestTables::Task task;
  EXPECT_EQ(TestTables::Await(cursor->GetRecordCountAsync(task), task).tsRecsRead, 3u);

  TnxFilterID filter = 0;
  ASSERT_EQ(cursor->FilterAddCallback(
                [&](const std::byte* record) {
                  meeting_.go_on.wait();
                  return Load<uint8_t>(record) != 2;
                },
                filter),
            kSuccess);
  ASSERT_EQ(cursor->FilterActivate(filter), kSuccess);
  ASSERT_EQ(cursor->GetRecordCountAsync(task), kSuccess);
  EXPECT_EQ(CodeOf([&] { std::ignore = cursor->SetToBegin(); }), kSystemReentered);
  meeting_.go_on.count_down();
  const TnxTaskStatus status = TestTables::Await(kSuccess, task);
  EXPECT_EQ(status.tsErrorCode, kSuccess);
  EXPECT_EQ(status.tsRecsRead, 2u);
  EXPECT_EQ(cursor->SetToBegin(), kSuccess);
}

}  // namespace
}  // namespace nx
