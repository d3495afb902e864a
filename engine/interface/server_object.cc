#include "engine/interface/server_object.h"

#include <algorithm>
#include <new>

#include "engine/base/service/error_conversion.h"
#include "engine/interface/abstract_session.h"
#include "engine/interface/despite_cancel.h"

namespace nx {
namespace {

TnxAbstractSession* SessionOf(TnxExtendableServerObject* parent) {
  if (parent == nullptr) return nullptr;
  return parent->Kind() == ObjectKind::kSession ? static_cast<TnxAbstractSession*>(parent)
                                                : parent->asoSession();
}

// Keeps the object alive. Null if no shared pointer owns it, or if it is being destroyed. Both are
// rare. So this catches the exception, which costs nothing in the usual case, where locking a weak
// pointer would take three atomic steps.
std::shared_ptr<TnxAbstractServerObject> Hold(TnxAbstractServerObject* object) try {
  return object == nullptr ? nullptr : object->shared_from_this();
} catch (const std::bad_weak_ptr&) {
  return nullptr;
}

}  // namespace

TnxAbstractServerObject::TnxAbstractServerObject(ObjectKind kind, TnxExtendableServerObject* parent,
                                                 TnxBaseServerEngine* engine)
    : kind_(kind),
      parent_(parent),
      parent_hold_(Hold(parent)),
      session_(SessionOf(parent)),
      engine_(parent == nullptr ? engine : parent->asoServerEngine()) {}

void TnxAbstractServerObject::Begin() {
  try {
    Open();
    AnnounceBirth();
    counted_ = engine_ != nullptr;
    if (counted_) ++engine_->counts_[static_cast<size_t>(kind_)].value;
    if (parent_ != nullptr) parent_->Adopt(*this);
    if (kind_ == ObjectKind::kSession)
      engine_->AddSession(std::static_pointer_cast<TnxAbstractSession>(shared_from_this()));
  } catch (...) {
    End();
    throw;
  }
}

void TnxAbstractServerObject::End() noexcept {
  const auto hold = Hold(this);
  TnxBaseID id = 0;
  {
    const std::lock_guard lock(mutex_);
    if (Ended()) return;
    ended_.store(true, std::memory_order_relaxed);
    id = id_;
  }
  const UninterruptedWork uninterrupted;
  if (id != 0) HandleTable::Instance().Remove(id, session_);
  if (parent_ != nullptr && listed_) parent_->Disown(*this);
  if (counted_) --engine_->counts_[static_cast<size_t>(kind_)].value;
  AnnounceEnd();
  EndChildren();
  DoEnd();
  DropExtenders();
  AfterEnd();
}

ErrorCode TnxAbstractServerObject::Close() {
  if (Ended()) return ErrorCode::kSystemReentered;
  End();
  return ErrorCode::kSuccess;
}

ErrorCode TnxAbstractServerObject::CloseDespiteCancel() {
  return DespiteCancel(session_, [this] { return Ended() ? ErrorCode::kSuccess : Close(); });
}

void TnxAbstractServerObject::Adopt(TnxAbstractServerObject& child) {
  std::unique_lock lock(mutex_, std::defer_lock);
  if (child.listed_) lock.lock();
  if (childless_) throw EnxBaseException(ErrorCode::kInvalidHandle);
  if (!child.listed_) return;
  if (youngest_child_ != nullptr) youngest_child_->younger_ = &child;
  child.older_ = std::exchange(youngest_child_, child.shared_from_this());
}

void TnxAbstractServerObject::Disown(TnxAbstractServerObject& child) {
  const std::lock_guard lock(mutex_);
  auto& place = child.younger_ == nullptr ? youngest_child_ : child.younger_->older_;
  if (place.get() != &child) return;  // it never joined
  if (child.older_ != nullptr) child.older_->younger_ = child.younger_;
  place = std::move(child.older_);
}

std::vector<std::shared_ptr<TnxAbstractServerObject>> TnxAbstractServerObject::Children() const {
  std::vector<std::shared_ptr<TnxAbstractServerObject>> children;
  const std::lock_guard lock(mutex_);
  for (const auto* child = &youngest_child_; *child != nullptr; child = &(*child)->older_)
    children.push_back(*child);
  std::ranges::reverse(children);
  return children;
}

void TnxAbstractServerObject::EndChildren() noexcept {
  if (kind_ == ObjectKind::kCursor) return;  // has none, and ends with every query
  {
    const std::lock_guard lock(mutex_);
    childless_.store(true, std::memory_order_release);
    if (youngest_child_ == nullptr) return;
  }
  try {
    auto children = Children();
    std::ranges::stable_sort(children, {}, [](const auto& child) { return child->kind_; });
    for (const auto& child : children) child->End();
  } catch (const std::bad_alloc&) {
    // Without memory for the list, each child is searched in the same order.
    const auto next = [this] {
      const std::lock_guard lock(mutex_);
      std::shared_ptr<TnxAbstractServerObject> first;
      for (const auto* child = &youngest_child_; *child != nullptr; child = &(*child)->older_)
        if (first == nullptr || (*child)->kind_ <= first->kind_) first = *child;
      return first;
    };
    while (const auto child = next()) child->End();
  }
}

TnxBaseID TnxAbstractServerObject::ID() const {
  const std::lock_guard lock(mutex_);
  if (id_ == 0 && !Ended()) {
    id_ = HandleTable::Instance().Add(
        std::const_pointer_cast<TnxAbstractServerObject>(shared_from_this()), session_);
  }
  return id_;
}

std::shared_ptr<TnxExtendableServerObject> TnxAbstractServerObject::Find(
    const TnxAbstractSession* session, TnxBaseID id) {
  auto object = HandleTable::Instance().Find<TnxAbstractServerObject>(id, session);
  if (object == nullptr || object->Ended()) return nullptr;
  return std::static_pointer_cast<TnxExtendableServerObject>(std::move(object));
}

std::shared_ptr<TnxAbstractServerObject> TnxAbstractServerObject::FindByIDs(TnxSessionID session,
                                                                            TnxBaseID id) {
  std::shared_ptr<TnxAbstractSession> owner;
  if (session != 0 && TnxAbstractSession::LookupByID(session, owner) != ErrorCode::kSuccess)
    return nullptr;
  return Find(owner.get(), id);
}

int32_t TnxAbstractServerObject::MinVersion() const {
  return session_ == nullptr ? GetThreadPeerVersion() : session_->MinVersion();
}

ErrorCode TnxAbstractServerObject::asoConvertException() const noexcept {
  return nxConvertException(this, engine_ == nullptr ? nullptr : engine_->EventLog(), MinVersion());
}

void TnxAbstractServerObject::FillExceptionData(InxExceptionDataContainer& data) const {
  data.AddBoolean("Destroying", Ended());
}

}  // namespace nx
