#include "engine/interface/extendable_object.h"

#include <algorithm>

#include "engine/interface/base_server_engine.h"
#include "engine/interface/engine_extender.h"
#include "engine/interface/names.h"
#include "engine/interface/option_changes.h"

namespace nx {
namespace {

using enum TnxEngineAction;

constexpr std::string_view kSelf = "<Self>";

// In the order of ObjectKind.
constexpr std::string_view kSteps[] = {"<TaskInfo>",     "<Statement>", "<Cursor>", "<Database>",
                                       "<TransContext>", "<Session>",   "<Table>",  "<Folder>"};

// Every statement asks for an option through all its parents, and most processes never set one.
constinit std::atomic<uint64_t> option_changes = 0;

template <typename Options>
auto FindOption(Options& options, std::string_view name) {
  return std::ranges::find_if(
      options, [&](const auto& option) { return EqualIgnoringAsciiCase(option.first, name); });
}

// Adds the options of `source` whose names the list doesn't have yet.
void MergeOptions(TnxStrings& list, const TnxExtendableServerObject* source) {
  TnxStrings more;
  if (source != nullptr) (void)source->esoOptionList(more);
  for (std::string& line : more) {
    const auto same_name = [&](std::string_view other) {
      return EqualIgnoringAsciiCase(SplitAtFirst(line, '=').first, SplitAtFirst(other, '=').first);
    };
    if (std::ranges::none_of(list, same_name)) list.push_back(std::move(line));
  }
}

}  // namespace

uint64_t OptionChanges() { return option_changes; }

ErrorCode TnxExtendableServerObject::OptionSet(std::string_view name, std::string_view value) {
  return Exclusively([&](const Inside&) { return esoOptionSet(name, value); });
}

ErrorCode TnxExtendableServerObject::OptionClear(std::string_view name) {
  return Exclusively([&](const Inside&) { return esoOptionClear(name); });
}

ErrorCode TnxExtendableServerObject::OptionGet(std::string_view name, std::string& value) {
  value.clear();
  return Exclusively([&](const Inside&) { return esoOptionGet(name, value); });
}

ErrorCode TnxExtendableServerObject::OptionGetEffective(std::string_view name, std::string& value) {
  value.clear();
  return Exclusively([&](const Inside&) { return esoOptionGetEffective(name, value); });
}

ErrorCode TnxExtendableServerObject::OptionList(TnxStrings& list) {
  return Exclusively([&](const Inside&) { return esoOptionList(list); });
}

ErrorCode TnxExtendableServerObject::OptionListEffective(TnxStrings& list) {
  return Exclusively([&](const Inside&) { return esoOptionListEffective(list); });
}

ErrorCode TnxExtendableServerObject::esoOptionSet(std::string_view name, std::string_view value) {
  {
    const std::lock_guard lock(mutex_);
    had_options_ = true;
    ++option_changes;  // who sees this gets the new value, since he waits for the mutex
    if (const auto option = FindOption(options_, name); option == options_.end()) {
      if (!value.empty()) options_.emplace_back(name, value);
    } else if (value.empty()) {
      options_.erase(option);
    } else {
      *option = {std::string(name), std::string(value)};
    }
  }
  esoOptionChanged(name, value);
  return ErrorCode::kSuccess;
}

ErrorCode TnxExtendableServerObject::esoOptionClear(std::string_view name) {
  std::string value;
  const ErrorCode found = esoOptionGet(name, value);
  return found == ErrorCode::kSuccess ? esoOptionSet(name, {}) : found;
}

ErrorCode TnxExtendableServerObject::esoOptionGet(std::string_view name, std::string& value) const {
  value.clear();
  if (!had_options_) return ErrorCode::kObjectNotFound;
  const std::lock_guard lock(mutex_);
  const auto option = FindOption(options_, name);
  if (option == options_.end()) return ErrorCode::kObjectNotFound;
  value = option->second;
  return ErrorCode::kSuccess;
}

ErrorCode TnxExtendableServerObject::esoOptionGetEffective(std::string_view name,
                                                           std::string& value) const {
  ErrorCode result = esoOptionGet(name, value);
  if (option_changes == 0) return result;
  const auto ask = [&](const TnxExtendableServerObject* source) {
    if (result == ErrorCode::kObjectNotFound && source != nullptr)
      result = source->esoOptionGetEffective(name, value);
  };
  ask(SharedOptions());
  ask(esoOptionParent().get());
  return result;
}

ErrorCode TnxExtendableServerObject::esoOptionList(TnxStrings& list) const {
  list.clear();
  const std::lock_guard lock(mutex_);
  for (const auto& [name, value] : options_) list.push_back(name + '=' + value);
  return ErrorCode::kSuccess;
}

// Lists the options of the object, of what it shares and of its parent. Unlike
// esoOptionGetEffective, it doesn't ask the parent's parents.
ErrorCode TnxExtendableServerObject::esoOptionListEffective(TnxStrings& list) const {
  const ErrorCode result = esoOptionList(list);
  MergeOptions(list, SharedOptions());
  MergeOptions(list, esoOptionParent().get());
  return result;
}

std::shared_ptr<const TnxExtendableServerObject> TnxExtendableServerObject::esoOptionParent()
    const {
  return {parent_hold_, Parent()};
}

auto TnxExtendableServerObject::Extenders() const -> std::shared_ptr<const ExtenderList> {
  if (actions_.load(std::memory_order_relaxed) == 0) return nullptr;
  const std::lock_guard lock(mutex_);
  return extenders_;
}

void TnxExtendableServerObject::AttachExtender(std::shared_ptr<TnxBaseEngineExtender> extender) {
  if (extender->Monitor() != nullptr) extender->Monitor()->Remember(*extender);
  const std::lock_guard lock(mutex_);
  ExtenderList list = extenders_ == nullptr ? ExtenderList() : *extenders_;
  actions_ |= extender->Actions();
  list.push_back(std::move(extender));
  extenders_ = std::make_shared<const ExtenderList>(std::move(list));
}

void TnxExtendableServerObject::DetachExtender(const TnxBaseEngineExtender& extender) {
  // Released after the lock, since extenders may be destroyed with the list.
  std::shared_ptr<const ExtenderList> old;
  {
    const std::lock_guard lock(mutex_);
    if (extenders_ == nullptr) return;
    ExtenderList list = *extenders_;
    if (std::erase_if(list, [&](const auto& other) { return other.get() == &extender; }) == 0)
      return;
    old = std::exchange(extenders_, std::make_shared<const ExtenderList>(std::move(list)));
  }
  if (extender.Monitor() != nullptr) extender.Monitor()->Forget(extender);
}

ErrorCode TnxExtendableServerObject::TellExtenders(TnxEngineAction action, bool before,
                                                   std::span<const std::any> arguments) {
  const auto extenders = Extenders();
  if (extenders == nullptr) return ErrorCode::kSuccess;
  try {
    for (const auto& extender : *extenders) {
      if ((extender->Actions() & ActionSet(action)) == 0) continue;
      const ErrorCode answer = extender->Notify(action, before, arguments);
      if (answer != ErrorCode::kSuccess) return answer;
    }
    return ErrorCode::kSuccess;
  } catch (...) {
    return asoConvertException();
  }
}

void TnxExtendableServerObject::AnnounceBirth() {
  announced_ = true;
  if (engine_ != nullptr) {
    engine_->ForEachStartedMonitor(
        [this](TnxBaseEngineMonitor& monitor) { monitor.ExtendableObjectCreated(*this); });
  }
  if (Parent() != nullptr)
    nxCheckErrorCode(Parent()->NotifyExtenders(eaChildCreate, /*before=*/false, this));
  nxCheckErrorCode(NotifyExtenders(eaCreate, /*before=*/false));
}

void TnxExtendableServerObject::AnnounceEnd() noexcept {
  if (!announced_) return;
  (void)NotifyExtenders(eaDestroy, /*before=*/true);
  if (Parent() != nullptr) (void)Parent()->NotifyExtenders(eaChildDestroy, /*before=*/true, this);
  if (const auto extenders = Extenders())
    for (const auto& extender : *extenders) IgnoreFailure([&] { extender->PrepareDestroy(); });
}

void TnxExtendableServerObject::DropExtenders() noexcept {
  if (const auto extenders = Extenders())
    for (const auto& extender : *extenders) DetachExtender(*extender);
  if (!announced_ || engine_ == nullptr) return;
  engine_->ForEachStartedMonitor([this](TnxBaseEngineMonitor& monitor) {
    IgnoreFailure([&] { monitor.ExtendableObjectDestroyed(*this); });
  });
}

bool TnxExtendableServerObject::IgnoreSecurity() const {
  return ignore_security_ > 0 || (Parent() != nullptr && Parent()->IgnoreSecurity());
}

TnxExtendableServerObject* TnxExtendableServerObject::ObjectAt(const Inside& /*inside*/,
                                                               std::string_view step) {
  if (EqualIgnoringAsciiCase(step, kSelf)) return this;
  TnxExtendableServerObject* object = this;
  while (object != nullptr &&
         !EqualIgnoringAsciiCase(step, kSteps[static_cast<size_t>(object->Kind())]))
    object = object->Parent();
  return object;
}

HResult TnxExtendableServerObject::CreateInstanceFor(std::string_view path,
                                                     const InstanceRequest& request,
                                                     std::shared_ptr<InxInterface>& instance) {
  instance = nullptr;
  HResult status = HResult::E_NOINTERFACE;
  const auto create = [&](const Inside& inside) {
    TnxExtendableServerObject* object = this;
    while (TnxExtendableServerObject* const next =
               object->ObjectAt(inside, SplitAtFirst(path, '.').first)) {
      object = next;
      path = SplitAtFirst(path, '.').second;
      if (path.empty()) return object->CreateInstance(request, instance);
    }
    if (!EqualIgnoringAsciiCase(path, "<Extenders>"))
      return engine_ == nullptr ? HResult::E_NOINTERFACE
                                : engine_->bseCreateInstance(path, request, instance);
    HResult last = HResult::E_NOINTERFACE;
    if (const auto extenders = object->Extenders())
      for (const auto& extender : *extenders)
        if (last = extender->CreateInstance(request, instance); !Failed(last)) break;
    return last;
  };
  nxCheckErrorCode(Exclusively([&](const Inside& inside) {
    status = create(inside);
    return ErrorCode::kSuccess;
  }));
  return status;
}

void TnxExtendableServerObject::FillExceptionData(InxExceptionDataContainer& data) const {
  TnxAbstractServerObject::FillExceptionData(data);
  TnxStrings options;
  (void)TnxExtendableServerObject::esoOptionList(options);
  data.AddObject("Options", options);
}

}  // namespace nx
