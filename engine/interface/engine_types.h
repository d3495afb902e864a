#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/base/open_mode.h"
#include "engine/base/value/field_types.h"

namespace nx {

// What clients and engines tell each other. The numbers of all enumerations are sent as they are.

// How long a table lives and who sees it. All but persistent ones are in memory.
enum class TnxTableScope : uint8_t { tsPersistent, tsTempGlobal, tsTempDatabase, tsTempUnnamed };

enum class TnxLockType : uint8_t { nxltNoLock, nxltReadLock, nxltWriteLock };
enum class TnxLockPresent : uint8_t { lpNotAtAll, lpYesByUs, lpYesByAnother };

enum class TnxClassListType : uint8_t {
  setAutoIncEngines,
  setBlobEngines,
  setIndicesEngines,
  setEncryptionEngines,
  setDefaultDescriptors,
  setValidationDescriptors,
  setRecordDescriptors,
  setRIActionDescriptors,
};

enum class TnxStatementType : uint8_t { stQuery, stStoredProcedure };
enum class TnxStatementExecDirectPhase : uint8_t {
  sedAlloc,
  sedPrepare,
  sedSetParams,
  sedExec,
  sedGetParams,
  sedFree,
};

struct TnxSqlParamDesc {
  std::string piParamName;
  TnxParamType piParamType = TnxParamType::nxptUnknown;
  TnxFieldType piDataType{};
  std::vector<std::byte> piData{};  // as a field of that type stores the value; empty for NULL
};
using TnxSqlParamList = std::vector<TnxSqlParamDesc>;

struct TnxAliasDescriptor {
  std::string adAlias;
  std::string adPath;
  friend bool operator==(const TnxAliasDescriptor&, const TnxAliasDescriptor&) = default;
};

using TnxStrings = std::vector<std::string>;

}  // namespace nx
