#include "engine/server/session/database_services.h"

namespace nx {

DatabaseServices& DatabaseServices::Instance() {
  static DatabaseServices services;
  return services;
}

}  // namespace nx
