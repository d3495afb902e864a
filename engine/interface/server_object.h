#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/service/login.h"
#include "engine/base/stream/exception_data.h"

namespace nx {

class TnxAbstractSession;
class TnxBaseServerEngine;
class TnxExtendableServerObject;

using TnxBaseID = Handle;

// The children of an object end in this order.
enum class ObjectKind : uint8_t {
  kTaskInfo,
  kStatement,
  kCursor,
  kDatabase,
  kTransContext,
  kSession,
  kTable,
  kFolder,
};

// Something that lives in an engine, from a session to a cursor: its birth, its ID and its end.
// docs/design/server.md tells the whole story.
//
// Made by Make, and held by its parent until it ends: letting go of it closes nothing (see Owned).
// It holds its parent in turn. Whoever calls an object holds it for the length of the call, and its
// engine is there as long.
class TnxAbstractServerObject : public InxExceptionData,
                                public std::enable_shared_from_this<TnxAbstractServerObject> {
 public:
  // All steps of a birth: the constructor, which only keeps what it is given; Open; monitors and
  // extenders, which may refuse; the parent's list. When one of them throws, the object ends. A
  // parent that has ended refuses with kInvalidHandle.
  template <typename T, typename... Arguments>
  static std::shared_ptr<T> Make(Arguments&&... arguments) {
    auto object = std::make_shared<T>(std::forward<Arguments>(arguments)...);
    static_cast<TnxAbstractServerObject&>(*object).Begin();
    return object;
  }
  TnxAbstractServerObject(const TnxAbstractServerObject&) = delete;
  TnxAbstractServerObject& operator=(const TnxAbstractServerObject&) = delete;
  // Only frees memory, on the thread that lets go last.
  virtual ~TnxAbstractServerObject() = default;

  // For the thread that is in the object's session, or has the object to itself. Waits for no
  // client and can't be called off. A second call returns at once, maybe before the first is done.
  void End() noexcept;
  [[nodiscard]] bool Ended() const { return ended_.load(std::memory_order_relaxed); }
  // How a client gives the object back; kSystemReentered for one that has ended.
  virtual ErrorCode Close();
  // The same for a caller who doesn't look at the answer. A cancel must not keep the object open,
  // with its locks, so the cancel refuses the session's next call in place of this one.
  ErrorCode CloseDespiteCancel();

  // Given out at the first call; an object that has ended without one has 0. Any thread.
  [[nodiscard]] TnxBaseID ID() const;
  // The living object with that ID in the session, or null. A session itself is in none.
  static std::shared_ptr<TnxExtendableServerObject> Find(const TnxAbstractSession* session,
                                                         TnxBaseID id);
  // kInvalidHandle, and null, unless the ID names a living T of that session.
  template <typename T>
  static ErrorCode LookupByID(TnxSessionID session, TnxBaseID id, std::shared_ptr<T>& object) {
    object = std::dynamic_pointer_cast<T>(FindByIDs(session, id));
    return object == nullptr ? ErrorCode::kInvalidHandle : ErrorCode::kSuccess;
  }

  [[nodiscard]] ObjectKind Kind() const { return kind_; }
  [[nodiscard]] TnxExtendableServerObject* Parent() const { return parent_; }
  // Null for sessions themselves, folders and tables.
  [[nodiscard]] TnxAbstractSession* asoSession() const { return session_; }
  // Null for a table that stands alone.
  [[nodiscard]] TnxBaseServerEngine* asoServerEngine() const { return engine_; }
  // The newest version that both the engine and the object's client understand.
  [[nodiscard]] virtual int32_t MinVersion() const;

  // The code of the exception that is being handled, with this object as its source.
  ErrorCode asoConvertException() const noexcept;
  void FillExceptionData(InxExceptionDataContainer& data) const override;

 protected:
  // An object with a parent belongs to the parent's engine. One without can be given an engine.
  TnxAbstractServerObject(ObjectKind kind, TnxExtendableServerObject* parent,
                          TnxBaseServerEngine* engine = nullptr);
  // For constructors: the object doesn't end with its parent; its maker sees to its end.
  void LeaveUnlisted() { listed_ = false; }

  // Takes what the object needs, and may throw.
  virtual void Open() {}
  // Gives back what Open and later calls took, also where Open got only half way.
  virtual void DoEnd() noexcept {}
  // Called last, when monitors and extenders know that the object has ended. From then on the
  // engine may be gone.
  virtual void AfterEnd() noexcept {}
  // Ends the children, and refuses new ones from then on. End calls this before DoEnd.
  virtual void EndChildren() noexcept;
  // For the data of exceptions.
  static std::string_view HowMany(size_t count) {
    return count == 0 ? "None" : count == 1 ? "One" : "Multiple";
  }

  // Guards the list of children and a few fields of descendants. Nothing is called under it.
  mutable std::mutex mutex_;

 private:
  friend class TnxExtendableServerObject;

  // The living children, the oldest first. Only for ending them, since other threads may end them
  // at any time.
  [[nodiscard]] std::vector<std::shared_ptr<TnxAbstractServerObject>> Children() const;

  // Tell monitors and extenders.
  virtual void AnnounceBirth() = 0;
  virtual void AnnounceEnd() noexcept = 0;
  virtual void DropExtenders() noexcept = 0;

  static std::shared_ptr<TnxAbstractServerObject> FindByIDs(TnxSessionID session, TnxBaseID id);
  void Begin();
  void Adopt(TnxAbstractServerObject& child);
  void Disown(TnxAbstractServerObject& child);

  const ObjectKind kind_;
  bool listed_ = true;
  bool counted_ = false;
  std::atomic<bool> childless_ = false;  // set under mutex_
  std::atomic<bool> ended_ = false;
  mutable TnxBaseID id_ = 0;  // guarded by mutex_
  TnxExtendableServerObject* const parent_;
  const std::shared_ptr<TnxAbstractServerObject> parent_hold_;
  TnxAbstractSession* const session_;
  TnxBaseServerEngine* const engine_;

  std::shared_ptr<TnxAbstractServerObject> youngest_child_;  // guarded by mutex_
  std::shared_ptr<TnxAbstractServerObject> older_;  // like younger_, guarded by the parent's mutex_
  TnxAbstractServerObject* younger_ = nullptr;
};

// An object that the engine uses for itself, and that ends with this handle at the latest.
template <typename T, auto kEnd = &TnxAbstractServerObject::End>
class Owned {
 public:
  Owned() = default;
  Owned(std::shared_ptr<T> object) : object_(std::move(object)) {}  // NOLINT: takes it over
  Owned(Owned&& other) noexcept = default;
  Owned& operator=(Owned other) noexcept {
    object_.swap(other.object_);
    return *this;
  }
  ~Owned() {
    if (object_ != nullptr) IgnoreFailure([this] { (void)(object_.get()->*kEnd)(); });
  }

  T& operator*() const { return *object_; }
  T* operator->() const { return object_.get(); }
  [[nodiscard]] T* get() const { return object_.get(); }
  explicit operator bool() const { return object_ != nullptr; }
  // Gives up the object without ending it.
  [[nodiscard]] std::shared_ptr<T> Release() { return std::move(object_); }

 private:
  std::shared_ptr<T> object_;
};

// An object that is used from outside its session, as hosts do. Others may kick the session at any
// time, so the object is closed inside it.
template <typename T>
using Opened = Owned<T, &TnxAbstractServerObject::CloseDespiteCancel>;

}  // namespace nx
