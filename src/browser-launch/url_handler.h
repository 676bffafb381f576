#pragma once

class QUrl;

namespace zxbrowser {

// Qt's own way to open a URL, past the handler that installUrlHandler() has put in front of it.
bool openThroughQt(const QUrl &url);

} // namespace zxbrowser
