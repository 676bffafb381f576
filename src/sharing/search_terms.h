#pragma once

#include "sharing/query_params.h"
#include "sharing/records.h"

#include <QHash>

#include <array>

// What a word in a preset's item stands for.
enum TagType { TT_CATEGORY, TT_AUTHOR, TT_TAG, TT_PLAIN_TEXT };
Q_DECLARE_METATYPE(TagType)

// The language of the search field: plain words, "category:", "author:" and "tag:" with a slug,
// "before:" and "after:" with a time. The service wants ids for slugs; those are learned from the
// presets that it has listed.
class SearchTerms
{
public:
    void learn(const presetgarden::Patch &patch);

    // An unknown slug counts as a plain word, an unreadable time not at all.
    presetgarden::QueryParams parse(const QString &text) const;
    static presetgarden::QueryParams filterFor(TagType type, qint32 id);
    QString termFor(TagType type, qint32 id) const; // "tag:ambient"; empty for an unknown id

private:
    struct Known {
        QHash<qint32, QString> slugs;
        QHash<QString, qint32> ids;
    };

    void learn(TagType type, const presetgarden::TaxonomyInline &entry);
    // Returns what is left of the word for the search text.
    QString readWord(const QString &word, presetgarden::QueryParams &params) const;

    std::array<Known, TT_PLAIN_TEXT> m_known;
};
