#pragma once

#include "engine/pipe.h"

#include <QWidget>

// Draws what a pipe does, below its parameters. It keeps a copy of the record.
class PipePreview : public QWidget
{
public:
    void setPipe(const pipe_t &pipe); // after each change of the record
    virtual void reset() {}           // begins again, with other random values

    QSize minimumSizeHint() const override;

protected:
    PipePreview(const pipe_t &pipe, QWidget *parent) : QWidget(parent), m_pipe(pipe) {}

    const pipe_t &pipe() const { return m_pipe; }

private:
    pipe_t m_pipe;
};

// Null for the kinds that have no preview.
PipePreview *createPipePreview(const pipe_t &pipe, QWidget *parent);
