#include "engine/dictionary/descriptor/mapper_descriptor.h"

#include <gtest/gtest.h>

#include "engine/base/error_testing.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/stream_testing.h"

namespace nx {
namespace {

using namespace tokens;

Stream Table(std::string_view name, const Stream& record, int count, const Stream& tables) {
  return Ident("TnxTableMapperDescriptor") + Int(1) + Str(name) + Str(".") + record + Int(count) +
         tables + Int(1);
}
Stream Record(const Stream& fields) {
  return kTrue + Ident("TnxRecordMapperDescriptor") + Int(1) + List(fields) + kTrue;
}
Stream Field(std::string_view source, std::string_view target) {
  return Ident("TnxFieldMapperDescriptor") + Str(source) + Str(target) + Str("dlaBestFit") +
         Int(1) + kFalse;
}

TnxTableMapperDescriptor Read(const Stream& bytes) {
  TnxTableMapperDescriptor mapper;
  ReadFrom(bytes, [&](TnxReader& in) { mapper = TnxTableMapperDescriptor::CreateFromReader(in); });
  return mapper;
}

const Stream kByName = Table(".", Record(Field("AGE", "age") + Field("Zip", "Zip")), 2,
                             Table("a", Record(""), 0, "") + Table("B", Record(""), 0, ""));

TEST(MapperDescriptor, MapsWhatBothTablesHaveInTheOrderOfNames) {
  TnxDataDictionary before, after;
  for (const char* name : {"Zip", "Name", "AGE"})
    before.FieldsDescriptor().AddField(name, "", {TnxFieldType::nxtInt32});
  for (const char* name : {"Zip", "age", "City"})
    after.FieldsDescriptor().AddField(name, "", {TnxFieldType::nxtInt32});
  for (const char* name : {"B", "Gone", "a"}) before.TablesDescriptor().AddTable(name);
  for (const char* name : {"New", "A", "B"}) after.TablesDescriptor().AddTable(name);

  TnxTableMapperDescriptor mapper;
  mapper.MapAllTablesAndFieldsByName(before, after, TnxDataLossAction::dlaBestFit);
  EXPECT_EQ(Written([&](TnxWriter& out) { mapper.WriteToWriter(out); }), kByName);
  EXPECT_TRUE(Read(kByName) == mapper);
  EXPECT_EQ(CodeOf([&] { mapper.AddTable("b"); }), ErrorCode::kNameNotUnique);
}

TEST(MapperDescriptor, MapsByPositionWhatBothTablesHave) {
  TnxDataDictionary before, after;
  for (const char* name : {"A", "B", "C"})
    before.FieldsDescriptor().AddField(name, "", {TnxFieldType::nxtInt32});
  for (const char* name : {"X", "A"})
    after.FieldsDescriptor().AddField(name, "", {TnxFieldType::nxtInt32});

  TnxRecordMapperDescriptor by_position, expected;
  by_position.MapAllFieldsByPosition(before.FieldsDescriptor(), after.FieldsDescriptor(),
                                     TnxDataLossAction::dlaNull);
  expected.AddMapping("A", "X", TnxDataLossAction::dlaNull);
  expected.AddMapping("B", "A", TnxDataLossAction::dlaNull);
  EXPECT_TRUE(by_position == expected);
}

TEST(MapperDescriptor, ReadsTheBaseClassAndTakesAnUnknownActionForFail) {
  const TnxTableMapperDescriptor mapper =
      Read(Ident("TnxBaseTableMapperDescriptor") + Int(1) + Str("T") + Str("U") +
           Record(Replaced(Field("A", "B"), Str("dlaBestFit"), Str("dlaOther"))) + Int(0));
  EXPECT_EQ(mapper.btmdMapTo, "U");
  EXPECT_EQ(mapper.RecordMapper->rmdFieldMapperDescriptors.at("b").bfcdDataLossAction,
            TnxDataLossAction::dlaFail);
}

TEST(MapperDescriptor, RefusesBadStreams) {
  using enum ErrorCode;
  Stream deep = Table("T", kFalse, 0, "");
  for (int i = 0; i < 100; ++i) deep = Table("T", kFalse, 1, deep);
  const std::pair<Stream, ErrorCode> cases[] = {
      {Replaced(kByName, Int(1), Int(2)), kIncompatibleStream},
      {Replaced(kByName, Ident("TnxRecordMapperDescriptor"),
                Ident("TnxBaseRecordMapperDescriptor")),
       kUnsupportedDescriptor},
      {Table(".", Record(Field("A", "b") + Field("C", "B")), 0, ""), kNameNotUnique},
      {Table(".", kFalse, 30000, ""), kIncompatibleStream},
      {Table(".", kFalse, -1, ""), kIncompatibleStream},
      {deep, kIncompatibleStream},
  };
  for (const auto& row : cases) EXPECT_EQ(CodeOf([&] { Read(row.first); }), row.second);
  for (size_t size = 0; size < kByName.size(); ++size)
    EXPECT_THROW(Read(kByName.substr(0, size)), EnxBaseException);
}

}  // namespace
}  // namespace nx
