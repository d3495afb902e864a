#include "engine/server/register_classes.h"

#include <mutex>

#include "engine/base/service/component_classes.h"
#include "engine/dictionary/register_classes.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/integrity/ref_integrity_engine.h"
#include "engine/server/session/server_engine.h"
#include "engine/server/task/record_count.h"
#include "engine/server/task/table_tasks.h"
#include "engine/storage/register_classes.h"

namespace nx {

void RegisterServerClasses() {
  RegisterDictionaryClasses();
  RegisterStorageClasses();
  static std::once_flag once;
  std::call_once(once, [] {
    static constexpr auto kEngine = ComponentClassOf<TnxServerEngine>("TnxServerEngine");
    RegisterComponentClass(kEngine);
    DatabaseServices::Instance().make_cursor =
        [](TnxServerDatabase& database, std::unique_ptr<TableUse> use,
           uint32_t timeout) -> std::shared_ptr<TnxAbstractCursor> {
      return TnxServerTableCursor::OpenOn(database, std::move(use), timeout);
    };
    DatabaseServices::Instance().tasks = &TableTasks();
    CursorHooks::Instance().ref_integrity = CreateRefIntegrityEngine;
    CursorHooks::Instance().start_count = StartRecordCount;
  });
}

}  // namespace nx
