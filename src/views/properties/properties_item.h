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

    virtual const IParam *param() const { return nullptr; } // of a mapping: what it drives
    virtual const MidiMappings::param_info_t *mapping() const { return nullptr; }
    // What a cell shows (Qt::DisplayRole), edits (EditRole) and tells about itself (ToolTipRole).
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

// The root, which holds the titles of the columns.
class HeaderItem final : public IPropertiesItem
{
public:
    QVariant data(const pipe_t &pipe, int column, int role) const override;
};

class ParamItem final : public IPropertiesItem
{
public:
    explicit ParamItem(const IParam &param) : m_param(param) {}

    const IParam *param() const override { return &m_param; }
    QVariant data(const pipe_t &pipe, int column, int role) const override;

private:
    const IParam &m_param;
};

// A control that drives the parameter of the row above.
class MappingItem final : public IPropertiesItem
{
public:
    MappingItem(const MidiMappings::param_info_t &mapping, const IPipeNameProvider &names)
        : m_mapping(mapping), m_names(names)
    {}

    const IParam *param() const override { return parent()->param(); }
    const MidiMappings::param_info_t *mapping() const override { return &m_mapping; }
    void setMapping(const MidiMappings::param_info_t &mapping) { m_mapping = mapping; }
    QVariant data(const pipe_t &pipe, int column, int role) const override;

private:
    MidiMappings::param_info_t m_mapping;
    const IPipeNameProvider &m_names;
};
