#pragma once

#include "model/i_live_device_info.h"
#include "model/i_parameter_catalog.h"
#include "model/i_pipe_name_provider.h"
#include "model/pipes/edit_values.h"
#include "model/pipes/param_update.h"

#include <QVariant>

#include <deque>
#include <memory>

// What a descriptor asks of its surroundings.
class IPipeContext
{
public:
    virtual const IPipeNameProvider &names() const = 0;
    virtual const IParameterCatalog *catalog() const = 0; // may be null
    virtual const ILiveDeviceInfo *device() const = 0;    // null: none connected
    virtual bool hasView() const = 0;
    // The value of a live parameter when it was last read from the device, else 0.
    virtual std::uint32_t liveValue(ParamIndex param) const = 0;

protected:
    ~IPipeContext() = default;
};

// The context for a pipe that no view shows, as in a file.
struct DetachedPipeContext final : IPipeContext {
    explicit DetachedPipeContext(const IPipeNameProvider &names,
                                 const ILiveDeviceInfo *device = nullptr,
                                 const IParameterCatalog *catalog = nullptr)
        : m_names(names), m_device(device), m_catalog(catalog)
    {}

    const IPipeNameProvider &names() const override { return m_names; }
    const IParameterCatalog *catalog() const override { return m_catalog; }
    const ILiveDeviceInfo *device() const override { return m_device; }
    bool hasView() const override { return false; }
    std::uint32_t liveValue(ParamIndex) const override { return 0; }

private:
    const IPipeNameProvider &m_names;
    const ILiveDeviceInfo *m_device;
    const IParameterCatalog *m_catalog;
};

class IParam;

// What a kind of pipe says about its parameters. Each question comes with the pipe's present
// record.
class IParamHandler
{
public:
    virtual QString getName(const pipe_t &pipe, const IParam &param) const = 0; // its label
    virtual QString getKey(const pipe_t &pipe, const IParam &param) const = 0;  // its name in JSON
    // One of the edit values, or invalid for a parameter that cannot be edited.
    virtual QVariant getEditValue(const pipe_t &pipe, const IParam &param) const = 0;
    virtual ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                                       const QVariant &edited) const = 0;
    virtual QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const = 0;
    virtual QVariant getHeaderValue(const pipe_t &pipe,
                                    const IParam &param) const;                 // tip of the name
    virtual QVariant getToolTip(const pipe_t &pipe, const IParam &param) const; // tip of the value
    virtual bool isAvailable(const pipe_t &pipe, const IParam &param) const; // applies at present
    // False for a parameter that reads "N/A" at present, whatever is stored.
    virtual bool hasValue(const pipe_t &pipe, const IParam &param) const;

protected:
    ~IParamHandler() = default;
};

// One parameter in the list of a descriptor; it lives as long as the descriptor.
class IParam
{
public:
    enum Flag : quint32 {
        NotMappable = 0x01,
        LiveOnly = 0x02,          // exists only on the running device
        InvalidatesLayout = 0x04, // after a change the list may differ
        NoPreview = 0x08,         // changes more than itself: only a final edit counts
        AffectsAll = 0x10,        // a change may change every other parameter
        Hidden = 0x20,
        NotJsonExportable = 0x40,
        CatalogPicker = 0x80 // chosen in the parameter browser
    };

    IParam(ParamIndex index, quint32 flags, const IParamHandler &handler)
        : m_index(index), m_flags(flags), m_handler(&handler)
    {}

    ParamIndex getParamIndex() const { return m_index; } // -1: none that the engine knows
    quint32 getFlags() const { return m_flags; }
    bool isLiveOnly() const { return m_flags & LiveOnly; }
    bool invalidatesLayout() const { return m_flags & InvalidatesLayout; }
    bool isMappable() const { return m_index != -1 && !(m_flags & NotMappable); }

    QString getName(const pipe_t &pipe) const { return m_handler->getName(pipe, *this); }
    QString getKey(const pipe_t &pipe) const { return m_handler->getKey(pipe, *this); }
    QVariant getEditValue(const pipe_t &pipe) const { return m_handler->getEditValue(pipe, *this); }
    ParamUpdate getParamUpdate(const pipe_t &pipe, const QVariant &edited) const
    {
        return m_handler->getParamUpdate(pipe, *this, edited);
    }
    QVariant getDisplayValue(const pipe_t &pipe) const
    {
        return m_handler->getDisplayValue(pipe, *this);
    }
    QVariant getHeaderValue(const pipe_t &pipe) const
    {
        return m_handler->getHeaderValue(pipe, *this);
    }
    QVariant getToolTip(const pipe_t &pipe) const { return m_handler->getToolTip(pipe, *this); }
    bool hasValue(const pipe_t &pipe) const { return m_handler->hasValue(pipe, *this); }
    bool isAvailable(const pipe_t &pipe) const
    {
        return !(m_flags & Hidden) && m_handler->isAvailable(pipe, *this);
    }

private:
    ParamIndex m_index;
    quint32 m_flags;
    const IParamHandler *m_handler;
};

// Describes one pipe to people: its parameters, what they depend on, and its actions. It keeps no
// record; the list of parameters is the one for the record it was made with.
class IModelPipe
{
public:
    virtual ~IModelPipe() = default;

    virtual const std::deque<IParam> &getParams() const = 0; // bypass first
    // Also for a parameter that has no row in the list, and so is in no view and no file.
    virtual IParam anyParam(ParamIndex index) const = 0;
    virtual PipeParamDependencies getParamDependencies(const pipe_t &pipe,
                                                       const IParam &param) const = 0;
    virtual QStringList getActions(const pipe_t &pipe) const = 0;
    virtual ParamUpdate getAction(const pipe_t &pipe, const QString &label) const = 0;

    const IParam *findParam(ParamIndex index) const; // the first with this number, or null
    PipeParamDependencies getParamDependencies(const pipe_t &pipe, ParamIndex index) const;
};

// The descriptor of a record. `context` must outlive it.
std::unique_ptr<IModelPipe> createModelPipe(const pipe_t &pipe, const IPipeContext &context);

// Why a parameter of the list has no effect at present; empty for one that has.
QString inactiveReason(const pipe_t &pipe, const IParam &param);
// The parameters that can have mappings, also those that do not apply at present.
QSet<int> mappableParamIds(const pipe_t &pipe);
// The parameters that mappings can drive in the record's present state.
QSet<int> availableParamIds(const pipe_t &pipe);
