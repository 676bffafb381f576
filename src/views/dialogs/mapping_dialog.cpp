/*
 * Edits a MIDI mapping in a form and applies it to the pipe model. runMappingDialog chooses the
 * mapping to start from, shows the form and passes the result on. In the dialog, showMapping
 * spreads the packed fields over the widgets and mapping() packs them again, so the two must stay
 * mirror images. The type also decides how the id field reads, as a controller number with a
 * picker or as a note.
 */
#include "views/dialogs/mapping_dialog.h"

#include "base/message_boxes.h"
#include "model/pipes/port_names.h"
#include "views/properties/note_spin_box.h"
#include "views/properties/number_spin_box.h"
#include "views/properties/parameter_choice.h"
#include "views/properties/picker_spin_box.h"
#include "views/properties/pipe_model.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QVBoxLayout>

#include <algorithm>

using namespace property;

namespace {

constexpr int highestNumber = 127; // of a controller, a note or a value

class MappingDialog final : public QDialog
{
    // The class has no Q_OBJECT, so this gives tr its context. It can connect to signals of others
    // but can't declare its own.
    Q_DECLARE_TR_FUNCTIONS(MappingDialog)

public:
    MappingDialog(const MidiMappings::param_info_t &mapping, PipeModel &model, QWidget *parent);

    MidiMappings::param_info_t mapping() const; // the given one with what the form says

private:
    void layOutFields();
    void showMapping();
    void showId(int id);
    void chooseController();

    // Kept whole, because mapping() starts from it and so retains what the form has no field for.
    const MidiMappings::param_info_t m_before;
    PipeModel &m_model;
    // The layout makes these members children of the dialog. They are destroyed before the QDialog
    // base and leave its list of children then, so nothing is deleted twice.
    QComboBox m_port, m_type, m_mode;
    NumberSpinBox<QSpinBox> m_channel, m_low, m_high;
    CCPickerSpinBoxBase<NoteSpinBox> m_id;
    QCheckBox m_skip;
};

MappingDialog::MappingDialog(const MidiMappings::param_info_t &mapping, PipeModel &model,
                             QWidget *parent)
    : QDialog(parent, Qt::WindowTitleHint | Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint),
      m_before(mapping), m_model(model), m_id(nullptr, NoteValue{0, 0, highestNumber})
{
    setObjectName("MappingDialog");
    setWindowTitle(tr("Mapping"));
    // Items are added in numeric order, because the index in each of these three boxes is used
    // directly as the stored value.
    for (port_t port = 0; port < portCount; ++port)
        m_port.addItem(mappedPortName(model.pipeNameProvider(), port));
    for (const Option &source : options::mappingSources)
        m_type.addItem(source.label);
    for (const Option &mode : options::mappingModes)
        m_mode.addItem(mode.label);
    m_channel.setRange(1, 16);
    m_low.setRange(0, highestNumber);
    m_high.setRange(0, highestNumber);
    layOutFields();
    showMapping();
    // Connected after showMapping, which sets the id itself. A change of type keeps the number:
    // controller 60 becomes note 60.
    connect(&m_type, qOverload<int>(&QComboBox::currentIndexChanged), this,
            [this] { showId(m_id.note().value); });
    connect(&m_id.pickerButton(), &QToolButton::clicked, this, &MappingDialog::chooseController);
}

void MappingDialog::layOutFields()
{
    struct Field {
        const char *name;
        QString label;
        QWidget &widget;
    };
    const Field fields[] = {
        {"port",    tr("&Port:"),    m_port   },
        {"type",    tr("&Type:"),    m_type   },
        {"channel", tr("&Channel:"), m_channel},
        {"id",      tr("&Id:"),      m_id     },
        {"mode",    tr("Mode:"),     m_mode   },
        {"low",     tr("Low:"),      m_low    },
        {"high",    tr("High:"),     m_high   },
        {"skip",    tr("Drop:"),     m_skip   },
    };
    auto *const grid = new QGridLayout;
    constexpr int rows = 4;
    // Fills two columns of four rows from top to bottom. Field 5, "low", gets row 1 and column 2
    // for its label, with the widget in column 3. The array must hold exactly these eight fields.
    for (int i = 0; i < 2 * rows; ++i) {
        const Field &field = fields[i];
        const int row = i % rows, column = i / rows * 2;
        auto *const label = new QLabel(field.label);
        // The buddy gets the focus when the user presses the letter marked in the label.
        label->setBuddy(&field.widget);
        field.widget.setObjectName(field.name);
        grid->addWidget(label, row, column, Qt::AlignRight | Qt::AlignVCenter);
        grid->addWidget(&field.widget, row, column + 1);
    }
    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->setObjectName("buttonBox");
    connect(buttons, &QDialogButtonBox::accepted, this, &MappingDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &MappingDialog::reject);

    auto *const layout = new QVBoxLayout(this);
    layout->addLayout(grid);
    layout->addStretch();
    layout->addWidget(buttons);
}

void MappingDialog::showMapping()
{
    const ParamMapping &mapping = m_before.mapping;
    m_port.setCurrentIndex(mapping.port());
    m_type.setCurrentIndex(mapping.source());
    m_mode.setCurrentIndex(mapping.mode());
    // Channels are stored from 0 to 15 and shown from 1 to 16; mapping() subtracts the 1 again.
    m_channel.setValue(mapping.channel() + 1);
    m_low.setValue(mapping.low);
    m_high.setValue(mapping.high);
    m_skip.setChecked(mapping.skipsPipelines());
    // Must follow the setting of the type, which showId reads from the box.
    showId(m_before.slot);
}

MidiMappings::param_info_t MappingDialog::mapping() const
{
    // Begins with the original entry and overwrites what the form covers. With no type chosen the
    // index is -1, and -1 & 3 gives 3.
    MidiMappings::param_info_t entry = m_before;
    ParamMapping &mapping = entry.mapping;
    // No choice of a type is the one that has no name.
    const auto source = static_cast<ParamMapping::Source>(m_type.currentIndex() & 3);
    const auto mode = static_cast<ParamMapping::Mode>(m_mode.currentIndex());
    // The port goes into the upper four bits and the channel into the lower: port 2 with channel 5
    // shown gives 0x24.
    mapping.portAndChannel =
        static_cast<std::uint8_t>(m_port.currentIndex() << 4 | (m_channel.value() - 1));
    mapping.low = static_cast<std::uint8_t>(m_low.value());
    mapping.high = static_cast<std::uint8_t>(m_high.value());
    mapping.flags = ParamMapping::packFlags(source, mode, m_skip.isChecked());
    // Clears the top bit and keeps the other seven, so 0x85 becomes 0x05.
    mapping.link[1] &= 0x7F; // not being applied
    entry.slot = static_cast<std::uint8_t>(m_id.note().value);
    return entry;
}

// Controllers are numbers; notes read as the user has chosen.
void MappingDialog::showId(int id)
{
    const bool isController = m_type.currentIndex() == ParamMapping::ControlChange;
    m_id.pickerButton().setVisible(isController);
    m_id.layOutField();
    // Changes a copy of the present note, so that its remaining fields survive. An id above the
    // limit is capped: 200 becomes 127.
    NoteValue note = m_id.note();
    note.value = std::min(id, highestNumber);
    note.displayStyle = isController ? NoteValue::Numbers : NoteValue::ApplicationStyle;
    m_id.setNote(note);
}

void MappingDialog::chooseController()
{
    const int controller = pickControllerNumber(m_model.document(), this);
    // A negative number means that no controller was picked, and the id stays. Controller 0 is a
    // valid choice.
    if (controller >= 0)
        showId(controller);
}

} // namespace

void runMappingDialog(PipeModel &model, MappingOp operation, MidiMappings::param_info_t &latest,
                      QWidget *parent)
{
    // Editing starts from the selected mapping. Other operations start from what the caller passes
    // in `latest`, such as the result of an earlier run.
    if (operation == EditMapping)
        latest = model.mappingIndex().data(MappingInfoRole).value<MidiMappings::param_info_t>();
    MappingDialog dialog(latest, model, parent);
    if (dialog.exec() != QDialog::Accepted) {
        model.stopMapping();
        return;
    }
    // Stored before it is applied, so `latest` holds the user's entries even if the model refuses
    // them and a warning is shown.
    latest = dialog.mapping();
    if (const Result<> mapped = model.applyLearnedMapping(latest); !mapped)
        showWarning(parent, dialog.windowTitle(), mapped.error());
}
