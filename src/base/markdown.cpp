/*
 * Runs the text through the Discount library, with the same flags for parsing and compiling.
 */
#include "base/markdown.h"

#include <memory>

extern "C" {
#include <mkdio.h>
}

QByteArray markdownToHtml(const QByteArray &markdown, TypedTags typedTags)
{
    const mkd_flag_t flags = typedTags == TypedTags::Shown ? MKD_NOHTML | MKD_NOIMAGE : 0;
    const std::unique_ptr<MMIOT, decltype(&mkd_cleanup)> document(
        mkd_string(markdown.constData(), markdown.size(), flags), mkd_cleanup);
    char *html = nullptr; // belongs to the document
    if (!document || !mkd_compile(document.get(), flags))
        return {};
    const int size = mkd_document(document.get(), &html);
    // QByteArray copies the bytes, which must happen before mkd_cleanup frees the document that
    // owns them.
    return size > 0 ? QByteArray(html, size) : QByteArray();
}
