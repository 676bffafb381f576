#include "base/editor_window.h"

#include <QPointer>
#include <QWidget>

namespace {

QPointer<QWidget> editorWindow;
bool pipeDragActive = false;
bool tooltipsShown = true;

} // namespace

QWidget *getEditorWnd() { return editorWindow; }

void setEditorWnd(QWidget *window) { editorWindow = window; }

bool isPipeDragActive() { return pipeDragActive; }

void setPipeDragActive(bool active) { pipeDragActive = active; }

bool showTooltipsEnabled() { return tooltipsShown; }

void setShowTooltips(bool show) { tooltipsShown = show; }
