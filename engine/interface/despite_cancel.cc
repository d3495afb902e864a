#include "engine/interface/despite_cancel.h"

#include "engine/interface/abstract_session.h"

namespace nx {

ErrorCode DespiteCancel(TnxAbstractSession* session, FunctionRef<ErrorCode()> step) {
  const auto take = [&] {
    try {
      return step();
    } catch (const EnxBaseException& refusal) {
      if (refusal.Code() != ErrorCode::kTimeout) throw;
      return ErrorCode::kTimeout;
    }
  };
  ErrorCode code = take();
  if (code != ErrorCode::kTimeout) return code;
  while (code == ErrorCode::kTimeout) code = take();
  session->Failed(/*permanent=*/false);
  return code;
}

}  // namespace nx
