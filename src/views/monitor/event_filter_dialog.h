#pragma once

#include "views/monitor/event_filter.h"

#include <QDialog>

#include <vector>

class QBoxLayout;
class QCheckBox;

// Asks which events the monitor shall hide: those of the checked boxes.
class EventFilterDialog final : public QDialog
{
    Q_OBJECT

public:
    explicit EventFilterDialog(const EventFilter &filter, QWidget *parent = nullptr);

    EventFilter filter() const;

private:
    using Boxes = std::vector<QCheckBox *>; // a bit each

    QLayout *layOutChannels();
    QLayout *layOutMessages();
    QBoxLayout *layOutSelection(const Boxes &boxes, const QString &name);

    Boxes m_channels, m_messages;
};
