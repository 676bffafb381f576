#pragma once

#include "engine/midi_mappings.h"
#include "model/pipes/pipe_descriptor.h"

#include <memory>
#include <vector>

// A row of the properties table, which owns the rows below it.
class IPropertiesItem
{
public:
    virtual ~IPropertiesItem() = default;

    virtual const IParam *param() const { return nullptr; } // of a mapping: the one it drives
    virtual const MidiMappings::param_info_t *mapping() const { return nullptr; }
    // What the cell shows (Qt::DisplayRole), edits and tells as its tool tip.
    virtual QVariant data(const pipe_t &pipe, int column, int role) const = 0;

    void insertChild(int position, std::unique_ptr<IPropertiesItem> child);
    void prependChild(std::unique_ptr<IPropertiesItem> child) { insertChild(0, std::move(child)); }
    void appendChild(std::unique_ptr<IPropertiesItem> child)
    {
        insertChild(childCount(), std::move(child));
    }
    void removeChild(int row);
    IPropertiesItem *child(int row) const; // null outside the list
    int childCount() const { return static_cast<int>(m_children.size()); }
    IPropertiesItem *parent() const { return m_parent; }
    int row() const; // in the parent's list

private:
    std::vector<std::unique_ptr<IPropertiesItem>> m_children;
    IPropertiesItem *m_parent = nullptr;
};
