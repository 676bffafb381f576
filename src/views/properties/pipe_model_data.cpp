/*
 * Turns the shown pipe into what a view asks of each cell. data() finds the row and its parameter,
 * answers the roles of property_roles.h itself, and leaves the others to selectButtonData() or
 * shownData(). shownData() puts the look of inactive parameters first, then takes the row's own
 * value and reworks it into names, tool tips or spoken text. The answers are worked out at each
 * call from m_record, the mapping state and the document's catalog, so a view sees a change only
 * once the rows have been announced with dataChanged.
 */
#include "base/editor_window.h"
#include "base/plain_tool_tip.h"
#include "engine/kind_params.h"
#include "engine/kinds/cc_pipes.h"
#include "model/pipes/controller_params.h"
#include "views/properties/enum_spin_box.h"
#include "views/properties/pipe_model.h"

#include <QGuiApplication>
#include <QPalette>

using namespace property;

namespace {

// What is painted as a button or a check box, and clicked.
bool isClickValue(const QVariant &value)
{
    return value.userType() == qMetaTypeId<ButtonValue>() ||
           value.userType() == qMetaTypeId<BoolValue>();
}

// What is painted has no text for screen readers.
QVariant spokenValue(const QVariant &value)
{
    // A value that is neither a flag nor a button gives an empty variant, so no spoken text is
    // offered for it.
    if (const auto flag = editedAs<BoolValue>(value))
        return flag->value ? flag->trueLabel : flag->falseLabel;
    const auto button = editedAs<ButtonValue>(value);
    return button ? button->caption : QVariant();
}

QVariant selectButtonData(int role)
{
    switch (role) {
    case Qt::DisplayRole:
        return QVariant::fromValue(ButtonValue{"Select..."});
    case Qt::ToolTipRole:
    case Qt::AccessibleTextRole:
        return PipeModel::tr("Select parameter...");
    default:
        return {};
    }
}

// How a cell of an inactive parameter differs from others; only parameters with mappings show.
QVariant inactiveData(const QString &reason, int column, int role)
{
    // An invalid result means that nothing is special here, and shownData() goes on to the normal
    // value. The mapping column keeps its own font and colour, but shares the tool tip.
    switch (role) {
    case Qt::ToolTipRole:
        return reason + " MIDI mappings are retained. Remove all mappings to hide this parameter.";
    case Qt::FontRole: {
        QFont font; // the view's, but for the style
        font.setItalic(true);
        return column == MapColumn ? QVariant() : font;
    }
    case Qt::ForegroundRole:
        return column == MapColumn
                   ? QVariant()
                   : QGuiApplication::palette().brush(QPalette::Disabled, QPalette::Text);
    default:
        return {};
    }
}

} // namespace

const IParameterCatalog *PipeModel::catalog() const
{
    return m_document ? m_document->getParameterCatalog() : nullptr;
}

QVariant PipeModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const IPropertiesItem &row = item(index);
    const IParam &param = *row.param();
    // Only the row of a parameter has this button, as the mapping rows below it point at the same
    // parameter.
    const bool isSelectButton =
        index.column() == MapColumn && !row.mapping() && param.getFlags() & IParam::CatalogPicker;
    switch (role) {
    case PressedRole:
        // An invalid variant says that the cell is no button at all, which differs from false, a
        // button that is not pressed.
        return isButton(index) || isSelectButton ? index == m_pressedIndex : QVariant();
    case MappingOpRole:
        return m_mappingIndex == index ? m_mappingOp : NoMappingOp;
    case PipeRecordRole:
        return QVariant::fromValue(m_record);
    case MappingInfoRole:
        return row.mapping() ? QVariant::fromValue(*row.mapping()) : QVariant();
    case MappingModeRole:
        return m_mappingIndex == index;
    case MappingAvailableRole:
        return isMappingAvailable();
    case LiveOnlyRole:
        return param.isLiveOnly();
    case ParamFlagsRole:
        return param.getFlags();
    case DependenciesRole:
        return QVariant::fromValue(m_pipe->getParamDependencies(m_record, param));
    case ParamIdRole:
        return row.mapping() ? QVariant() : param.getParamIndex();
    case InactiveReasonRole:
        return inactiveReasonOf(index);
    case SelectButtonRole:
        return isSelectButton;
    case ValueEnumRole:
        return QVariant::fromValue(valueNames(index));
    case ControllerNumberRole:
        return index.column() == ValueColumn && !row.mapping() &&
               inactiveReasonOf(index).isEmpty() &&
               isControllerNumber(m_record, param.getParamIndex());
    default:
        // The two texts of the Select button replace the normal ones; in all other roles left here
        // its cell is empty.
        return isSelectButton ? selectButtonData(role) : shownData(index, role);
    }
}

QVariant PipeModel::shownData(const QModelIndex &index, int role) const
{
    // The inactive look has to come before the test for the mapping column, or a cell there would
    // lose the tool tip that explains the state.
    const QString reason = inactiveReasonOf(index);
    if (!reason.isEmpty()) {
        const QVariant special = inactiveData(reason, index.column(), role);
        if (special.isValid())
            return special;
    }
    if (index.column() == MapColumn)
        return {};
    const QVariant value = item(index).data(m_record, index.column(), role);
    switch (role) {
    case Qt::DisplayRole:
        return displayValue(index, value);
    case Qt::ToolTipRole:
        return showTooltipsEnabled() ? toolTip(index, value) : QVariant();
    case Qt::AccessibleTextRole:
        // Asks data() again for the display role, so what is spoken comes from what is painted.
        // This does not loop, because the display role never leads back here.
        return spokenValue(index.data());
    default:
        return value;
    }
}

// Names of values and options in place of their numbers.
QVariant PipeModel::displayValue(const QModelIndex &index, const QVariant &value) const
{
    // Catalog names go before the labels of a choice. The number is read with the edit role, since
    // the value passed in is already in its display form.
    if (const EnumDefinitionPtr names = valueNames(index)) {
        if (const auto number =
                editedAs<IntegerValue>(item(index).data(m_record, ValueColumn, Qt::EditRole)))
            return enumValueText(*names, number->value);
    }
    const auto choice = editedAs<ComboValue>(value);
    // A number outside the labels must not index them: with three labels, 2 gives the last one,
    // while 3 fails the test and the value is returned as it came.
    const bool hasLabel = choice && choice->value >= 0 && choice->value < choice->labels.size();
    return hasLabel ? choice->labels[choice->value] : value;
}

QVariant PipeModel::toolTip(const QModelIndex &index, const QVariant &tip) const
{
    if (tip.userType() == QMetaType::QString)
        return plainToolTip(tip.toString());
    // The explanation below is only for a cell that has no tip of its own, belongs to a live-only
    // parameter and is disabled.
    if (tip.isValid() || !item(index).param()->isLiveOnly() || flags(index) & Qt::ItemIsEnabled)
        return tip;
    return QStringLiteral("This parameter can be set only when connected to Zentrix.");
}

// In the mapping column it is the editable flag that makes a button, in the value column the type
// of the displayed value.
bool PipeModel::isButton(const QModelIndex &index) const
{
    if (index.column() == MapColumn)
        return flags(index) & Qt::ItemIsEditable;
    return index.column() == ValueColumn &&
           isClickValue(item(index).data(m_record, ValueColumn, Qt::DisplayRole));
}

// The names that the catalog knows for the value that a CC, CC RPN or CC NRPN pipe sends.
EnumDefinitionPtr PipeModel::valueNames(const QModelIndex &index) const
{
    const ParamIndex param = item(index).param()->getParamIndex();
    if (index.column() != ValueColumn || item(index).mapping() || !pipe_is_cc(m_record) ||
        !cc_param::isValue(param) || !catalog())
        return {};
    // A value parameter stands for one part, and only the one that fits the resolution now set in
    // the record gets names. The others keep showing their numbers.
    const bool isOfResolution =
        cc_param::partOfValue(param) == cc_get_value_settings(m_record).resolution;
    return isOfResolution ? catalog()->enumForPipe(m_record) : nullptr;
}
