#include "engine/base/dictionary/register_classes.h"

#include <mutex>

#include "engine/base/dictionary/filter_descriptor.h"
#include "engine/base/dictionary/filter_engine.h"

namespace nx {
namespace {

template <typename Family, typename... Members>
void Register() {
  (Family::Classes().Register(Members::kClass), ...);
}

}  // namespace

void RegisterDictionaryClasses() {
  static std::once_flag once;
  std::call_once(once, [] {
    Register<TnxBaseFilterDescriptor, TnxCallbackFilterDescriptor,
             TnxSimpleExpressionFilterDescriptor, TnxSqlFilterDescriptor, TnxFilterDescriptorHub>();
    Register<TnxBaseFilterEngine, TnxCallbackFilterEngine, TnxSimpleExpressionFilterEngine,
             TnxSqlFilterEngine, TnxFilterEngineHub>();
  });
}

}  // namespace nx
