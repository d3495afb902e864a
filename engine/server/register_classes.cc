#include "engine/server/register_classes.h"

#include "engine/dictionary/register_classes.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/storage/register_classes.h"

namespace nx {

void RegisterServerClasses() {
  RegisterDictionaryClasses();
  RegisterStorageClasses();
  DatabaseServices::Instance().make_cursor =
      [](TnxServerDatabase& database, std::unique_ptr<TableUse> use,
         uint32_t timeout) -> std::shared_ptr<TnxAbstractCursor> {
    return TnxServerTableCursor::OpenOn(database, std::move(use), timeout);
  };
}

}  // namespace nx
