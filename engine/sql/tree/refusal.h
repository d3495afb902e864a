#pragma once

#include "engine/base/error.h"

namespace nx {

// Ends a text because something refuses what a statement asks for: a table has the key already, a
// row is locked, a name is taken. The statement itself is right. So the "#" tables stay, and so
// does the explicit transaction unless the statement itself gives it up. Any other exception says
// that a statement or its values are wrong; a text that it ends loses both.
//
// Only statements throw refusals, and only to the text, the procedure or the block around them.
class Refusal : public EnxBaseException {
 public:
  explicit Refusal(ErrorCode code) : EnxBaseException(code) {}
  explicit Refusal(const EnxBaseException& reason) : EnxBaseException(reason) {}
};

// Throws a refusal for every code but success.
inline void CheckAnswer(ErrorCode code) {
  if (code != ErrorCode::kSuccess) throw Refusal(code);
}

}  // namespace nx
