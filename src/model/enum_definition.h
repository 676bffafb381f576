#pragma once

#include <QString>

#include <memory>
#include <vector>

// Names for the values of a synthesizer parameter; the first entry that holds a value names it.
struct EnumDefinition {
    enum Kind { Point, Discrete, Continuous };
    struct Entry {
        int minimum, maximum;
        int kind;
        QString label;
    };
    std::vector<Entry> entries;
};
using EnumDefinitionPtr = std::shared_ptr<const EnumDefinition>;
