#pragma once

#include "sharing/formats.h"
#include "sharing/result_code.h"

#include <QMetaType>

// What the sharing service tells, as plain values. The service calls a preset a patch; the fields
// have the names of its JSON members.
namespace presetgarden {

// An entry of the lists of categories, platforms, states and licenses.
struct Taxonomy {
    qint32 id = 0;
    QString self, name, description, slug;
};

// A category, tag, platform, state or license inside a patch.
struct TaxonomyInline {
    qint32 id = 0;
    QString slug, name;
};

struct Author : TaxonomyInline {
};

struct File {
    qint32 id = 0;
    QString url;
    qint64 filesize = 0;
    QString filename;
};

// A preset as the service lists it.
struct Patch {
    qint32 id = 0;
    QString self, link;
    Timestamp created_at = 0, updated_at = 0; // -1: the service named no readable date
    QString slug, title, excerpt;
    qint64 comment_count = 0, view_count = 0, like_count = 0, download_count = 0;
    QVector<TaxonomyInline> categories, tags;
    TaxonomyInline platform, state;
    Author author;
    QString artwork; // its URL; may be empty
};

// The full record of a preset.
struct PatchExtended : Patch {
    QString content, code;
    QVector<File> files;
    QString preview_url, source_code_url, revision;
    TaxonomyInline license;
};

// The entries before the first one that cannot be read.
QVector<Taxonomy> parseTaxonomyPage(const QByteArray &body);
Answer<QVector<Patch>> parsePatchPage(const QByteArray &body);
// Takes from the body only what the listed patch does not have.
Answer<PatchExtended> parsePatchDetails(const QByteArray &body, const Patch &listed);
Answer<PatchExtended> parsePatchExtended(const QByteArray &body);

} // namespace presetgarden

Q_DECLARE_METATYPE(presetgarden::TaxonomyInline)
Q_DECLARE_METATYPE(presetgarden::Author)
Q_DECLARE_METATYPE(presetgarden::Patch)
Q_DECLARE_METATYPE(presetgarden::PatchExtended)
