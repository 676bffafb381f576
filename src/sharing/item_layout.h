#pragma once

#include "sharing/search_terms.h"

#include <QFont>
#include <QRectF>

// One word of the line under a card's title.
struct TagChip {
    TagType type;
    presetgarden::TaxonomyInline tag; // of a plain word only the name
    QString text = {};                // as it is drawn
    QRectF rect = {};
};

// Where the parts of a preset's card are, from its top left corner. A card too narrow for texts has
// the thumbnail alone.
struct ItemLayout {
    struct Text {
        QString text;
        QRectF rect;
    };

    const TagChip *chipAt(const QPointF &point) const; // one that can be clicked, or null

    QRectF imageRect;
    Text title, description, stats;
    std::vector<TagChip> chips;
    QSize sizeHint;
};

struct CardFonts {
    CardFonts();

    QFont title, text;
};

struct CardPlace {
    int width;
    double scale;
    bool isFirst, isLast; // of the whole result
};

ItemLayout layOutCard(const presetgarden::Patch &patch, const QString &description,
                      const CardPlace &place, const CardFonts &fonts);
