#pragma once

#include "mcp-server/session_state.h"

// Tells the client when a resource that it has subscribed to has changed. From the first
// subscription on, a thread keeps a session at the editor and waits there for changes.

void subscribe(const QString &uri, SessionState &state); // a subscribable URI
void unsubscribe(const QString &uri, SessionState &state);

// Reads a subscribed resource again, and tells the client only if its content differs: the editor
// reports all resources as changed whenever one is.
void announceResourceIfChanged(const QString &uri, SessionState &state);

// Ends the session at the editor and waits for the thread. The state must not go before this.
void stopChangeFeed(SessionState &state);
