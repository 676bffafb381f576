#pragma once

#include <QUrl>

// Where pages and data files are found.

enum class HelpTopic { Start, PortNaming, Mapping, MidiMonitor, SharedPresets, AiTools, Account };

QUrl helpTopicUrl(HelpTopic topic);
// A page of the maker's web site; the path begins with a slash.
QUrl makerPageUrl(const QString &path);
// A file that is installed with the program, by its path in share/zentrix-editor.
QString shippedFile(const QString &path);
