#pragma once

#include <string>

#include "engine/base/error.h"

namespace nx {

class InxExceptionData;
class TnxBaseLog;

// Turns the exception that is being handled into its engine error code, for operations that let
// none escape:
//
//   } catch (...) {
//     return nxConvertException(this);
//   }
//
// The text and the data of `source`, the object that failed, are left for the thread, as by
// nxSetMessage: sent along with the code, they make the same exception on the other side. The data
// are written for a peer of the given version, 0 for the thread's own. Never throws.
ErrorCode nxConvertException(const InxExceptionData* source = nullptr, TnxBaseLog* log = nullptr,
                             int32_t version = 0) noexcept;

// Of the exception that is being handled, as logs and clients know it: "EnxBaseException".
std::string nxExceptionClassName();

}  // namespace nx
