#pragma once

#include <functional>

class QLineEdit;
class QObject;
class QWidget;

// What the user is entering is no undo step yet: typed text is not in the document, and a stepped
// value is only a preview. This makes steps of it, wherever the focus is: a list, a dialog or
// another program may have taken it from the open editor.
void finishEditing();
// The same before somebody else changes the preset. The user types on, so the editors stay open.
// Who leaves the description alone leaves its editor alone, too: writing it can take minutes.
void takeOverTyping(bool changesDescription = true);

// `finish` takes over what was entered, if there is anything. It is called while `editor` lives.
// `takeOver` does so for takeOverTyping(); without it, `finish` does.
void onFinishEditing(QObject *editor, const std::function<void()> &finish,
                     const std::function<void(bool changesDescription)> &takeOver = {});

// When somebody else removes a cell, and this editor of it with the cell, the next keys are lost.
// In the view they would remove or change what is there now. After a change of the user, they are
// for the view. Undo and redo are for the preset while nothing was typed.
void guardTyping(QWidget *editor);
// Where the user types; null for an editor without text.
QLineEdit *lineEditOf(QWidget &editor);
// Whether somebody has typed text, clicked into one, or opened an editor, a moment ago. What opens
// now would get the next keys.
bool isTyping();
