#pragma once

#include "workbench/unsaved_work.h"

#include <optional>

class QWidget;

// The part of the work that the user wants to save; the rest may go. No answer: all must stay.
std::optional<UnsavedWork> askToSave(const UnsavedWork &work, int currentPreset, bool isFromDevice,
                                     QWidget *parent);
