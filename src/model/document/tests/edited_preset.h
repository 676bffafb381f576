/*
 * Gives tests a preset to edit, together with its undo stack and device, and turns it into text
 * for comparison. EditedPreset ties the model to a Device that is always synced and remembers the
 * comments it was told. Its rows() shows kinds and comments, enough to check places; seen() adds
 * parameters, mappings, the description and port names, enough to check that undo restores them.
 * savedAndOpened sends a document through the file format and back.
 */
#pragma once

#include "engine/midi_pipeline.h"
#include "engine/pipe_kind.h"
#include "model/document/pipeline_model.h"
#include "model/dummy_sync.h"
#include "model/files/preset_stream.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_descriptor.h"

#include <QBuffer>
#include <QTest>

// What a user sees of a preset. Slots, links and the keys of comments may change under it.
inline QStringList seen(const PipelineModel &document)
{
    const MidiPipelineTableModel &table = document.table();
    QStringList rows;
    for (int row = 0; row < table.getRowCount(); ++row) {
        if (table.getRowType(row) == MidiPipelineTableModel::CommentRow) {
            rows += "# " + table.getComment(row);
            continue;
        }
        QStringList pipes;
        for (int column = 0; column < table.getColumnCount(row); ++column) {
            const pipe_id_t id = table.getPipeIdAt({row, column});
            const pipe_t pipe = document.getPipeById(id);
            QString text = getPipeDisplayName(pipe);
            // Reads all parameters up to maxParameter whatever the kind, and writes them in
            // hexadecimal: 15 becomes f.
            for (ParamIndex param = 0; param <= ParamMapping::maxParameter; ++param)
                text += QString(" %1").arg(pipe_get_param(pipe, param), 0, 16);
            QStringList mappings;
            // number stays out of the text, since a mapping that returns by undo may have another
            // one. The order of the mappings does show in it.
            for (const auto &[mapping, number, slot] : document.getMappings().mappingsOfPipe(id))
                mappings += QString(" %1:%2/%3-%4/%5/%6")
                                .arg(slot)
                                .arg(mapping.portAndChannel)
                                .arg(mapping.low)
                                .arg(mapping.high)
                                .arg(mapping.flags)
                                .arg(mapping.parameter);
            pipes += text + mappings.join("");
        }
        rows += pipes.join(" > ");
    }
    rows += document.getDescription();
    for (const QString &name : document.getPortNames(PresetNames))
        rows += name;
    return rows;
}

// In step, and keeps the comments that the document tells it.
struct Device final : DummySync {
    bool isSynced() const override { return true; }
    // Ignores which capability is asked for: a recent device has them all, an old one none.
    bool hasCapability(quint32) const override { return isRecent; }
    bool setAnnotations(const Annotations &newComments) override
    {
        comments = newComments;
        return true;
    }

    bool isRecent = true; // old firmware has no comments
    Annotations comments;
};

inline PresetContent savedAndOpened(const PipelineModel &document)
{
    QBuffer file;
    file.open(QIODevice::ReadWrite);
    writePreset(file, document.content());
    // Writing has left the position at the end, where reading would find nothing.
    file.seek(0);
    return readPreset(file).value();
}

// An open preset, what a device would know of it, and shorthands for its edits
struct EditedPreset {
    EditedPreset() = default;
    explicit EditedPreset(const PresetContent &preset) { document.load(preset); }

    // Device and stack are declared before the document that is built on them, so they exist first
    // and are destroyed after it.
    Device sync;
    QUndoStack undo;
    PipelineModel document{undo, sync};

    QModelIndex at(int row, int column) const { return document.index(row, column); }
    // kind must be a name that pipeFromTypeName finds, as the result is dereferenced at once.
    QModelIndex add(const char *kind, int row = -1, int column = 0)
    {
        return document.addNewPipe({*pipeFromTypeName(kind), {}, {}},
                                   row < 0 ? QModelIndex() : at(row, column), false);
    }
    // The first kind has to be one that can start a row. When QVERIFY fails, it returns from this
    // helper only, and the calling test goes on.
    void addRow(std::initializer_list<const char *> kinds)
    {
        // Read once, before the loop: the first pipe creates the row and the others join it. With
        // one row present, Input and Delay go to row 1, columns 0 and 1.
        const int row = document.table().getRowCount();
        int column = 0;
        for (const char *const kind : kinds)
            QVERIFY(add(kind, row, column++).isValid());
    }
    void set(Cell cell, ParamIndex param, std::uint32_t value)
    {
        QVERIFY(document.setPipeParameter(document.table().getPipeIdAt(cell),
                                          document.table().getPipeAt(cell), param, value));
    }
    // The kinds of a row, or a comment.
    QString row(int row) const
    {
        if (document.table().getRowType(row) == MidiPipelineTableModel::CommentRow)
            return "# " + document.table().getComment(row);
        QStringList names;
        for (int column = 0; column < document.table().getColumnCount(row); ++column)
            names += getPipeDisplayName(document.table().getPipeAt({row, column}));
        return names.join(", ");
    }
    QStringList rows() const
    {
        QStringList all;
        for (int i = 0; i < document.table().getRowCount(); ++i)
            all += row(i);
        return all;
    }
    bool isSound() const { return MidiPipeline::check(document.getPipes()) == MidiPipeline::Ok; }
};

inline ParamMapping mappingOf(ParamIndex parameter)
{
    ParamMapping mapping;
    // Keeps the low 8 bits, so the number has to be below 256. The other fields keep their
    // defaults.
    mapping.parameter = static_cast<std::uint8_t>(parameter);
    return mapping;
}
