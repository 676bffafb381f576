/*
 * Builds a window-modal dialog that shows a change log, with an offered update if there is one, or
 * a ready-made announcement. The constructor lays out widgets that the dialog owns and keeps the
 * offer hidden. After it, renderEntries() stores the log, picks at most one offer and renders,
 * while showMessage() fills the page directly. Each toggle of a check box renders again from the
 * stored log and preface. The answer leaves as the dialog's result code, through done().
 */
#include "services/whats_new_dialog.h"

#include "base/markdown.h"
#include "base/named_object.h"
#include "base/settings.h"
#include "base/usage.h"
#include "views/description/pg_description_browser.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QPushButton>
#include <QStyle>

namespace {

const Setting<QByteArray> savedGeometry{"whatsnew/geometry"};

constexpr char pageStart[] = R"(<html><head><link rel="stylesheet" type="text/css" )"
                             R"(href="zxi:///style_with_lists" /></head><body>)";
constexpr char pageEnd[] = "</body></html>";
constexpr char blankPage[] =
    R"(<div style="margin: auto;width: 50%;height: 50%;vertical-align: middle;)"
    R"(text-align: center;padding:70px 0;">)"
    "<p>&nbsp;</p><p>You are curious! :)</p><p>Here's some blank space:</p></div>";

} // namespace

WhatsNewDialog::WhatsNewDialog(QWidget &parent)
    : QDialog(&parent, Qt::WindowTitleHint | Qt::WindowSystemMenuHint | Qt::WindowCloseButtonHint),
      m_browser(named("browser", new PGDescriptionBrowser(this))),
      m_info(named("infoLabel", new QLabel(this))),
      m_filterLabel(named("lblShow", new QLabel(tr("Show:"), this))),
      m_showsEditor(named("cbEditor", new QCheckBox(tr("&Editor Changelog"), this))),
      m_showsFirmware(named("cbFirmware", new QCheckBox(tr("&Firmware Changelog"), this))),
      m_action(named("btnAction", new QPushButton(this))),
      m_close(named("btnOk", new QPushButton(tr("OK"), this)))
{
    setObjectName("WhatsNewDialog");
    setWindowTitle(tr("What's New?"));
    setWindowModality(Qt::WindowModal);
    m_browser->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    m_browser->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::LinksAccessibleByMouse);
    m_info->setWordWrap(true);
    m_info->hide();
    m_action->hide();
    m_close->setDefault(true);
    m_filterLabel->setBuddy(m_showsEditor);
    // reject() ends in done() with QDialog::Rejected, which is the value of NoUpdate.
    connect(m_close, &QPushButton::clicked, this, &QDialog::reject);

    auto *const row = new QHBoxLayout;
    row->addWidget(m_filterLabel);
    for (QCheckBox *const filter : {m_showsEditor, m_showsFirmware}) {
        // Checked before the connection exists, so that applyFilters() does not run here on an
        // empty log.
        filter->setChecked(true);
        connect(filter, &QCheckBox::toggled, this, &WhatsNewDialog::applyFilters);
        row->addWidget(filter);
    }
    row->addStretch();
    row->addWidget(m_action);
    row->addWidget(m_close);
    auto *const layout = new QVBoxLayout(this);
    layout->addWidget(m_browser);
    layout->addWidget(m_info);
    layout->addLayout(row);
    placeOver(parent);
}

// Restores the place of the last time. If restoreGeometry() refuses the saved bytes, the dialog is
// centred over the parent instead: a parent of 1500 x 1000 gives a size of 600 x 500.
void WhatsNewDialog::placeOver(const QWidget &parent)
{
    if (restoreGeometry(savedGeometry.value()))
        return;
    const QSize size(parent.width() * 2 / 5, parent.height() / 2);
    setGeometry(QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, size, parent.geometry()));
}

void WhatsNewDialog::renderEntries(const ChangeLog &log, const FeedVersionInfo &latest,
                                   const Occasion &occasion)
{
    // Stored first: the offers below and applyFilters() read the versions and the text from this
    // copy.
    m_log = log;
    if (occasion.useEmbedded)
        m_preface = "**Using built-in changelog, up to version " + log.editorVersion + ".**\n\n";
    // The editor goes first. When both are newer, only the editor is offered, and its text says
    // that the firmware comes after the restart.
    if (log.hasNewerEditor())
        offerEditor(latest);
    else if (log.hasNewerFirmware())
        offerFirmware(latest.firmware, occasion.required);
    const QVariantMap event{
        {"s",  static_cast<int>(occasion.scenario)},
        {"ev", latest.editor.version              },
        {"fv", latest.firmware.version            },
        {"eu", log.hasNewerEditor()               },
        {"fu", log.hasNewerFirmware()             },
        {"fr", occasion.required                  },
    };
    recordUsage("wn_shown", event);
    // Needed even though a change of a check box renders too: most offers leave the boxes as they
    // are.
    applyFilters();
}

void WhatsNewDialog::offerEditor(const FeedVersionInfo &latest)
{
    // The label shows rich text, so the version from the feed is escaped. Both values go into one
    // arg() call, which does not look for place markers inside the inserted text.
    const QString news = tr("<b>New Editor version %1 is available!</b> (Current version is %2). ")
                             .arg(latest.editor.version.toHtmlEscaped(), m_log.editorVersion);
    const QString alone =
        tr("Click the download button below to get the new version. The Editor will close.");
    const QString beforeFirmware =
        tr("<b>New Firmware version %1 is available too!</b> (Current version is %2).<br><br>"
           "First, update the Editor. After restarting with the new Editor version, you will be "
           "able to update the Firmware.")
            .arg(latest.firmware.version.toHtmlEscaped(), m_log.firmwareVersion);
    const QString action = tr("&Download Latest Editor");
    if (m_log.hasNewerFirmware())
        offer(DownloadEditor, tr("Editor Update Required First"), news + beforeFirmware, action);
    else
        offer(DownloadEditor, tr("Editor Update Available"), news + alone, action);
}

void WhatsNewDialog::offerFirmware(const online_version_t &latest, bool required)
{
    const QString info =
        tr("<b>New Firmware version %1 is available!</b>%2 (Current version is %3). Click the "
           "update button below to upgrade. The Zentrix's memory contents will be backed up and "
           "restored automatically.")
            .arg(latest.version.toHtmlEscaped(),
                 required ? tr(" <b>It is a required update!</b>") : QString(),
                 m_log.firmwareVersion);
    offer(UpdateFirmware,
          required ? tr("Firmware Update Required!") : tr("Firmware Update Available"), info,
          tr("Up&date Firmware"));
    // Clearing the box emits toggled(), so a required update renders the page at once, with the
    // firmware's entries alone. The log and the preface must be set by then.
    m_showsEditor->setChecked(!required);
}

// Turns the plain dialog into an offer whose button closes it with `choice` as the result. Call it
// once at most: each call adds another connection to the button.
void WhatsNewDialog::offer(Choice choice, const QString &title, const QString &info,
                           const QString &action)
{
    setWindowTitle(title);
    m_info->setText(info);
    m_info->show();
    m_action->setText(action);
    m_action->show();
    m_close->setText(tr("&Cancel")); // Still the default: the dialog opens by itself.
    connect(m_action, &QPushButton::clicked, this, [this, choice] { done(choice); });
}

// Builds the whole page anew from the stored log. With both boxes cleared there is nothing to
// list, and the blank page takes its place without the preface.
void WhatsNewDialog::applyFilters()
{
    const bool showsEditor = m_showsEditor->isChecked();
    const bool showsFirmware = m_showsFirmware->isChecked();
    const QString text = m_preface + m_log.markdown(showsEditor, showsFirmware);
    const QByteArray body =
        showsEditor || showsFirmware ? markdownToHtml(text.toUtf8(), TypedTags::Work) : blankPage;
    m_browser->setHtml(pageStart + body + pageEnd);
}

// The filters are hidden because toggling one would replace the message with the change log. The
// contents are set as they come, without the page frame that applyFilters() adds.
void WhatsNewDialog::showMessage(const NewsMessage &message)
{
    setWindowTitle(message.title.isEmpty() ? tr("\"What's New?\"") : message.title);
    m_browser->setHtml(message.contents);
    m_filterLabel->hide();
    m_showsEditor->hide();
    m_showsFirmware->hide();
}

// Both buttons and the window's close button end up here, so the geometry is saved whatever the
// user chose, before the base class hides the dialog.
void WhatsNewDialog::done(int result)
{
    recordUsage("wn_closed");
    savedGeometry.set(saveGeometry());
    QDialog::done(result);
}
