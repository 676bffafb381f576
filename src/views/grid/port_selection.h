#pragma once

#include "model/document/document_services.h"

// Asks for another port, as DocumentServices::choosePort. Empty when the user cancels.
std::optional<int> choosePort(const DocumentServices::PortChoice &choice);
