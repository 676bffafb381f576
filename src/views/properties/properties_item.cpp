/*
 * Makes the rows of the properties tree and the content of their cells. A row owns the rows below
 * it and keeps a plain pointer back to its parent, which insertChild sets; row() searches the
 * parent's list for its place, so insertions and removals leave no numbers to update. A parameter
 * row hands the question on to its IParam with the record it is given, while a mapping row builds
 * its text from its own copy of the mapping.
 */
#include "views/properties/properties_item.h"

#include "model/pipes/port_names.h"
#include "model/pipes/value_texts.h"
#include "views/properties/property_roles.h"

#include <algorithm>

using namespace property;

namespace {

// "USB LEAD Ch10 Scale"
QString controlText(const ParamMapping &mapping, const IPipeNameProvider &names)
{
    // Channels count from 0, so channel 9 reads Ch10.
    return QStringLiteral("%1 Ch%2 %3")
        .arg(mappedPortName(names, mapping.port()), QString::number(mapping.channel() + 1),
             optionLabel(options::mappingModes, mapping.mode()));
}

// "Note On C4 [0 ↔ 127]"
QString triggerText(const MidiMappings::param_info_t &info)
{
    // Caps only the upper end: 200 reads as 127.
    const auto shown = [](int value) { return std::min(value, 127); };
    const ParamMapping::Source source = info.mapping.source();
    const bool isNote = source == ParamMapping::NoteOn || source == ParamMapping::NoteOnAndOff;
    return QStringLiteral("%1 %2 [%3 ↔ %4]")
        .arg(source < options::mappingSources.size() ? options::mappingSources[source].token : "",
             isNote ? fullNoteText(shown(info.slot)) : QString::number(shown(info.slot)),
             QString::number(shown(info.mapping.low)), QString::number(shown(info.mapping.high)));
}

} // namespace

void IPropertiesItem::insertChild(int position, std::unique_ptr<IPropertiesItem> child)
{
    // Must come before the move, which leaves `child` null. The position may be 0 to childCount().
    child->m_parent = this;
    m_children.insert(m_children.begin() + position, std::move(child));
}

// Destroys the row with all below it. Unlike child(), it needs a row that exists.
void IPropertiesItem::removeChild(int row) { m_children.erase(m_children.begin() + row); }

IPropertiesItem *IPropertiesItem::child(int row) const
{
    return row >= 0 && row < childCount() ? m_children[row].get() : nullptr;
}

int IPropertiesItem::row() const
{
    if (!m_parent)
        return 0;
    const auto &siblings = m_parent->m_children;
    const auto self = std::ranges::find(siblings, this, &std::unique_ptr<IPropertiesItem>::get);
    return static_cast<int>(self - siblings.begin());
}

QVariant HeaderItem::data(const pipe_t &, int column, int) const
{
    constexpr const char *titles[] = {"Name", "Value", "Map"};
    // Without the check a column outside the three would read past the array.
    return column >= NameColumn && column <= MapColumn ? titles[column] : QVariant();
}

QVariant ParamItem::data(const pipe_t &pipe, int column, int role) const
{
    switch (role) {
    case Qt::DisplayRole:
        return column == NameColumn ? m_param.getName(pipe) : m_param.getDisplayValue(pipe);
    case Qt::EditRole:
        return column == NameColumn ? m_param.getName(pipe) : m_param.getEditValue(pipe);
    case Qt::ToolTipRole:
        return column == NameColumn ? m_param.getHeaderValue(pipe) : m_param.getToolTip(pipe);
    default:
        return {};
    }
}

QVariant MappingItem::data(const pipe_t &, int column, int role) const
{
    if (role != Qt::DisplayRole && role != Qt::ToolTipRole)
        return {};
    return column == NameColumn ? controlText(m_mapping.mapping, m_names) : triggerText(m_mapping);
}
