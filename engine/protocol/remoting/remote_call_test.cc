/*
 * Checks remote calls from end to end: the fixture starts a server process, connects to it and
 * calls a sampler there through its proxy. The expected values follow from what Sampler does with
 * its arguments, so a change there needs one here. The counts of exits, here and in the server,
 * show whether references are given back.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>
#include <thread>

#include "engine/base/error_testing.h"
#include "engine/protocol/remoting/channel.h"
#include "engine/protocol/remoting/other_process_testing.h"
#include "engine/protocol/remoting/sampler_testing.h"
#include "engine/protocol/remoting/variant_value.h"

namespace nx {
namespace {

using testing::ElementsAre;

// Calls of objects in another process, over TCP.
class RemoteCallTest : public testing::Test {
 protected:
  // The order of these members matters. The session needs the server's port, and destruction runs
  // backwards: the sampler goes first, then the session, and the server process last.
  const OtherProcess server{OtherProcess::Role::kServer};
  const std::shared_ptr<SamplerSession> session = std::make_shared<SamplerSession>(server.Port());
  std::shared_ptr<InxSampler> sampler = SamplerSession::Sampler<InxSampler>(session);
};

TEST_F(RemoteCallTest, CarriesEachKindOfValueBothWays) {
  int8_t tiny = -127;
  // The top bit is set, so a mix-up with a signed type would show.
  uint16_t small = 0x8000;
  // The server subtracts one, which wraps to 0xFFFFFFFF and so needs all 32 bits on the way back.
  uint32_t large = 0;
  int64_t huge = std::numeric_limits<int64_t>::min() + 1;
  bool yes = false;
  // Comes back as spring, because the server adds one modulo 4.
  Season season = Season::kWinter;
  char letter = 'a';
  char16_t wide_letter = u'ж';
  sampler->Numbers(tiny, small, large, huge, yes, season, letter, wide_letter);
  EXPECT_EQ(tiny, -128);
  EXPECT_EQ(small, 0x8001);
  EXPECT_EQ(large, 0xFFFFFFFF);
  EXPECT_EQ(huge, std::numeric_limits<int64_t>::min());
  EXPECT_TRUE(yes);
  EXPECT_EQ(season, Season::kSpring);
  EXPECT_EQ(letter, 'b');
  EXPECT_EQ(wide_letter, u'з');

  float single = 0.1F;
  double twofold = 0.1;
  long double extended = 0.1L;
  Currency money{12345};
  sampler->Fractions(single, twofold, extended, money);
  // Exact comparison is right here: doubling a binary fraction changes only its exponent, so
  // nothing is rounded.
  EXPECT_EQ(single, 0.2F);
  EXPECT_EQ(twofold, 0.2);
  EXPECT_EQ(extended, 0.2L);
  EXPECT_EQ(money.scaled, 24690);

  std::string text = "Žák ";
  AnsiText ansi = ToAnsi("kůň");
  ShortString<8> brief{ToAnsi("ž")};
  std::bitset<12> months(0b000011111100);
  sampler->Texts(text, ansi, brief, months);
  // The server doubles the text, swaps the two ANSI strings and flips all twelve bits.
  EXPECT_EQ(text, "Žák Žák ");
  EXPECT_EQ(FromAnsi(ansi), "ž");
  EXPECT_EQ(FromAnsi(brief.text), "kůň");
  EXPECT_EQ(months, std::bitset<12>(0b111100000011));

  std::vector<int16_t> numbers = {1, -2, 3};
  EXPECT_THAT(sampler->Arrays(numbers, {{u'a', u'b'}, {}, {u'ž'}}), ElementsAre("ab", "", "ž"));
  EXPECT_THAT(numbers, ElementsAre(3, -2, 1));
  // An empty outer array, after the empty inner one above.
  EXPECT_THAT(sampler->Arrays(numbers, {}), ElementsAre());

  std::string head;
  std::string tail;
  sampler->Split("two words", head, tail);
  EXPECT_EQ(head + "|" + tail, "two|words");
}

TEST_F(RemoteCallTest, AnErrorReachesTheCallerWithItsCodeAndText) {
  EXPECT_EQ(CodeOf([&] { sampler->Fail(); }), ErrorCode::kTableDoesNotExist);
  const auto safe = nxQueryInterface<InxSafeSampler>(sampler);
  ASSERT_NE(safe, nullptr);
  EXPECT_EQ(safe->Label("a", 2), "a2");
  try {
    safe->Refuse("Not today");
    FAIL();
  } catch (const EnxBaseException& error) {
    // The server throws a std::runtime_error, which arrives as the engine's exception with the
    // same text.
    EXPECT_EQ(error.ErrorString(), "Not today");
  }
}

TEST_F(RemoteCallTest, ObjectsAreCalledBackAndComeHome) {
  const auto listener = std::make_shared<TestListener>();
  int32_t answer = 0;
  // False, since the listener that the server gets isn't its own one.
  EXPECT_FALSE(sampler->Tell(listener, "hello", answer));
  EXPECT_EQ(answer, 5);
  EXPECT_EQ(listener->heard, "hello");
  // An object of the other process is itself there, not something that stands for it here.
  EXPECT_TRUE(sampler->Tell(sampler->OwnListener(), "hello", answer));
  // Nothing of this process is held by the server any more, so it has let go of the listener.
  EXPECT_EQ(TnxChannelExit::Count(), 0u);
}

TEST_F(RemoteCallTest, ManyThreadsCallAndLetGo) {
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread) {
      threads.emplace_back([this] {
        const auto listener = std::make_shared<TestListener>();
        int32_t answer = 0;
        for (int32_t i = 1; i <= 50; ++i) {
          // All threads share this listener, so only the sign of its answer is certain. The
          // listener made above belongs to one thread, whose answers can be foretold exactly.
          EXPECT_GT(sampler->OwnListener()->Hear("a"), 0);
          EXPECT_FALSE(sampler->Tell(listener, "b", answer));
          EXPECT_EQ(answer, i);
        }
      });
    }
  }
  // The threads were joined when their vector went out of scope, so no call is under way. In the
  // server just the sampler remains.
  EXPECT_EQ(TnxChannelExit::Count(), 0u);
  EXPECT_EQ(SamplerSession::CountExits(session), 1);
}

TEST_F(RemoteCallTest, TheServerForgetsWhatNobodyHolds) {
  auto listener = sampler->OwnListener();
  // The sampler and its listener.
  EXPECT_EQ(SamplerSession::CountExits(session), 2);
  listener = nullptr;
  EXPECT_EQ(SamplerSession::CountExits(session), 1);
  {
    // Lives until the end of the block. Meanwhile the count is one higher.
    const OtherProcess client(OtherProcess::Role::kClient, server.Port());
    EXPECT_EQ(SamplerSession::CountExits(session), 2);
  }
  // The other client was killed. Its server needs a moment to see that.
  while (SamplerSession::CountExits(session) != 1) {
  }
}

}  // namespace
}  // namespace nx
