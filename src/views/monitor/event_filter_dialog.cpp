#include "views/monitor/event_filter_dialog.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

namespace {

quint32 checkedBits(const std::vector<QCheckBox *> &boxes)
{
    quint32 bits = 0;
    for (std::size_t bit = 0; bit < boxes.size(); ++bit)
        bits |= quint32(boxes[bit]->isChecked()) << bit;
    return bits;
}

void checkBits(const std::vector<QCheckBox *> &boxes, quint32 bits)
{
    for (std::size_t bit = 0; bit < boxes.size(); ++bit)
        boxes[bit]->setChecked(bits >> bit & 1);
}

} // namespace

EventFilterDialog::EventFilterDialog(const EventFilter &filter, QWidget *parent)
    : QDialog(parent, Qt::WindowTitleHint | Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint)
{
    setWindowTitle(tr("Filter"));
    auto *const layout = new QVBoxLayout(this);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(new QLabel(tr("Select channels to filter out:")));
    layout->addLayout(layOutChannels());
    layout->addLayout(layOutSelection(m_channels, "Ch"));
    layout->addSpacing(fontMetrics().height());
    layout->addWidget(new QLabel(tr("Select messages to filter out:")));
    layout->addLayout(layOutMessages());
    auto *const end = layOutSelection(m_messages, "Msg");
    layout->addLayout(end);

    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    end->addWidget(buttons);

    checkBits(m_channels, filter.channels);
    checkBits(m_messages, filter.messages);
}

EventFilter EventFilterDialog::filter() const
{
    return {checkedBits(m_messages), static_cast<quint16>(checkedBits(m_channels))};
}

QLayout *EventFilterDialog::layOutChannels()
{
    constexpr int channels = 16, columns = 8;
    auto *const grid = new QGridLayout;
    for (int channel = 0; channel < channels; ++channel) {
        const QString number = QString::number(channel + 1);
        const QString key = channel < 10 ? "&" : ""; // Alt and the last digit check the box.
        auto *const box =
            new QCheckBox(tr("Ch %1").arg(QString(number).insert(number.size() - 1, key)));
        box->setObjectName("cbCh" + number);
        grid->addWidget(box, channel / columns, channel % columns);
        m_channels.push_back(box);
    }
    return grid;
}

QLayout *EventFilterDialog::layOutMessages()
{
    const struct {
        int type;
        const char *name;
        QString text;
    } messages[] = {
        {filter_type::noteOn,          "cbNoteOn",          tr("&Note On")              },
        {filter_type::noteOff,         "cbNoteOff",         tr("Note &Off")             },
        {filter_type::channelPressure, "cbChannelPressure", tr("C&hannel Pressure")     },
        {filter_type::controlChange,   "cbControlChange",   tr("&Control Change")       },
        {filter_type::pitchBend,       "cbPitchBend",       tr("Pitch &Bend")           },
        {filter_type::programChange,   "cbProgramChange",   tr("&Program Change")       },
        {filter_type::polyAftertouch,  "cbPolyAft",         tr("Poly &Aftertouch")      },
        {filter_type::sysEx,           "cbSysEx",           tr("SysE&x")                },
        {filter_type::quarterFrame,    "cbMTC",             tr("MIDI Ti&mecode")        },
        {filter_type::songPosition,    "cbSPP",             tr("Son&g Position Pointer")},
        {filter_type::songSelect,      "cbSongSel",         tr("Song Se&lect")          },
        {filter_type::tuneRequest,     "cbTuneReq",         tr("Tune Re&quest")         },
        {filter_type::clock,           "cbClock",           tr("Cloc&k")                },
        {filter_type::start,           "cbStart",           tr("&Start")                },
        {filter_type::resume,          "cbContinue",        tr("Cont&inue")             },
        {filter_type::stop,            "cbStop",            tr("S&top")                 },
        {filter_type::activeSensing,   "cbActiveSense",     tr("Acti&ve Sensing")       },
        {filter_type::systemReset,     "cbReset",           tr("&Reset")                },
    };
    constexpr int rows = 4;
    auto *const grid = new QGridLayout;
    m_messages.resize(std::size(messages));
    int place = 0;
    for (const auto &message : messages) {
        auto *const box = new QCheckBox(message.text);
        box->setObjectName(message.name);
        grid->addWidget(box, place % rows, place / rows);
        m_messages[message.type] = box;
        ++place;
    }
    return grid;
}

QBoxLayout *EventFilterDialog::layOutSelection(const Boxes &boxes, const QString &name)
{
    const struct {
        const char *name;
        QString text;
        quint32 bits;
    } selections[] = {
        {"btnSelectAll", tr("Select All"),  ~0u},
        {"btnSelectNo",  tr("Select None"), 0  },
    };
    auto *const layout = new QHBoxLayout;
    for (const auto &selection : selections) {
        auto *const button = new QPushButton(selection.text);
        button->setObjectName(selection.name + name);
        button->setAutoDefault(false);
        connect(button, &QPushButton::pressed, this,
                [&boxes, bits = selection.bits] { checkBits(boxes, bits); });
        layout->addWidget(button);
    }
    layout->addStretch();
    return layout;
}
