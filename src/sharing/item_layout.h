#pragma once

#include "sharing/search_terms.h"

#include <QFont>
#include <QRectF>

// One word of the line under an item's title.
struct TagChip {
    TagType type;
    presetgarden::TaxonomyInline tag; // of a plain word only the name
    QString text = {};                // as it is drawn
    QRectF rect = {};
};

// Where the parts of a preset's item in the list are, from its top left corner. An item too narrow
// for texts has the thumbnail alone.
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

struct ItemFonts {
    ItemFonts();

    QFont title, text;
};

struct ItemPlace {
    int width;
    double scale;
    bool isFirst, isLast; // of the whole result
};

ItemLayout makeItemLayout(const presetgarden::Patch &patch, const QString &description,
                          const ItemPlace &place, const ItemFonts &fonts);
