#include "engine/protocol/remoting/call_context.h"

#include <utility>

#include "engine/base/service/hresult.h"

namespace nx {
namespace {

constexpr int32_t kVersion = 1;

// The contexts of this thread, the newest last. Contexts that have ended are removed at the next
// call of Current.
thread_local std::vector<std::weak_ptr<TnxCallContext>> contexts;

}  // namespace

std::shared_ptr<TnxCallContext> TnxCallContext::Current() {
  while (!contexts.empty()) {
    if (auto context = contexts.back().lock()) return context;
    contexts.pop_back();
  }
  return Enter({});
}

std::shared_ptr<TnxCallContext> TnxCallContext::ReadFrom(TnxReader& reader) {
  if (reader.ReadGuid() != kInterfaceID) throw EnxStatusError(HResult::RPC_E_INVALID_HEADER);
  if (reader.ReadInteger() > kVersion) throw EnxStatusError(HResult::RPC_E_VERSION_MISMATCH);
  return Enter(ReadRoutingPath(reader));
}

std::shared_ptr<TnxCallContext> TnxCallContext::Enter(TnxRoutingPath path) {
  auto context = std::make_shared<TnxCallContext>(std::move(path));
  std::erase_if(contexts, [](const auto& ended) { return ended.expired(); });
  contexts.push_back(context);
  return context;
}

TnxCallContext::TnxCallContext(TnxRoutingPath path) : path_(std::move(path)) {
  path_.push_back({ProcessIdentity(), MakeInstanceIdentity(CheckWord::kFirst)});
}

bool TnxCallContext::DescendsFrom(const TnxRoutingPath& other) const {
  return !other.empty() && other.size() <= path_.size() && other.back() == path_[other.size() - 1];
}

void TnxCallContext::WriteTo(TnxWriter& writer) const {
  writer.WriteGuid(kInterfaceID);
  writer.WriteInteger(kVersion);
  WriteRoutingPath(writer, path_);
}

}  // namespace nx
