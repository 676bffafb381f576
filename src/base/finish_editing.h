#pragma once

// What is typed into a cell of a list or table is not in the document yet. This makes it the final
// edit, as leaving the cell does.
void finishEditing();
