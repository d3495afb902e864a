#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/service/component.h"
#include "engine/base/text.h"
#include "engine/sql/tree/context.h"

namespace nx {

class TnxAbstractDatabase;

// What a host's function is called with: a value for each parameter, and its caller's database.
class HostCall : public std::span<const TypedValue> {
 public:
  // The database may be null.
  HostCall(std::span<const TypedValue> arguments, TnxAbstractDatabase* database = nullptr)
      : span(arguments), database_(database) {}

  // For a Query in the caller's session, during the call. Throws if there is none, as in the filter
  // of an index.
  [[nodiscard]] TnxAbstractDatabase& Database() const;

 private:
  TnxAbstractDatabase* database_;
};

// A function that a host adds to SQL, for all databases of the process. A name means a built-in
// function first, then one of a host, then a stored one. As a stored one does, a function without
// parameters hides columns of its name, but for those in quotes.
struct TnxBaseSqlFunction {
  std::string name;  // no reserved word of SQL
  // An integer parameter but nxtInt64 also takes texts, dates and BLOBs, and gets them as they are.
  std::vector<TnxFieldType> parameters{};
  // The result. A text has at most `size` characters.
  TnxFieldType type = TnxFieldType::nxtInt64;
  int32_t size = 0;
  int32_t decimals = 0;
  // Gets a value for each parameter. The threads of all sessions call it, many at once. What it
  // throws ends the statement. The user reads the text of an EnxBaseException as it is.
  //
  // The body may run SQL in the caller's session. If it catches an error there, the failed
  // statement alone is undone; after a refused UPDATE or DELETE, the caller's START TRANSACTION can
  // only be rolled back. The body must end each transaction that it begins. In a session of its
  // own, it waits in vain for a table that the caller's transaction has changed.
  std::function<Variant(const HostCall& call)> body{};
  // While a statement runs, the same arguments may be taken to give the same result. Must be false
  // for a function that changes tables: otherwise a DELETE may meet the rows that it adds.
  bool deterministic = true;
  // Without this, a NULL among the arguments gives NULL, and the body isn't called.
  bool takes_null = false;
};

// Adds a function, which SQL finds at once. False if there is one of this name already.
bool RegisterInternalFunction(TnxBaseSqlFunction function);
// Takes it away again. Throws if there is none. Statements that run may still call it.
void DropInternalFunction(std::string_view name);

// Where functions come from, as #ASSEMBLIES lists it.
struct FunctionStorage {
  enum class Kind : uint8_t { kInternal, kNetAssembly, kStoredProcedures, kScriptAssembly };
  [[nodiscard]] std::string_view KindName() const;

  std::string module_name;
  Kind kind;
  std::string location;
  bool unloadable;  // by DROP ASSEMBLY
};

// The functions of an assembly, which come with CREATE ASSEMBLY and go with DROP ASSEMBLY.
//
// A host derives a class for each type of assemblies, and registers it with RegisterComponentClass
// before the engine starts: as "TnxAssemblyResolver_SCRIPT" for CREATE SCRIPT ASSEMBLY, as
// "TnxAssemblyResolver_NET", or as "TnxAssemblyResolver_" for those without a type. Each assembly
// is an instance. It ends on any thread, once no statement has its functions any more. If that
// unloads their code, the destructor drops the functions first.
//
// Whoever may run SQL can name any location, also the client of a server. The engine itself opens
// none, so LoadFunctions has to check the location. Assemblies aren't stored: the next process
// loads its own.
class TnxMultiFunctionResolver : public TnxComponent {
 public:
  ~TnxMultiFunctionResolver() override { PrepareDestroy(); }

  // Of CREATE ASSEMBLY, with its name and location.
  [[nodiscard]] const FunctionStorage& Storage() const { return storage_; }
  void SetStorage(FunctionStorage storage) { storage_ = std::move(storage); }

  // Adds what the location has. If this throws, there is no assembly.
  virtual void LoadFunctions() {}

  // What follows may be called by any thread.

  // SQL finds the function once it is switched on. False if the list has one of this name.
  bool AddFunction(TnxBaseSqlFunction function) { return Add(std::move(function), false); }
  // Throws if the list has none of this name. Statements that run may still call the function.
  void DropFunction(std::string_view name);
  void EnableAllFunctions() {
    Switch([](std::string_view) { return true; });
  }
  void DisableAllFunctions() {
    Switch([](std::string_view) { return false; });
  }
  // Lists "name=1" for each function that is switched on, and "name=0" for the others.
  [[nodiscard]] std::vector<std::string> SaveEnabledState() const;
  // Switches on those that are listed with "=1", and all others off.
  void LoadEnabledState(std::span<const std::string> lines);

  // Whether the function of this name is switched on.
  using States = std::map<std::string, bool, LessIgnoringAsciiCase>;
  [[nodiscard]] States FunctionStates() const;

 private:
  friend bool RegisterInternalFunction(TnxBaseSqlFunction function);
  friend std::shared_ptr<const TnxBaseSqlFunction> FindHostFunction(std::string_view name);

  struct Entry {
    std::shared_ptr<const TnxBaseSqlFunction> function;
    bool enabled;
  };

  bool Add(TnxBaseSqlFunction function, bool enabled);
  void Switch(FunctionRef<bool(std::string_view name)> is_enabled);

  FunctionStorage storage_{};
  // One lock guards the functions of all resolvers.
  std::map<std::string, Entry, LessIgnoringAsciiCase> functions_;
};

// First the one of RegisterInternalFunction, then the assemblies in the order in which they came.
std::vector<std::shared_ptr<TnxMultiFunctionResolver>> FunctionResolvers();
// Null when there is no module of this name.
std::shared_ptr<TnxMultiFunctionResolver> FindFunctionResolver(std::string_view module_name);
// Lets SQL find its functions. False if there is a module of this name.
bool LinkResolver(std::shared_ptr<TnxMultiFunctionResolver> resolver);
// False if somebody else has done so already. A statement that has one of its functions keeps the
// resolver.
bool UnlinkResolver(const std::shared_ptr<TnxMultiFunctionResolver>& resolver);

// Null when no host has added such a function, or it is switched off. Neither the function nor its
// resolver ends before the pointer does.
std::shared_ptr<const TnxBaseSqlFunction> FindHostFunction(std::string_view name);
// Grows whenever FindHostFunction may give another answer.
uint64_t HostFunctionsGeneration();

}  // namespace nx
