#pragma once

#include "engine/pipe.h"
#include "engine/xoshiro128_star_star_rng.h"

#include <QWidget>

// Draws what a pipe does, below its parameters. It keeps a copy of the record.
class PipePreview final : public QWidget
{
public:
    explicit PipePreview(const pipe_t &pipe);

    void setPipe(const pipe_t &pipe); // after each change of the record
    void reset();                     // begins again, with other random values

    QSize minimumSizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    pipe_t m_pipe;
    Xoshiro128StarStarRNG::State m_seed; // gives the same values each time it is painted
};

// Null for the kinds that have no preview.
PipePreview *createPipePreview(const pipe_t &pipe);
