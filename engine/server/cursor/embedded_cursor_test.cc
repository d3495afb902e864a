#include "engine/server/cursor/cursor_testing.h"

namespace nx {
namespace {

// Not owned.
std::shared_ptr<TnxBaseServerEngine> Itself(TnxServerEngine& engine) {
  return {std::shared_ptr<void>(), &engine};
}

INSTANTIATE_TEST_SUITE_P(Embedded, CursorOfAnyEngine,
                         testing::Values(ClientsEngine{"itself", Itself}));

}  // namespace
}  // namespace nx
