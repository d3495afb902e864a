/*
 * Tests the counter on a file in memory: one test creates it, commits, opens it anew and counts a
 * few values for each pair of initial value and step, and the other takes one engine to the top of
 * the 32-bit range and sets it back.
 */
#include "engine/storage/table/auto_inc_engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/storage/file/storage_testing.h"

namespace nx {
namespace {

TEST(AutoIncEngineTest, CountsFromTheInitialValueInSteps) {
  const struct {
    uint32_t initial, step;
    std::vector<uint32_t> values;
  } cases[] = {
      {1, 1, {1, 2, 3}},
      {10, 10, {10, 20}},
      {3, 0, {3, 4}},     // no number is given out twice
      {5, 10, {15, 25}},  // the value before the initial one would be below 0
      {4'000'000'000, 200'000'000, {4'000'000'000, 4'200'000'000}},
  };
  for (const auto& c : cases) {
    MemoryStorage storage;
    TnxBlockAccess* const files[] = {&storage.access};
    TnxDataDictionary dictionary;
    auto& descriptor = dynamic_cast<TnxAdvAutoIncDescriptor&>(
        dictionary.AddAutoIncDescriptor(TnxAdvAutoIncDescriptor::kClass));
    descriptor.SetInitialValue(c.initial);
    descriptor.SetStep(c.step);
    TnxSimpleAutoIncEngine::CreateEngine(descriptor, files, *storage.transaction);
    // OpenEngine and ReadAutoIncValue get no transaction below, so they go by what is committed.
    storage.Commit();

    const auto engine = TnxSimpleAutoIncEngine::OpenEngine(descriptor, files);
    // Has to be read before the first NextAutoIncValue, which moves the counter: with 10 and 10 it
    // stands at 0, and the first value is 0 + 10.
    EXPECT_EQ(engine->ReadAutoIncValue(nullptr), c.initial - descriptor.Step());
    for (const uint32_t value : c.values)
      EXPECT_EQ(engine->NextAutoIncValue(*storage.transaction), value);
  }
}

TEST(AutoIncEngineTest, EndsAtTheLargestValueAndGoesOnWhereItIsSet) {
  MemoryStorage storage;
  TnxBlockAccess* const files[] = {&storage.access};
  TnxDataDictionary dictionary;
  const auto engine = TnxSimpleAutoIncEngine::CreateEngine(dictionary.AddAutoIncDescriptor(), files,
                                                           *storage.transaction);
  engine->SetAutoIncValue(*storage.transaction, UINT32_MAX - 1);
  EXPECT_EQ(engine->NextAutoIncValue(*storage.transaction), UINT32_MAX);
  const auto next = [&] { engine->NextAutoIncValue(*storage.transaction); };
  EXPECT_EQ(CodeOf(next), ErrorCode::kMaximumCheckFailed);
  // A refused call must leave the counter where it is; had it wrapped to 0, this second call would
  // succeed.
  EXPECT_EQ(CodeOf(next), ErrorCode::kMaximumCheckFailed);
  engine->SetAutoIncValue(*storage.transaction, 7);
  EXPECT_EQ(engine->NextAutoIncValue(*storage.transaction), 8u);
}

}  // namespace
}  // namespace nx
