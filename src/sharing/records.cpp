/*
 * Turns the JSON of the service into plain records. The public functions parse the body, check its
 * outer shape and pass the objects on to readers that are overloaded by the type of the field. A
 * missing member or a wrong type refuses a patch, while an incomplete object inside the patch only
 * becomes an empty entry. Text that is no JSON and data of the wrong shape have different result
 * codes; a taxonomy page reports neither and returns the entries it could read.
 */
#include "sharing/records.h"

#include <jsoncons/json.hpp>

namespace presetgarden {

namespace {

using Json = jsoncons::json;

// The window would stall on thousands of items. Nobody asks for more patches at once.
constexpr std::size_t longestPage = 10;

// The parser limits the nesting, and keeps the first of two members with the same name.
Answer<Json> parse(const QByteArray &body)
{
    // The library reports bad text by an exception. It is turned into a result here, so callers
    // only have an Answer to check.
    try {
        return Json::parse(std::string_view(body.constData(), body.size()),
                           jsoncons::json_options().allow_comments(false));
    } catch (const std::exception &) {
        return failed(RESULT_INVALID_JSON);
    }
}

// Null where the member is missing, or the value is no object.
const Json &member(const Json &object, const char *name)
{
    // The null fails the type check of the readers, so a missing member needs no check of its own.
    // Only artwork and license accept it.
    return object.is_object() ? object.at_or_null(name) : Json::null();
}

// Each `read` tells whether the value has the type of its field.

template <std::integral Number> bool read(const Json &value, Number &number)
{
    if (value.is_double()) { // such as 12.0 or 1e3
        using Limits = std::numeric_limits<Number>;
        // The largest qint64 would round up to 2^63 as a double and no longer fit when cast back.
        // Above 2^53 a double cannot hold each whole number anyway.
        constexpr double highest = std::min<double>(Limits::max(), 1LL << 53);
        const double real = value.as_double();
        // Clamped first, because casting a double that is out of range is undefined. The
        // comparison then refuses what was changed: 1e3 gives 1000, 12.5 becomes 12 and differs,
        // and 3e9 for a qint32 becomes 2147483647 and differs.
        number = static_cast<Number>(std::clamp<double>(real, Limits::min(), highest));
        return number == real;
    }
    // Also refuses whole numbers outside the range of the field, such as 3000000000 for a qint32.
    if (!value.is<Number>())
        return false;
    number = value.as<Number>();
    return true;
}

bool read(const Json &value, QString &text)
{
    // A number with too many digits is kept as a string.
    if (!value.is_string() || value.tag() == jsoncons::semantic_tag::bigint ||
        value.tag() == jsoncons::semantic_tag::bigdec)
        return false;
    text = QString::fromUtf8(value.as_cstring());
    return true;
}

// Fails only when the value is no string. Text that is no date gives -1 and the patch is kept.
bool readTime(const Json &value, Timestamp &time)
{
    QString text;
    if (!read(value, text))
        return false;
    time = parseTimestamp(text.toUtf8()).value_or(-1);
    return true;
}

// An incomplete object inside a patch does not spoil the patch: it becomes an empty entry.

bool read(const Json &value, TaxonomyInline &entry)
{
    // Reading stops at the first member that fails, with the earlier ones already filled in. The
    // reset keeps an id without its slug from passing as an entry. An Author is read here too,
    // through its base.
    if (!read(member(value, "id"), entry.id) || !read(member(value, "slug"), entry.slug) ||
        !read(member(value, "name"), entry.name))
        entry = {};
    return value.is_object();
}

bool read(const Json &value, File &file)
{
    if (!read(member(value, "id"), file.id) || !read(member(value, "url"), file.url) ||
        !read(member(value, "filesize"), file.filesize) ||
        !read(member(value, "filename"), file.filename))
        file = {};
    return value.is_object();
}

template <typename Entry> bool read(const Json &value, QVector<Entry> &entries)
{
    if (!value.is_array())
        return false;
    for (const Json &element : value.array_range()) {
        entries += Entry();
        // The result is ignored on purpose of the rule above: an element that cannot be read stays
        // as an empty entry, so [7, {...}] gives two entries.
        read(element, entries.last());
    }
    return true;
}

bool readArtwork(const Json &value, QString &url)
{
    // A null artwork leaves the URL empty and is accepted, as is an object without a readable URL.
    // Any other type refuses the patch.
    read(member(value, "url"), url);
    return value.is_null() || value.is_object();
}

bool parseTaxonomy(const Json &object, Taxonomy &entry)
{
    const auto has = [&](const char *name, auto &field) {
        return read(member(object, name), field);
    };
    return has("id", entry.id) && has("self", entry.self) && has("name", entry.name) &&
           has("description", entry.description) && has("slug", entry.slug);
}

bool parsePatch(const Json &object, Patch &patch)
{
    const auto has = [&](const char *name, auto &field) {
        return read(member(object, name), field);
    };
    // The chain ends at the first field that fails and leaves the patch partly filled, so callers
    // must discard it when this returns false.
    return has("id", patch.id) && has("self", patch.self) && has("link", patch.link) &&
           readTime(member(object, "created_at"), patch.created_at) &&
           readTime(member(object, "updated_at"), patch.updated_at) && has("slug", patch.slug) &&
           has("title", patch.title) && has("excerpt", patch.excerpt) &&
           has("comment_count", patch.comment_count) && has("view_count", patch.view_count) &&
           has("like_count", patch.like_count) && has("download_count", patch.download_count) &&
           has("categories", patch.categories) && has("tags", patch.tags) &&
           has("platform", patch.platform) && has("state", patch.state) &&
           readArtwork(member(object, "artwork"), patch.artwork) && has("author", patch.author);
}

bool parseExtension(const Json &object, PatchExtended &patch)
{
    const auto has = [&](const char *name, auto &field) {
        return read(member(object, name), field);
    };
    // The license may be null or missing, as member() gives null for both. The other fields must
    // be present with the right type.
    return has("content", patch.content) && has("code", patch.code) && has("files", patch.files) &&
           has("preview_url", patch.preview_url) && has("source_code_url", patch.source_code_url) &&
           has("revision", patch.revision) &&
           (member(object, "license").is_null() || has("license", patch.license));
}

} // namespace

// With a broken third entry the first two are returned. An unreadable body gives the same empty
// list as a page without entries.
QVector<Taxonomy> parseTaxonomyPage(const QByteArray &body)
{
    const Answer<Json> page = parse(body);
    if (!page || !page->is_array())
        return {};
    QVector<Taxonomy> entries;
    for (const Json &element : page->array_range()) {
        Taxonomy entry;
        if (!parseTaxonomy(element, entry))
            break;
        entries += entry;
    }
    return entries;
}

Answer<QVector<Patch>> parsePatchPage(const QByteArray &body)
{
    const Answer<Json> page = parse(body);
    if (!page)
        return failed(page.error());
    // Checked before any element is read, so an overlong page costs no further work.
    if (!page->is_array() || page->size() > longestPage)
        return failed(RESULT_INVALID);
    QVector<Patch> patches;
    for (const Json &element : page->array_range()) {
        patches += Patch();
        // One faulty patch refuses the whole page. Query::fetchNext() then does not advance.
        if (!parsePatch(element, patches.last()))
            return failed(RESULT_INVALID);
    }
    return patches;
}

Answer<PatchExtended> parsePatchDetails(const QByteArray &body, const Patch &listed)
{
    const Answer<Json> object = parse(body);
    if (!object)
        return failed(object.error());
    PatchExtended patch;
    // Copies only the part that the list already has; the reader below fills in the rest from the
    // body.
    static_cast<Patch &>(patch) = listed;
    if (!parseExtension(*object, patch))
        return failed(RESULT_INVALID);
    return patch;
}

// Unlike parsePatchDetails(), this needs the listed and the extended fields together in one
// object.
Answer<PatchExtended> parsePatchExtended(const QByteArray &body)
{
    const Answer<Json> object = parse(body);
    if (!object)
        return failed(object.error());
    PatchExtended patch;
    if (!parsePatch(*object, patch) || !parseExtension(*object, patch))
        return failed(RESULT_INVALID);
    return patch;
}

} // namespace presetgarden
