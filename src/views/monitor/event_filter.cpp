#include "views/monitor/event_filter.h"

bool EventFilter::hides(const midi_event_t &event) const
{
    int type = midi_packet_get_filter_type(event);
    if (type == filter_type::none)
        return false;
    if (filter_type_is_channel_message(type) && (channels >> event.channel() & 1))
        return true;
    if (type == filter_type::sysExEnd)
        type = filter_type::sysEx;
    return messages >> type & 1;
}
