#pragma once

// The family that pictures of pipes, comments and descriptions ask for. The start-up makes it stand
// for the font that is built into the program.
inline constexpr char documentFontFamily[] = "CircularXX TT Book";
