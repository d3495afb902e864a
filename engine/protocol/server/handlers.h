#pragma once

#include <memory>

#include "engine/interface/server_object.h"
#include "engine/protocol/server/dispatcher.h"

// What the server does for each message. A file of handlers for each header of messages.

namespace nx::message {

void AddCommonHandlers(Dispatcher& dispatcher);
void AddSessionHandlers(Dispatcher& dispatcher);
void AddDatabaseHandlers(Dispatcher& dispatcher);
void AddStatementHandlers(Dispatcher& dispatcher);
void AddTransactionHandlers(Dispatcher& dispatcher);
void AddTaskHandlers(Dispatcher& dispatcher);
// The six messages that ask for an instance.
void AddInstanceHandlers(Dispatcher& dispatcher);
void AddCursorHandlers(Dispatcher& dispatcher);
void AddRecordHandlers(Dispatcher& dispatcher);
void AddBlobHandlers(Dispatcher& dispatcher);

// All of them.
void AddHandlers(Dispatcher& dispatcher);

// The ID of an object that a handler has made; 0 where it has made none.
Handle IdOf(const std::shared_ptr<TnxAbstractServerObject>& made);

}  // namespace nx::message
