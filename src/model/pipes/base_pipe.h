#pragma once

#include "model/pipes/param_codec.h"
#include "model/pipes/pipe_descriptor.h"

// One parameter of a kind, or a run of `count` that follow each other: in their labels and keys
// "%1" is the place within the run, from 1. Any other "%1" is the kind's to fill in.
struct ParamSpec {
    ParamIndex param;
    const char *label;
    const char *key;
    const ParamCodec &codec;
    quint32 flags = 0;
    // An edit counts even when the stored number stays the same.
    bool alwaysChanges = false;
    int count = 1;
};

// The base of all descriptors, and all that most kinds need: a list of rows. A kind's class adds
// the exceptions alone.
class BasePipe : public IModelPipe, protected IParamHandler
{
public:
    explicit BasePipe(const IPipeContext &context, std::span<const ParamSpec> specs = {});

    const std::deque<IParam> &getParams() const final { return m_params; }
    IParam anyParam(ParamIndex index) const final;
    PipeParamDependencies getParamDependencies(const pipe_t &pipe,
                                               const IParam &param) const override;
    QStringList getActions(const pipe_t &pipe) const override;
    ParamUpdate getAction(const pipe_t &pipe, const QString &label) const override;

protected:
    // Constructors whose list depends on the record add the rows that apply. `specs` must be
    // static.
    void addParams(std::span<const ParamSpec> specs);
    void addParam(ParamIndex param, quint32 flags = 0); // a row that the kind answers by itself
    void setUnlistedParams(std::span<const ParamSpec> specs) { m_unlisted = specs; }
    const ParamSpec *spec(const IParam &param) const; // null for a row that addParam made
    const IPipeContext &context() const { return m_context; }

    QString getName(const pipe_t &pipe, const IParam &param) const override;
    QString getKey(const pipe_t &pipe, const IParam &param) const override;
    QVariant getEditValue(const pipe_t &pipe, const IParam &param) const override;
    QVariant getDisplayValue(const pipe_t &pipe, const IParam &param) const override;
    ParamUpdate getParamUpdate(const pipe_t &pipe, const IParam &param,
                               const QVariant &edited) const override;

    // The codec that applies at present: synced times, say, have another one than free ones.
    virtual const ParamCodec &codec(const pipe_t &pipe, const ParamSpec &spec) const;
    virtual std::uint32_t storedValue(const pipe_t &pipe, ParamIndex param) const;

private:
    const IPipeContext &m_context;
    std::deque<IParam> m_params;
    std::vector<const ParamSpec *> m_specs; // per parameter; null: the kind answers by itself
    std::span<const ParamSpec> m_unlisted;
};

// A kind with a run of on/off parameters that can be set together.
class InvertablePipe : public BasePipe
{
public:
    InvertablePipe(const IPipeContext &context, std::span<const ParamSpec> specs,
                   ParamIndex firstItemParam, ParamIndex lastItemParam);

    ParamIndex firstItemParam() const { return m_first; }
    ParamIndex lastItemParam() const { return m_last; }
    QStringList getActions(const pipe_t &pipe) const override; // Enable All, Disable All, Invert
    ParamUpdate getAction(const pipe_t &pipe, const QString &label) const override;

private:
    ParamIndex m_first, m_last;
};
