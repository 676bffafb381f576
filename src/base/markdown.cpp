#include "base/markdown.h"

#include <memory>

extern "C" {
#include <mkdio.h>
}

QByteArray markdownToHtml(const QByteArray &markdown)
{
    constexpr auto defaultFlags = 0;
    const std::unique_ptr<MMIOT, decltype(&mkd_cleanup)> document(
        mkd_string(markdown.constData(), markdown.size(), defaultFlags), mkd_cleanup);
    char *html = nullptr; // belongs to the document
    if (!document || !mkd_compile(document.get(), defaultFlags))
        return {};
    const int size = mkd_document(document.get(), &html);
    return size > 0 ? QByteArray(html, size) : QByteArray();
}
