#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/function_ref.h"

namespace nx {

// The module from which a function comes.
struct FunctionStorage {
  enum class Kind : uint8_t { kInternal, kNetAssembly, kStoredProcedures, kScriptAssembly };

  [[nodiscard]] std::string_view KindName() const;

  std::string_view module_name;
  Kind kind;
  std::string_view location;
};

inline constexpr FunctionStorage kBuiltinStorage{"InternalStorage",
                                                 FunctionStorage::Kind::kInternal, "VuzovIZ Core"};
inline constexpr FunctionStorage kRoutineStorage{
    "StoredProcs", FunctionStorage::Kind::kStoredProcedures, "Stored Procedure Storage"};

// What a system table lists of a function that every database has.
class InxUdfFunction {
 public:
  [[nodiscard]] virtual std::string_view Name() const = 0;
  [[nodiscard]] virtual const FunctionStorage& Storage() const = 0;

 protected:
  ~InxUdfFunction() = default;
};

// In the order of their names; each lasts until the callback returns. Any thread may call.
void ForEachFunction(FunctionRef<void(const InxUdfFunction&)> visit);

}  // namespace nx
