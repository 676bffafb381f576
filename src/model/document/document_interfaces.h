#pragma once

#include "engine/pipe.h"

#include <QByteArray>
#include <QString>

#include <memory>

class PipelineModel;
class QIODevice;

// Keeps how the properties pane looked for each pipe.
class IPipePropertiesStateStore
{
public:
    virtual QByteArray getState(pipe_id_t pipe) const = 0;
    virtual void setState(pipe_id_t pipe, const QByteArray &state) = 0;
    virtual void removeState(pipe_id_t pipe) = 0;

protected:
    ~IPipePropertiesStateStore() = default;
};

class IDuplicateCornerCaseHandler
{
public:
    // Whether to duplicate the pipes that fit.
    virtual bool askDuplicateWithoutSpace(int freeSlots, int pipesInRow) = 0;

protected:
    ~IDuplicateCornerCaseHandler() = default;
};

enum class InsertResult { Done, NoRoom, MappingsLost, NotAllowed, NothingLoaded };

// Finds and loads presets that are inserted into the open one.
class IModelDataProvider
{
public:
    struct Insertion {
        bool atEnd;
        QString title;
        int freePipeSlots, freeMappings;
    };

    virtual QString askFileName() = 0; // empty: cancelled
    // The preset as the user wants it inserted; null: cancelled or unreadable.
    virtual std::shared_ptr<PipelineModel> loadForInsertion(const Insertion &insertion,
                                                            QIODevice &device) = 0;
    virtual void openPreset(const QString &path) = 0;
    virtual void showResult(InsertResult result) = 0;

protected:
    ~IModelDataProvider() = default;
};
