#pragma once

#include "workbench/unsaved_work.h"

#include <optional>

class QWidget;

// The part of the work that the user wants to save; the rest may go. No answer: all must stay.
// `proposal` is what Enter saves; when that is nothing, Enter discards.
std::optional<UnsavedWork> askToSave(const UnsavedWork &work, const UnsavedWork &proposal,
                                     int currentPreset, QWidget *parent);
