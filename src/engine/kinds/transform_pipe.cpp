#include "engine/kinds/transform_pipe.h"

#include "engine/kinds/kinds.h"

namespace midilib::kinds {
namespace {

constexpr std::uint32_t lastMessageType = 16, lastSource = 5;

// Fields of five 16-bit words.
// clang-format off
constexpr ParamRow transformParams[] = {
    {1,  {2, 0,  2}},                             // mode
    {2,  {0, 11, 5}, zeroAbove<lastMessageType>}, // input type
    {.param = 3, .field = {0, 6, 5}, .highest = lastMessageType}, // output type
    {4,  {0, 3,  3}, zeroAbove<lastSource>},      // where the output's data 1 comes from
    {5,  {0, 0,  3}, zeroAbove<lastSource>},      // its data 2
    {6,  {2, 9,  7}},                             // argument 1
    {7,  {2, 2,  7}},                             // argument 2
    {8,  {6, 0,  1}, onOff},                      // prioritize real-time
    {9,  {8, 8,  4}},                             // input channel
    {10, {6, 1,  1}, onOff},                      // any input channel
    {11, {8, 12, 4}},                             // channel argument
    {12, {8, 5,  3}, zeroAbove<lastSource>},      // where the output's channel comes from
    {13, {4, 9,  7}},                             // range of the input's data 1
    {14, {4, 2,  7}},
    {15, {6, 9,  7}},                             // range of its data 2
    {16, {6, 2,  7}},
    {17, {4, 1,  1}, onOff},                      // data 1 is to lie outside its range
    {18, {4, 0,  1}, onOff},                      // data 2
};
// clang-format on

} // namespace

const IPipe &transform()
{
    static constexpr TablePipe pipe(transformParams);
    return pipe;
}

} // namespace midilib::kinds

// After each Note On it sends a controller with the velocity.
pipe_t make_transform_pipe()
{
    return {
        {0xC4, 0x00, 0x02, 0x06, 0xFC, 0x01, 0xFF, 0x01, 0xA0, 0x00, kind::transform}
    };
}
