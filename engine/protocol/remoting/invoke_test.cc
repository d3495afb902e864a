#include "engine/protocol/remoting/invoke.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "engine/base/error_testing.h"
#include "engine/protocol/remoting/invoke_registry.h"
#include "engine/protocol/remoting/sampler_testing.h"

namespace nx {
namespace {

using enum CallingConvention;

// Peers refuse a call whose figures differ from theirs.
TEST(InvokeTest, TheConventionDecidesHowParametersArePassed) {
  const TnxIntfParamEntry kNumber{&kTypeInfo<int32_t>};
  const TnxIntfParamEntry kText{&kTypeInfo<std::string>, kConstParameter};
  const TnxIntfParamEntry kVariant{&kTypeInfo<Variant>};
  const TnxIntfParamEntry kLarge{&kTypeInfo<int64_t>};
  const TnxIntfParamEntry kOut{&kTypeInfo<double>, kOutParameter};
  const TnxTypeInfo* const kNothing = nullptr;
  const struct {
    CallingConvention convention;
    std::vector<TnxIntfParamEntry> parameters;
    const TnxTypeInfo* result;
    size_t count;
    int32_t stack_bytes;
    ResultKind kind;
  } kCases[] = {
      {kStdcall, {kNumber, kText}, kNothing, 3, 12, ResultKind::kNone},
      {kStdcall, {kNumber}, &kTypeInfo<std::string>, 3, 12, ResultKind::kParameter},
      {kStdcall, {kVariant, kOut}, &kTypeInfo<HResult>, 3, 24, ResultKind::kStatus},
      {kRegister, {kNumber, kText}, kNothing, 3, 0, ResultKind::kNone},
      {kRegister, {kNumber}, &kTypeInfo<std::string>, 3, 0, ResultKind::kParameter},
      {kRegister, {kLarge, kVariant, kOut, kNumber}, &kTypeInfo<float>, 5, 12, ResultKind::kFloat},
      {kSafecall, {kNumber}, &kTypeInfo<std::string>, 3, 12, ResultKind::kStatus},
      {kSafecall, {kVariant}, kNothing, 2, 20, ResultKind::kStatus},
      {kPascal, {kVariant, kLarge}, &kTypeInfo<int64_t>, 3, 16, ResultKind::kInt64},
      {kCdecl, {}, &kTypeInfo<std::bitset<40>>, 2, 8, ResultKind::kParameter},
  };
  for (const auto& expected : kCases) {
    const TnxIntfMethEntry method =
        DescribeMethod("Method", 3, expected.convention, expected.parameters, expected.result);
    EXPECT_EQ(method.parameters.size(), expected.count);
    EXPECT_EQ(method.stack_bytes, expected.stack_bytes);
    EXPECT_EQ(method.result_kind, expected.kind);
  }
  // Values travel in the order of the stack.
  const TnxIntfMethEntry method =
      DescribeMethod("Method", 3, kStdcall, std::vector{kNumber, kText}, kNothing);
  EXPECT_EQ(method.parameters[0].type, kText.type);
  EXPECT_EQ(method.parameters[1].type, kNumber.type);
  EXPECT_EQ(method.parameters[2].type, nullptr);
}

TEST(InvokeTest, AnInterceptorStandsBeforeTheObject) {
  struct Interceptor final : InxInvokeInterceptor {
    HResult Intercept(const TnxIntfMethEntry& method, void* const* arguments,
                      FunctionRef<void()> call) override {
      if (method.name == "Fail") return HResult::E_NOTIMPL;
      seen = *static_cast<const std::string*>(arguments[0]);
      call();
      return HResult::S_OK;
    }
    std::string seen;
  };
  InvokeRegistry().RegisterInterface<InxSafeSampler>();
  const auto interceptor = std::make_shared<Interceptor>();
  const auto wrapper = TnxInvokeRegistry::CreateWrapper(MakeSampler(), interceptor);
  const auto sampler = nxQueryInterface<InxSafeSampler>(wrapper);
  ASSERT_NE(sampler, nullptr);
  EXPECT_EQ(sampler->Label("a", 1), "a1");
  EXPECT_EQ(interceptor->seen, "a");
  EXPECT_EQ(CodeOf([&] { sampler->Refuse("b"); }), ErrorCode::kUnexpectedException);
  EXPECT_EQ(CodeOf([&] { sampler->Fail(); }), static_cast<ErrorCode>(HResult::E_NOTIMPL));
  EXPECT_EQ(nxQueryInterface<InxInterface>(sampler), wrapper) << "one identity";
  EXPECT_EQ(nxQueryInterface<InxMarshalByValue>(wrapper), nullptr);
}

class InxCounter : public InxInterface {
 public:
  static constexpr Guid kInterfaceID = nxGuid("{44444444-4444-4444-4444-444444444444}");
  virtual int32_t Count(const std::string& text) = 0;
  NX_REMOTABLE(InxInterface, Count);
};

TEST(InvokeTest, AHostServesAnInterfaceInItsOwnWay) {
  struct Counter final : InterfacedObject<InxCounter> {
    int32_t Count(const std::string& text) override { return static_cast<int32_t>(text.size()); }
  };
  // Answers for an empty text without a call.
  struct Stub final : InxCounter {
    Stub(InxInvokeDispatcher& dispatcher, InxInterface& identity)
        : made(MetaDataOf<InxCounter>().make_stub(dispatcher, identity)) {}
    HResult QueryInterface(const Guid& interface_id, void*& interface) override {
      return made.object->QueryInterface(interface_id, interface);
    }
    int32_t Count(const std::string& text) override {
      return text.empty() ? -1 : static_cast<InxCounter*>(made.interface)->Count(text);
    }
    const InvokeStub made;
  };
  struct Interceptor final : InxInvokeInterceptor {
    HResult Intercept(const TnxIntfMethEntry&, void* const*, FunctionRef<void()> call) override {
      call();
      return HResult::S_OK;
    }
  };
  const auto wrapped = [] {
    return nxQueryInterface<InxCounter>(TnxInvokeRegistry::CreateWrapper(
        std::make_shared<Counter>(), std::make_shared<Interceptor>()));
  };

  TnxIntfMetaData own = MetaDataOf<InxCounter>();
  own.methods[0].call = [](void* object, void* const* arguments) {
    MetaDataOf<InxCounter>().methods[0].call(object, arguments);
    *static_cast<int32_t*>(arguments[1]) *= 10;
  };
  InvokeRegistry().RegisterProxyFactory(own);
  const auto before = wrapped();
  EXPECT_EQ(before->Count(""), 0);
  EXPECT_EQ(before->Count("ab"), 20);
  own = MetaDataOf<InxCounter>();
  own.make_stub = [](InxInvokeDispatcher& dispatcher, InxInterface& identity) {
    auto stub = std::make_unique<Stub>(dispatcher, identity);
    void* const interface = static_cast<InxCounter*>(stub.get());
    return InvokeStub{std::move(stub), interface};
  };
  InvokeRegistry().RegisterStubFactory(own);
  EXPECT_EQ(before->Count(""), 0);
  EXPECT_EQ(wrapped()->Count(""), -1);
  EXPECT_EQ(wrapped()->Count("ab"), 20) << "one factory leaves the other";

  InvokeRegistry().RegisterInterface<InxCounter>();
  EXPECT_EQ(wrapped()->Count(""), -1) << "it was registered already";
  InvokeRegistry().RegisterStubFactory(MetaDataOf<InxCounter>());
  EXPECT_EQ(wrapped()->Count(""), 0);
}

TEST(InvokeTest, AHostListsTheInterfacesUntilItHasFoundOne) {
  InvokeRegistry().RegisterInterface<InxSafeSampler>();
  std::vector<Guid> listed;
  const HResult status = InvokeRegistry().EnumMetaData([&](const TnxIntfMetaData& data) {
    listed.push_back(data.interface_id);
    return data.interface_id == InxSafeSampler::kInterfaceID ? HResult::E_NOTIMPL : HResult::S_OK;
  });
  EXPECT_EQ(status, HResult::E_NOTIMPL);
  EXPECT_EQ(listed.back(), InxSafeSampler::kInterfaceID);
  EXPECT_EQ(std::ranges::count(listed, InxSampler::kInterfaceID), 1) << "it comes before";
}

}  // namespace
}  // namespace nx
