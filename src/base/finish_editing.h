#pragma once

// Closes the open editor of a list or table cell, as leaving the cell does. Until then its value is
// no undo step: a typed value is not in the document yet, and a stepped one is only a preview.
void finishEditing();
