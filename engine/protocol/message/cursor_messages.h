#pragma once

// Where a cursor stands, the order and the filters it reads by, its locks, and how much it sees.

#include "engine/dictionary/filter/filter_descriptor.h"
#include "engine/interface/cursor_types.h"
#include "engine/protocol/message/common_messages.h"
#include "engine/protocol/message/descriptors.h"
#include "engine/protocol/message/enumerations.h"

namespace nx::message {

// A flag that peers send with all bits set.
inline constexpr uint8_t kAllBits = 0xFF;

// What the messages without arguments share.
struct ToCursor {
  void Request(Fields& f) { f.Target(); }
};

// Positions

struct SetToBegin : ToCursor {
  static constexpr Form kForms[] = {{0x301, "CursorSetToBegin", kCursor, kPacked}};
};
struct SetToEnd : ToCursor {
  static constexpr Form kForms[] = {{0x303, "CursorSetToEnd", kCursor, kPacked}};
};

struct SetToCursor {
  static constexpr Form kForms[] = {{0x302, "CursorSetToCursor", kCursor, kPacked}};
  Handle cursor = 0;

  void Request(Fields& f) {
    f.Target();
    f.Id("SourceID", cursor);
  }
};

struct SetToFilter {
  static constexpr Form kForms[] = {{0x304, "CursorSetToFilter", kCursor, kPacked}};
  Carried<TnxBaseFilterDescriptor> filter{};
  bool forward = true;

  void Request(Fields& f) {
    f.Target();
    Carry(f, filter);
    if (f.Has(kAnything)) f.Flag("", forward);
  }
};

struct RecNoGet {
  static constexpr Form kForms[] = {{0x316, "CursorRecNoGet", kCursor, kPacked}};
  bool flip_order = false;
  uint32_t number = 0;

  void Request(Fields& f) {
    f.Target();
    f.Flag("", flip_order, kAllBits);
  }
  void Reply(Fields& f) { f.Number("RecNo", number); }
};

struct RecNoSet {
  static constexpr Form kForms[] = {{0x317, "CursorRecNoSet", kCursor, kPacked}};
  uint32_t number = 0;
  bool flip_order = false;

  void Request(Fields& f) {
    f.Target();
    f.Number("RecNo", number);
    f.Flag("", flip_order, kAllBits);
  }
};

// The index

struct SwitchToIndex {
  static constexpr Form kForms[] = {{0x378, "CursorSwitchToIndex3", kCursor, kTagged, kTagged},
                                    {0x371, "CursorSwitchToIndex", kCursor, kPacked, kPacked}};
  std::string_view name{};
  int32_t number = 0;
  bool stay_on_record = false;
  int32_t index = 0;  // the index that the cursor has now

  void Request(Fields& f) {
    f.Target();
    f.Text("IndexName", name);
    f.Number("IndexID", number);
    f.Flag("PosnOnRec", stay_on_record);
  }
  void Reply(Fields& f) {
    if (!f.Tagged() || !f.Failed()) f.Number("IndexID", index);
  }
};

struct GetIndexID : ToCursor {
  static constexpr Form kForms[] = {{0x372, "CursorGetIndexID", kCursor, kPacked}};
  int32_t number = 0;

  void Reply(Fields& f) { f.Number("IndexID", number); }
};

// Filters on records, and on the keys of the index

struct FilterAddCustom {
  static constexpr Form kForms[] = {{0x361, "CursorFilterAddCustom", kCursor, kPacked}};
  Carried<TnxBaseFilterDescriptor> filter{};
  Handle id = 0;

  void Request(Fields& f) {
    f.Target();
    Carry(f, filter);
  }
  void Reply(Fields& f) { f.Id("FilterID", id); }
};

struct KeyFilterAddCustom {
  static constexpr Form kForms[] = {{0x36A, "CursorKeyFilterAddCustom", kCursor, kPacked}};
  Carried<TnxBaseFilterDescriptor> filter{};
  Handle id = 0;

  void Request(Fields& f) {
    f.Target();
    Carry(f, filter);
  }
  void Reply(Fields& f) { f.Id("KeyFltrID", id); }
};

struct FilterSetTimeout {
  static constexpr Form kForms[] = {{0x362, "CursorFilterSetTimeout", kCursor, kPacked}};
  uint32_t timeout = 0;

  void Request(Fields& f) {
    f.Target();
    f.Number("Timeout", timeout);
  }
};

struct ToFilter {
  Handle id = 0;

  void Request(Fields& f) {
    f.Target();
    f.Id("FilterID", id);
  }
};
struct FilterActivate : ToFilter {
  static constexpr Form kForms[] = {{0x363, "CursorFilterActivate", kCursor, kPacked}};
};
struct FilterDeactivate : ToFilter {
  static constexpr Form kForms[] = {{0x364, "CursorFilterDeactivate", kCursor, kPacked}};
};
struct FilterRemove : ToFilter {
  static constexpr Form kForms[] = {{0x365, "CursorFilterRemove", kCursor, kPacked}};
};

struct ToKeyFilter {
  Handle id = 0;

  void Request(Fields& f) {
    f.Target();
    f.Id("KeyFltrID", id);
  }
};
struct KeyFilterActivate : ToKeyFilter {
  static constexpr Form kForms[] = {{0x36B, "CursorKeyFilterActivate", kCursor, kPacked}};
};
struct KeyFilterDeactivate : ToKeyFilter {
  static constexpr Form kForms[] = {{0x36C, "CursorKeyFilterDeactivate", kCursor, kPacked}};
};
struct KeyFilterRemove : ToKeyFilter {
  static constexpr Form kForms[] = {{0x36D, "CursorKeyFilterRemove", kCursor, kPacked}};
};

// Locks

struct AboutLock {
  TnxLockType lock{};
  TnxLockPresent present{};

  void Request(Fields& f) {
    f.Target();
    f.Choice("LockType", lock, kLockTypes);
  }
  void Reply(Fields& f) { f.Choice("LockPrsnt", present, kLocksPresent); }
};
struct RecordIsLocked : AboutLock {
  static constexpr Form kForms[] = {{0x341, "CursorRecordIsLocked", kCursor, kPacked}};
};
struct TableIsLocked : AboutLock {
  static constexpr Form kForms[] = {{0x3B1, "CursorTableIsLocked", kCursor, kPacked}};
};

struct RecordLockRelease {
  static constexpr Form kForms[] = {{0x342, "CursorRecordLockRelease", kCursor, kPacked}};
  bool all_locks = false;

  void Request(Fields& f) {
    f.Target();
    f.Flag("AllLocks", all_locks);
  }
};

struct TableLockAcquire {
  static constexpr Form kForms[] = {{0x3B2, "CursorTableLockAcquire", kCursor, kPacked}};
  TnxLockType lock{};

  void Request(Fields& f) {
    f.Target();
    f.Choice("LockType", lock, kLockTypes);
  }
};

struct TableLockRelease {
  static constexpr Form kForms[] = {{0x3B3, "CursorTableLockRelease", kCursor, kPacked}};
  TnxLockType lock{};
  bool all_locks = false;

  void Request(Fields& f) {
    f.Target();
    f.Choice("LockType", lock, kLockTypes);
    f.Flag("AllLocks", all_locks);
  }
};

// Counts

struct GetRecordCount : ToCursor {
  static constexpr Form kForms[] = {{0x3D1, "CursorGetRecordCount", kCursor, kPacked}};
  uint32_t count = 0;

  void Reply(Fields& f) { f.Number("RecCount", count); }
};

// The upper bit of the option asks for an estimate.
struct GetRecordCountEx {
  static constexpr Form kForms[] = {{0x3D3, "CursorGetRecordCountEx", kCursor, kPacked}};
  TnxRecordCountOption option{};
  bool estimate = false;
  uint32_t count = 0;

  void Request(Fields& f) {
    constexpr uint8_t kEstimate = 0x80;
    f.Target();
    auto both = static_cast<uint8_t>(static_cast<uint8_t>(option) | (estimate ? kEstimate : 0));
    f.Number("", both);
    const size_t number = both & ~kEstimate;
    if (number >= std::size(kRecordCounts)) throw EnxBaseException(ErrorCode::kInvalidParameter);
    option = static_cast<TnxRecordCountOption>(number);
    estimate = (both & kEstimate) != 0;
    f.Note("Option", kRecordCounts[number]);
    f.Note("Estimate", estimate ? "True" : "False");
  }
  void Reply(Fields& f) { f.Number("RecCount", count); }
};

struct GetRecordCountAsync : ToCursor {
  static constexpr Form kForms[] = {{0x3D2, "CursorGetRecordCountAsync", kCursor, kPacked}};
  Handle task = 0;

  void Reply(Fields& f) { f.Id("TaskID", task); }
};

struct GetRecordCountExAsync {
  static constexpr Form kForms[] = {{0x3D4, "CursorGetRecordCountExAsync", kCursor, kPacked}};
  TnxRecordCountOption option{};
  Handle task = 0;

  void Request(Fields& f) {
    f.Target();
    f.Choice("", option, kRecordCounts);
  }
  void Reply(Fields& f) { f.Id("TaskID", task); }
};

// The rest

struct AutoIncGet : ToCursor {
  static constexpr Form kForms[] = {{0x351, "CursorAutoIncGet", kCursor, kPacked}};
  uint32_t value = 0;

  void Reply(Fields& f) { f.Number("AutoInc", value); }
};

struct AutoIncSet {
  static constexpr Form kForms[] = {{0x352, "CursorAutoIncSet", kCursor, kPacked}};
  uint32_t value = 0;

  void Request(Fields& f) {
    f.Target();
    f.Number("AutoInc", value);
  }
};

struct Duplicate {
  static constexpr Form kForms[] = {{0x3C1, "CursorDuplicate", kCursor, kPacked}};
  TnxOpenMode mode{};
  Handle cursor = 0;
  int32_t index = 0;

  void Request(Fields& f) {
    f.Target();
    f.Choice("OpenMode", mode, kOpenModes);
  }
  void Reply(Fields& f) {
    f.Id("NewCurID", cursor);
    f.Number("IndexID", index);
  }
};

struct ChangePassword {
  static constexpr Form kForms[] = {{0x3C2, "CursorChangePassword", kCursor, kTagged}};
  std::string_view password{};

  void Request(Fields& f) {
    f.Target();
    f.Password(password);
  }
};

}  // namespace nx::message
