#include "engine/base/error.h"
#include "engine/interface/abstract_session.h"
#include "engine/protocol/message/common_messages.h"
#include "engine/protocol/server/handlers.h"

namespace nx::message {

using Object = TnxExtendableServerObject;

void AddHandlers(Dispatcher& dispatcher) {
  for (const auto add :
       {AddCommonHandlers, AddSessionHandlers, AddDatabaseHandlers, AddStatementHandlers,
        AddTransactionHandlers, AddTaskHandlers, AddCursorHandlers, AddRecordHandlers,
        AddBlobHandlers, AddInstanceHandlers})
    add(dispatcher);
}

Handle IdOf(const std::shared_ptr<TnxAbstractServerObject>& made) {
  return made == nullptr ? 0 : made->ID();
}

void AddCommonHandlers(Dispatcher& d) {
  d.Add(+[](Object& o, OptionClear& m) { return o.OptionClear(m.name); });
  d.Add(+[](Object& o, OptionSet& m) { return o.OptionSet(m.name, m.value); });
  d.Add(+[](Object& o, OptionGet& m) { return o.OptionGet(m.name, m.value); });
  d.Add(+[](Object& o, OptionGetEffective& m) { return o.OptionGetEffective(m.name, m.value); });
  d.Add(+[](Object& o, OptionList& m) { return o.OptionList(m.list); });
  d.Add(+[](Object& o, OptionListEffective& m) { return o.OptionListEffective(m.list); });
  d.Add(+[](TnxAbstractTimeoutObject& o, SetTimeout& m) {
    o.SetTimeout(m.timeout);
    return ErrorCode::kSuccess;
  });
  d.Add(+[](Object& o, Close&) { return o.CloseDespiteCancel(); });
}

}  // namespace nx::message
