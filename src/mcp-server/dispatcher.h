#pragma once

#include "mcp-server/session_state.h"

// Answers the AI client on standard input and output, until its input ends.
void serveClient();

// Answers a request and passes over a notification. Runs again within itself while a tool waits
// for the answer to a question.
void dispatchMessage(const QJsonObject &message, SessionState &state);
