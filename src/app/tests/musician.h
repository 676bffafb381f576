/*
 * Turns random numbers into edits of a PipelineModel. edit() picks a cell, has its pipe shown in
 * the PipeModel and passes on to one private method, which acts through a drop, a menu command, a
 * mapping or a value. All choices draw from the one generator m_random, so an added or dropped
 * draw changes every later edit of a seed. Both models are held by reference and must outlive the
 * object.
 */
#pragma once

#include "model/document/pipe_drag.h"
#include "model/document/pipeline_model.h"
#include "model/pipes/edit_values.h"
#include "model/pipes/kind_table.h"
#include "views/properties/pipe_model.h"

#include <QCoreApplication>
#include <QMimeData>

#include <cmath>
#include <random>

// Edits a preset at random, but only as the grid and the properties pane let a person do it. The
// same seed makes the same edits.
class Musician
{
public:
    // `select` makes `properties` show the pipe of a cell.
    Musician(PipelineModel &document, PipeModel &properties,
             const std::function<void(const QModelIndex &)> &select, int seed)
        : m_document(document), m_properties(properties), m_select(select),
          m_random(static_cast<unsigned>(seed))
    {}

    // Gives 0 to limit - 1, and limit must be above 0. The standard fixes the numbers of mt19937
    // but not those of its distributions, so a plain remainder keeps a seed's edits the same with
    // any standard library.
    int below(int limit) { return static_cast<int>(m_random() % limit); }

    void edit()
    {
        const QModelIndex cell = anyFilledCell();
        m_select(cell);
        QCoreApplication::processEvents(); // The rows of the properties follow a moment later.
        // Out of 20 draws, 4 drop a new pipe, 3 drag, 2 use the menu of the cell, 4 edit a
        // mapping, 6 a value and 1 runs an action. Without rows in the properties, 9 to 19 do
        // nothing.
        const int choice = below(20);
        if (choice < 4)
            dropNewPipe(anyCell());
        else if (choice < 7)
            dragElsewhere(cell);
        else if (choice < 9)
            useCellMenu(cell);
        else if (m_properties.rowCount() == 0)
            return;
        else if (choice < 13)
            editMapping(anyRow());
        else if (choice < 19)
            editValue(anyRow().siblingAtColumn(property::ValueColumn));
        else if (const QStringList actions = m_properties.actions(); !actions.isEmpty())
            m_properties.runAction(actions[below(actions.size())]);
    }

private:
    static constexpr int mostPipes = 16;

    // Includes both ends: between(8, 9) is 8 + below(2). high must not be less than low.
    int between(int low, int high) { return low + below(high - low + 1); }

    QModelIndex anyCell()
    {
        // The extra one reaches a row below the last pipeline and a column behind the last pipe,
        // so a drop can also start a pipeline or extend one.
        const int row = below(m_document.table().getRowCount() + 1);
        return m_document.index(row, below(m_document.table().getColumnCount(row) + 1));
    }

    QModelIndex anyFilledCell()
    {
        // On an empty table the limit would be 0, which below() can't take. The result is then
        // cell 0, 0, which holds no pipe.
        const int row = below(std::max(m_document.table().getRowCount(), 1));
        return m_document.index(row, below(std::max(m_document.table().getColumnCount(row), 1)));
    }

    // Needs at least one row, which edit() checks before it gets here.
    QModelIndex anyRow() { return m_properties.index(below(m_properties.rowCount()), 0); }
    bool hasRoom() const { return m_document.getPipes().usedCount() < mostPipes; }

    void drop(const QMimeData &data, Qt::DropAction action, const QModelIndex &target)
    {
        // Asks first, as a view does during a drag. Row and column -1 with the target as parent is
        // Qt's way to say that the drop is on the item itself.
        if (m_document.canDropMimeData(&data, action, -1, -1, target))
            m_document.drop(data, action, {target.row(), target.column()},
                            below(2) ? Qt::ShiftModifier : Qt::NoModifier);
    }

    void dropNewPipe(const QModelIndex &cell)
    {
        // Three times out of four any kind may come, otherwise one of the first two.
        const auto kinds = pipeKinds();
        const pipe_t pipe =
            kinds[below(below(4) ? static_cast<int>(kinds.size()) : 2)].makeDefault();
        QMimeData data;
        drag::write(data, PipeDrag{{}, {StoredPipe{pipe, {}, {}}}});
        if (hasRoom())
            drop(data, Qt::CopyAction, cell);
    }

    void dragElsewhere(const QModelIndex &cell)
    {
        // The caller owns what mimeData returns, and it is null if the cell has nothing to drag.
        // Without room the drag is always a move, which adds no pipe.
        if (const std::unique_ptr<QMimeData> data{m_document.mimeData({cell})})
            drop(*data, hasRoom() && below(2) ? Qt::CopyAction : Qt::MoveAction, anyCell());
    }

    void useCellMenu(const QModelIndex &cell)
    {
        const int choice = below(5);
        // Without room, choice 0 fails here and in the next three tests too, so it ends in
        // toggling the bypass.
        if (choice == 0 && hasRoom())
            m_document.duplicatePipeline(cell.row(), below(2));
        else if (choice == 1)
            m_document.addComment(cell, QString("Take %1 ♪").arg(below(1000)), true);
        else if (choice == 2)
            m_document.changePortOfAll(below(portCount), below(portCount), cell);
        else if (choice == 3)
            nameAPort();
        else
            m_document.toggleBypass(cell);
    }

    void nameAPort()
    {
        PortNames names = m_document.getPortNames(PresetNames);
        QString &name = names.of(below(2) ? PortDir::Input : PortDir::Output, 0);
        // One time in three the name is cleared, so that removing names gets its turn as well.
        name = below(3) ? QString("SYNTH %1").arg(below(100)) : QString();
        m_document.setPortNames(PresetNames, names, true);
    }

    // Few controllers, so that mappings share their lists. No virtual port: an LFO of the preset
    // would change the mapped parameter without end.
    void editMapping(const QModelIndex &param)
    {
        const ParamMapping mapping{
            .portAndChannel = static_cast<std::uint8_t>(below(2)),
            .low = static_cast<std::uint8_t>(below(128)),
            .flags = ParamMapping::packFlags(ParamMapping::ControlChange,
                                             static_cast<ParamMapping::Mode>(below(4)), below(2)),
            .parameter = static_cast<std::uint8_t>(param.data(property::ParamIdRole).toInt()),
        };
        const MidiMappings::param_info_t wanted{mapping, 0, static_cast<std::uint8_t>(below(8))};
        const QModelIndex present = m_properties.index(0, 0, param);
        const auto old =
            present.data(property::MappingInfoRole).value<MidiMappings::param_info_t>();
        // With a mapping present, a third of the draws remove it, half of the rest change it, and
        // the last third try to add another. Without one, only adding is possible.
        if (present.isValid() && below(3) == 0)
            m_document.unmapParameter(old.slot, old.id);
        else if (present.isValid() && below(2))
            m_document.changeMapping(old, wanted);
        else if (param.siblingAtColumn(property::MapColumn).flags() & Qt::ItemIsEditable)
            m_document.mapParameter(m_properties.pipeIndex(), wanted.slot, mapping);
    }

    // As an editor does: previews while it is open, then the last value or the first again.
    void editValue(const QModelIndex &cell)
    {
        const QVariant first = cell.data(Qt::EditRole);
        // A button has no value to draw, so anyValueLike returns an invalid variant and the cell
        // is left alone.
        if (!cell.flags().testFlag(Qt::ItemIsEditable) ||
            !cell.flags().testFlag(Qt::ItemIsEnabled) || !anyValueLike(first).isValid())
            return;
        const QVariant before = cell.data(property::PipeRecordRole);
        const bool hasPreview = !editedAs<RangeValue>(first) &&
                                !(cell.data(property::ParamFlagsRole).toUInt() & IParam::NoPreview);
        for (int previews = hasPreview ? below(3) : 0; previews > 0; --previews)
            m_properties.setData(cell, anyValueLike(first), property::PreviewEditRole);
        // Puts the pipe back as it was before the previews, so that the final value is set from
        // the original state and not from the last preview.
        m_properties.setData(cell, before, property::PipeRecordRole);
        if (below(5) == 0)
            m_properties.setData(cell, first, property::RevertEditRole);
        else
            m_properties.setData(cell, anyValueLike(first));
    }

    QVariant anyValueLike(const QVariant &value)
    {
        QVariant other;
        visitEditValue(value, [&](auto typed) {
            if (change(typed))
                other = QVariant::fromValue(typed);
        });
        return other;
    }

    bool change(ButtonValue &) { return false; }

    // Takes the integer types. The other overloads name their type exactly and so win over this
    // template.
    template <typename Number> bool change(Number &number)
    {
        number.value = between(number.minimum, number.maximum);
        return true;
    }

    bool change(RealValue &real)
    {
        const double unit = std::pow(10, -real.decimals);
        const double wanted = std::lerp(real.minimum, real.maximum, below(1001) / 1000.0);
        // With 1 decimal and a range of 0 to 10, a draw of 333 gives 3.33 and rounds to 3.3.
        // Rounding can step over a bound that is no multiple of the unit, hence the clamp.
        real.value = std::clamp(std::round(wanted / unit) * unit, real.minimum, real.maximum);
        return true;
    }

    bool change(BoolValue &choice)
    {
        choice.value = below(2);
        return true;
    }

    bool change(PortValue &choice)
    {
        choice.port = static_cast<port_t>(below(2) ? below(portCount) : between(8, 9)); // for loops
        return true;
    }

    bool change(ComboValue &choice)
    {
        const int option = below(choice.labels.size());
        // A disabled option leaves the old choice, which is then set again unchanged.
        if (!choice.disabledOptions.contains(option))
            choice.value = option;
        return true;
    }

    bool change(RangeValue &ranges)
    {
        const int low = between(ranges.minimum, ranges.maximum);
        // The upper end is drawn from low upwards, so the range is never reversed.
        ranges.items = {
            {static_cast<std::uint8_t>(low),
             static_cast<std::uint8_t>(between(low, ranges.maximum))}
        };
        return true;
    }

    PipelineModel &m_document;
    PipeModel &m_properties;
    const std::function<void(const QModelIndex &)> m_select;
    std::mt19937 m_random;
};
