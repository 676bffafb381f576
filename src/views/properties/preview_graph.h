#pragma once

#include "engine/pipe.h"
#include "engine/xoshiro128_star_star_rng.h"

#include <QPolygonF>
#include <QString>

#include <vector>

// A curve and its axes. All lengths are shares of the plot: (0, 0) is its lower left corner, (1, 1)
// the upper right one.
struct PreviewGraph {
    QPolygonF curve;
    std::vector<QLineF> references;
    bool isSquare = false;

    QString title;
    QString first, last; // the ends of the horizontal axis
    QString mark;        // a value of the vertical axis
    double markHeight = 0.5;
};

// A few cycles of an LFO. Equal seeds give equal random values.
PreviewGraph lfoGraph(const pipe_t &pipe, const Xoshiro128StarStarRNG::State &seed);
// What an Equalizer makes of each value or, for notes, its gain.
PreviewGraph equalizerGraph(const pipe_t &pipe);
