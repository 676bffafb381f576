/*
 * Turns a pipe's parameters and edits into short texts, so that a test can compare them with plain
 * strings. The constructor builds one descriptor; line() and lines() read values from it through
 * text(), while edit() takes the present value, puts the entered one in its place with edited()
 * and asks the parameter for the resulting update. That update is only written out, not applied,
 * so calls do not influence each other.
 */
#pragma once

#include "model/pipes/pipe_descriptor.h"
#include "model/pipes/port_names.h"
#include "model/pipes/value_texts.h"

// A pipe as its descriptor shows it, in texts that a table of expectations can hold. No device is
// connected and nobody looks at it.
class DescribedPipe
{
public:
    // The descriptor is made with m_context, which already exists at this point because members
    // are initialised in the order of their declaration.
    explicit DescribedPipe(const pipe_t &pipe)
        : m_pipe(pipe), m_descriptor(createModelPipe(pipe, m_context))
    {}

    // A line for each parameter behind bypass: number, key, label, edited value, shown value.
    QStringList lines() const
    {
        QStringList lines;
        for (const IParam &param : m_descriptor->getParams()) {
            if (param.getParamIndex() != 0)
                lines << line(param);
        }
        return lines;
    }

    QString line(ParamIndex index) const { return line(m_descriptor->anyParam(index)); }

    // What an editor does that opens on the present value and is left with another: "4=15", or
    // empty for no change. `entered` is a number, a bool, the label of an option or a RangeValue.
    QString edit(ParamIndex index, const QVariant &entered) const
    {
        const IParam param = m_descriptor->anyParam(index);
        // The entry is built from the present edit value, so it has the type and bounds that the
        // parameter handed out, as it would coming from an editor.
        const ParamUpdate update =
            param.getParamUpdate(m_pipe, edited(param.getEditValue(m_pipe), entered));
        QStringList changes;
        for (const auto &[changed, value] : update.changes)
            changes << QStringLiteral("%1=%2").arg(changed).arg(static_cast<int>(value));
        // The prefix does not depend on the changes: a live update without any would read "live "
        // and not be empty.
        return (update.live ? "live " : "") + changes.join(' ');
    }

private:
    QString line(const IParam &param) const
    {
        // All texts go into one call of arg(), which fills the places in a single pass; with
        // chained calls, a label containing %1 would be filled in too.
        const QString line = QStringLiteral("%1 %2 | %3 | %4 | %5")
                                 .arg(QString::number(param.getParamIndex()), param.getKey(m_pipe),
                                      param.getName(m_pipe), text(param.getEditValue(m_pipe)),
                                      text(param.getDisplayValue(m_pipe)));
        return param.isAvailable(m_pipe) ? line : line + " | unavailable";
    }

    static QString text(const QVariant &value)
    {
        // Serves each value type that has a value, a minimum and a maximum, whole numbers and
        // reals alike.
        const auto bounded = [](auto number) {
            return QStringLiteral("%1 of %2..%3")
                .arg(number.value)
                .arg(number.minimum)
                .arg(number.maximum);
        };
        if (const auto integer = editedAs<IntegerValue>(value))
            return bounded(*integer);
        if (const auto real = editedAs<RealValue>(value))
            return bounded(*real);
        if (const auto note = editedAs<NoteValue>(value))
            return "note " + bounded(*note);
        if (const auto note = editedAs<OptionalNoteValue>(value))
            return "optional note " + bounded(*note);
        if (const auto port = editedAs<PortValue>(value))
            return defaultPortName(port->port);
        if (const auto ranges = editedAs<RangeValue>(value))
            return rangeListText(ranges->items, ranges->showNotes);
        if (const auto flag = editedAs<BoolValue>(value))
            return flag->value ? flag->trueLabel : flag->falseLabel;
        if (const auto button = editedAs<ButtonValue>(value))
            return QStringLiteral("[%1]").arg(button->caption);
        // A value outside the tokens, such as -1, reads "none". The count leaves out disabled
        // options: five tokens with two disabled give "of 3".
        if (const auto choice = editedAs<ComboValue>(value))
            return QStringLiteral("%1 of %2")
                .arg(choice->tokens.value(choice->value, "none"))
                .arg(choice->tokens.size() - choice->disabledOptions.size());
        // Plain values end up here; an invalid one gives an empty text.
        return value.toString();
    }

    static QVariant edited(const QVariant &present, const QVariant &entered)
    {
        const auto withNumber = [&entered](auto value) {
            // Converts to the number type of the value at hand and keeps its bounds. The entry is
            // not limited to them here.
            value.value = entered.value<decltype(value.value)>();
            return QVariant::fromValue(value);
        };
        if (const auto integer = editedAs<IntegerValue>(present))
            return withNumber(*integer);
        if (const auto real = editedAs<RealValue>(present))
            return withNumber(*real);
        if (const auto note = editedAs<NoteValue>(present))
            return withNumber(*note);
        if (const auto note = editedAs<OptionalNoteValue>(present))
            return withNumber(*note);
        if (editedAs<PortValue>(present))
            return QVariant::fromValue(PortValue{entered.value<port_t>()});
        if (auto choice = editedAs<ComboValue>(present)) {
            // Options are entered by label, although text() shows their token. An unknown label
            // gives index -1.
            choice->value = choice->labels.indexOf(entered.toString());
            return QVariant::fromValue(*choice);
        }
        // Other entries, such as a bool or a RangeValue, are passed on as they are.
        return entered;
    }

    const pipe_t m_pipe;
    const BasePipeNameProvider m_names;
    // Has to stand after m_names, which it is built with, and before m_descriptor, which is built
    // with it. Destruction runs the other way round, so the descriptor goes first.
    const DetachedPipeContext m_context{m_names};
    const std::unique_ptr<IModelPipe> m_descriptor;
};
