/*
 * Translates the words of a search text into query parameters, and a filter back into such a word.
 * learn() collects the slugs and ids of the categories, tags and authors of patches. parse() needs
 * them to turn a slug into an id, and termFor() to do the reverse, so both know only what was
 * learned before.
 */
#include "sharing/search_terms.h"

using namespace presetgarden;

namespace {

template <typename Value> struct Term {
    QLatin1String prefix;
    std::optional<Value> QueryParams::*member;
};

// The row is the TagType.
constexpr Term<IdList> filters[] = {
    {QLatin1String("category:"), &QueryParams::categories},
    {QLatin1String("author:"),   &QueryParams::author    },
    {QLatin1String("tag:"),      &QueryParams::tags      },
};

constexpr Term<Timestamp> limits[] = {
    {QLatin1String("before:"), &QueryParams::before},
    {QLatin1String("after:"),  &QueryParams::after },
};

} // namespace

void SearchTerms::learn(const Patch &patch)
{
    for (const TaxonomyInline &category : patch.categories)
        learn(TT_CATEGORY, category);
    for (const TaxonomyInline &tag : patch.tags)
        learn(TT_TAG, tag);
    learn(TT_AUTHOR, patch.author);
}

void SearchTerms::learn(TagType type, const TaxonomyInline &entry)
{
    if (entry.slug.isEmpty()) // the service's entry was incomplete
        return;
    // A later slug for the same id replaces the one that termFor() shows, while the earlier slug
    // still leads to the id.
    m_known[type].slugs[entry.id] = entry.slug;
    m_known[type].ids[entry.slug] = entry.id;
}

QueryParams SearchTerms::parse(const QString &text) const
{
    QueryParams params;
    QStringList plain;
    const QStringList words = text.split(' ');
    for (const QString &word : words)
        plain += readWord(word, params);
    // Removes what readWord() used up, along with the empty words between double spaces. If "pad"
    // is known as tag 4, "warm tag:pad bass" gives the tag 4 and the search "warm bass".
    plain.removeAll({});
    if (!plain.isEmpty())
        params.search = plain.join(' ');
    return params;
}

QString SearchTerms::readWord(const QString &word, QueryParams &params) const
{
    for (const auto &[prefix, member] : limits) {
        if (word.startsWith(prefix)) {
            // The word is used up even if its date cannot be read. Of several words with the same
            // prefix the last one counts.
            params.*member = parseTimestamp(word.mid(prefix.size()).toLatin1());
            return {};
        }
    }
    for (const TagType type : {TT_CATEGORY, TT_AUTHOR, TT_TAG}) {
        const auto &[prefix, member] = filters[type];
        if (!word.startsWith(prefix))
            continue;
        const QString slug = word.mid(prefix.size());
        // An unknown slug is searched for as plain text without its prefix: "tag:pad" becomes
        // "pad".
        if (!m_known[type].ids.contains(slug))
            return slug;
        // Words of the same kind add up: two known tags give a list of two ids.
        params.*member = (params.*member).value_or(IdList()) << m_known[type].ids[slug];
        return {};
    }
    return word;
}

QueryParams SearchTerms::filterFor(TagType type, qint32 id)
{
    QueryParams params;
    // Plain text has no row in the table, so it must be ruled out before the type is used as an
    // index. The parameters then stay empty.
    if (type != TT_PLAIN_TEXT)
        params.*filters[type].member = IdList{id};
    return params;
}

QString SearchTerms::termFor(TagType type, qint32 id) const
{
    if (type == TT_PLAIN_TEXT || !m_known[type].slugs.contains(id))
        return {};
    return filters[type].prefix + m_known[type].slugs[id];
}
