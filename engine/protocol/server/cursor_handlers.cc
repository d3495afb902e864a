#include "engine/interface/abstract_cursor.h"
#include "engine/interface/abstract_session.h"
#include "engine/interface/abstract_task_info.h"
#include "engine/protocol/message/cursor_messages.h"
#include "engine/protocol/server/handlers.h"

namespace nx::message {

using enum ErrorCode;
using Cursor = TnxAbstractCursor;

void AddCursorHandlers(Dispatcher& d) {
  d.Add(+[](Cursor& c, SetToBegin&) { return c.SetToBegin(); });
  d.Add(+[](Cursor& c, SetToEnd&) { return c.SetToEnd(); });
  d.Add(+[](Cursor& c, SetToCursor& m) {
    std::shared_ptr<Cursor> source;
    const ErrorCode found = Cursor::LookupByID(c.asoSession()->ID(), m.cursor, source);
    return found == kSuccess ? c.SetToCursor(*source) : found;
  });
  d.Add(+[](Cursor& c, SetToFilter& m) {
    return c.SetToFilter(m.filter.received.get(), nullptr, m.forward);
  });
  d.Add(+[](Cursor& c, RecNoGet& m) { return c.RecNoGet(m.number, m.flip_order); });
  d.Add(+[](Cursor& c, RecNoSet& m) { return c.RecNoSet(m.number, m.flip_order); });

  d.Add(+[](Cursor& c, SwitchToIndex& m) {
    const ErrorCode code = c.SwitchToIndex(m.name, m.number, m.stay_on_record);
    return code == kSuccess ? c.GetIndexID(m.index) : code;
  });
  d.Add(+[](Cursor& c, GetIndexID& m) { return c.GetIndexID(m.number); });

  d.Add(+[](Cursor& c, FilterAddCustom& m) { return c.FilterAddCustom(*m.filter.received, m.id); });
  d.Add(+[](Cursor& c, FilterSetTimeout& m) { return c.FilterSetTimeout(m.timeout); });
  d.Add(+[](Cursor& c, FilterActivate& m) { return c.FilterActivate(m.id); });
  d.Add(+[](Cursor& c, FilterDeactivate& m) { return c.FilterDeactivate(m.id); });
  d.Add(+[](Cursor& c, FilterRemove& m) { return c.FilterRemove(m.id); });
  d.Add(+[](Cursor& c, KeyFilterAddCustom& m) {
    return c.KeyFilterAddCustom(*m.filter.received, m.id);
  });
  d.Add(+[](Cursor& c, KeyFilterActivate& m) { return c.KeyFilterActivate(m.id); });
  d.Add(+[](Cursor& c, KeyFilterDeactivate& m) { return c.KeyFilterDeactivate(m.id); });
  d.Add(+[](Cursor& c, KeyFilterRemove& m) { return c.KeyFilterRemove(m.id); });

  d.Add(+[](Cursor& c, RecordIsLocked& m) { return c.RecordIsLocked(m.lock, m.present); });
  d.Add(+[](Cursor& c, RecordLockRelease& m) { return c.RecordLockRelease(m.all_locks); });
  d.Add(+[](Cursor& c, TableIsLocked& m) { return c.TableIsLocked(m.lock, m.present); });
  d.Add(+[](Cursor& c, TableLockAcquire& m) { return c.TableLockAcquire(m.lock); });
  d.Add(+[](Cursor& c, TableLockRelease& m) { return c.TableLockRelease(m.lock, m.all_locks); });

  d.Add(
      +[](Cursor& c, GetRecordCount& m) { return c.GetRecordCount(m.count, /*estimate=*/false); });
  d.Add(+[](Cursor& c, GetRecordCountEx& m) {
    return c.GetRecordCountEx(m.option, m.count, m.estimate);
  });
  d.Add(+[](Cursor& c, GetRecordCountAsync& m) {
    std::shared_ptr<TnxAbstractTaskInfo> task;
    const ErrorCode code = c.GetRecordCountAsync(task);
    m.task = IdOf(task);
    return code;
  });
  d.Add(+[](Cursor& c, GetRecordCountExAsync& m) {
    std::shared_ptr<TnxAbstractTaskInfo> task;
    const ErrorCode code = c.GetRecordCountExAsync(m.option, task);
    m.task = IdOf(task);
    return code;
  });

  d.Add(+[](Cursor& c, AutoIncGet& m) { return c.AutoIncGet(m.value); });
  d.Add(+[](Cursor& c, AutoIncSet& m) { return c.AutoIncSet(m.value); });
  d.Add(+[](Cursor& c, Duplicate& m) {
    std::shared_ptr<Cursor> made;
    ErrorCode code = c.Duplicate(m.mode, made);
    if (code != kSuccess) return code;
    Opened<Cursor> duplicate(made);
    code = duplicate->GetIndexID(m.index);
    if (code == kSuccess) m.cursor = duplicate.Release()->ID();
    return code;
  });
  d.Add(+[](Cursor& c, ChangePassword& m) { return c.ChangePassword(m.password); });
}

}  // namespace nx::message
