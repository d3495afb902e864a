#include "engine/server/register_classes.h"

#include "engine/dictionary/register_classes.h"
#include "engine/storage/register_classes.h"

namespace nx {

void RegisterServerClasses() {
  RegisterDictionaryClasses();
  RegisterStorageClasses();
}

}  // namespace nx
