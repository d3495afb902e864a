#pragma once

namespace nx {

// Lets database proxies open the 25 tables that tell about tables, routines, locales and the
// server.
// "#META" lists them.
void RegisterSystemTables();

}  // namespace nx
