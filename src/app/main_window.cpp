/*
 * Puts the editor's window together: the constructor makes the panes and wires them to the
 * workbench and its document. From then on signals carry the control: a selection in the grid
 * reaches the properties and the monitor probe, and an exchange of presets takes the document from
 * the grid and gives it back. Services and the local API start later, on a call from main. At the
 * end main calls wrapUp and then stopServices, and the destructor takes the parts down before the
 * workbench they refer to.
 */
#include "app/main_window.h"

#include "account-ui/account_ui.h"
#include "app/help_browser.h"
#include "app/monitor_probe.h"
#include "automation/zentrix_local_api_server.h"
#include "base/usage.h"
#include "base/zoom.h"
#include "catalog/parameter_catalog.h"
#include "mcp-common/discovery_record.h"
#include "services/services.h"
#include "sharing/shared_presets.h"
#include "views/description/description_pane.h"
#include "views/device/device_commands.h"
#include "views/dialogs/mapping_dialog.h"
#include "views/dialogs/port_name_commands.h"
#include "views/grid/pipeline_view.h"
#include "views/grid/pipes_list.h"
#include "views/monitor/event_monitor.h"
#include "views/properties/properties_pane.h"

#include <QFileSystemWatcher>
#include <QLabel>
#include <QPointer>
#include <QRandomGenerator>
#include <QScreen>
#include <QStatusBar>
#include <QToolBar>
#include <QWindow>

// The members are initialized in the order of their declaration, not of this list. That order
// matters beyond the Tab key: the monitor is built on the model of m_properties, and
// m_propertiesStates takes the pane itself, so both must be declared after it.
MainWindow::MainWindow(const QByteArray &sharingService)
    : m_palette(new PipesList(this)),
      m_sharedPresets(std::make_unique<SharedPresets>(
          sharingService, PresetInserter(m_document, m_questions, this), *this)),
      m_grid(new PipelineView(this)), m_properties(new PropertiesPane(m_bench.names(), this)),
      m_description(new DescriptionPane(m_document, this)),
      m_monitor(new EventMonitor(m_properties->model(), this)), m_help(new HelpBrowser(this)),
      m_deviceStatus(new QLabel(this)), m_propertiesStates(*m_properties, m_bench.deviceInfo())
{
    setDpiCallback([this] { return logicalDpi(this); });
    // Handing over a function leaves ParameterCatalog::instance() uncalled until the document asks
    // for it.
    m_document.setCatalogSource([] { return &ParameterCatalog::instance(); });

    m_grid->setObjectName("pipelineView");
    m_palette->setObjectName("pipesList");
    m_monitor->setObjectName("eventMonitor");
    setCentralWidget(m_grid);
    m_panes.add(Qt::LeftDockWidgetArea, "pipesWidget", tr("Pipes"), m_palette);
    QWidget &browser = m_sharedPresets->browser();
    m_panes.add(Qt::LeftDockWidgetArea, "presetgardenWidget", browser.windowTitle(), &browser);
    m_panes.add(Qt::RightDockWidgetArea, "propertiesWidget", tr("Properties"), m_properties);
    m_panes.add(Qt::RightDockWidgetArea, "eventMonitorWidget", tr("MIDI Monitor"), m_monitor);
    m_panes.add(Qt::RightDockWidgetArea, "helpWidget", tr("Help"), m_help);
    m_panes.add(Qt::BottomDockWidgetArea, "descriptionWidget", tr("Description"), m_description);
    m_deviceStatus->setObjectName("syncStatusText");
    m_deviceStatus->setTextFormat(Qt::PlainText); // it shows the name of the device
    statusBar()->addPermanentWidget(m_deviceStatus);
    setAcceptDrops(true);
    qApp->installEventFilter(this);

    // The order counts: createAccount dereferences the tool bar that it finds by name and takes an
    // action from m_commands, so both must exist by then.
    createMenus();
    createServices();
    createToolBar();
    createAccount();
    connectParts();
    connectDeviceParts();
    connectMonitor();
    connectSharedPresets();
    serveProperties(*m_properties);
    // Comes after the connections: if this changes the selection, onSelectedPipeChanged runs and
    // needs the probe that connectMonitor has made.
    m_grid->setDocument(&m_document, &m_questions);
    restoreSettings();
    showHelp(HelpTopic::Start);
    updateTitle();
    // No signal has told the status yet, so the first text of the label is set by hand.
    onSyncStatusChanged();
    m_palette->setFocus();
}

// The panes show the document, so they go before the workbench.
MainWindow::~MainWindow()
{
    wrapUp();
    m_sharedPresets.reset(); // handles events, so before any other part goes
    // The API's function for the selected pipe reads m_grid, which is deleted further down.
    m_localApi.reset();
    m_services.reset();
    // The callback holds `this`.
    setDpiCallback({});
    // Left to the base class, the child widgets would be deleted only after the members, m_bench
    // and its document among them, had gone.
    qDeleteAll(findChildren<QDockWidget *>());
    delete centralWidget();
}

// Runs once, though both main and the destructor call it. The flag is set before the work, so a
// call that arrives in the midst of it returns too.
void MainWindow::wrapUp()
{
    if (std::exchange(m_isWrappedUp, true))
        return;
    recordUsage("exit", m_aiTools.usageState());
    // The API stops before the device is disconnected, as one of its clients could open a link
    // again. It is null when startLocalApi has not run, for instance when main only renders
    // scenes.
    if (m_localApi)
        m_localApi->stop();
    m_bench.disconnectDevice();
    m_account->wrapUp();
}

void MainWindow::createAccount()
{
    m_account = std::make_unique<AccountUi>(*this, *findChild<QToolBar *>("mainToolBar"),
                                            m_commands.action("actionConfigureAiTools"));
    connect(m_account.get(), &AccountUi::contextHelpRequested, this,
            [this] { showHelp(HelpTopic::Account); });
}

void MainWindow::createServices()
{
    // The bound functions hold `this`, so the services must not outlive the window; the destructor
    // resets them first.
    m_services = std::make_unique<Services>(ServiceHost{
        *this, m_bench, m_commands, std::bind_front(&MainWindow::confirmUnsavedChanges, this),
        std::bind_front(&MainWindow::closeForUpdate, this)});
    // Both panes show texts from the catalog. The grid paints in its viewport, so that is what has
    // to be updated.
    connect(m_services.get(), &Services::catalogChanged, this, [this] {
        m_properties->model().refreshTexts();
        m_grid->viewport()->update();
    });
}

void MainWindow::startServices(const ServiceAddresses &addresses)
{
    m_services->start(addresses);
    m_aiTools.start();
}

// Main calls this after wrapUp and passes the same 650 ms that it has just given to the exit
// deadline.
void MainWindow::stopServices(std::chrono::milliseconds timeLeft) { m_services->wrapUp(timeLeft); }

// The window closes only when the browser has the address: the program's end would cancel the call.
void MainWindow::closeForUpdate(const QUrl &download)
{
    // The answer may come when the window is gone, hence the QPointer. The version is taken now,
    // so that onDownloadLaunched can tell whether the preset has changed since.
    const auto onLaunched = [window = QPointer(this), download,
                             version = m_document.getVersion()](zxbrowser::Result result) {
        if (window)
            window->onDownloadLaunched(download, result, version);
    };
    // The dialog that has offered the update may still have the focus, and is about to go.
    zxbrowser::openUrl(download, zxbrowser::Context::forWindow(windowHandle()), onLaunched);
    // Keeps the user from editing the preset until onDownloadLaunched enables the window again.
    setEnabled(false);
}

// Accepted and Deferred close the window, Failed shows the address to the user, and after another
// result the window just goes on.
void MainWindow::onDownloadLaunched(const QUrl &download, zxbrowser::Result result,
                                    std::size_t versionBefore)
{
    setEnabled(true); // or a question would be disabled too
    using enum zxbrowser::Result;
    const bool isLaunched = result == Accepted || result == Deferred;
    // An AI client may have changed the preset since the question about unsaved changes.
    m_closingForUpdate = isLaunched && m_document.getVersion() == versionBefore;
    // With version 41 at the launch and 41 now, the answer about unsaved changes still holds. With
    // 42 now the flag is false, and closing does not count as already confirmed.
    if (isLaunched)
        close();
    else if (result == Failed)
        showError(tr("No browser could be started. You can download the new editor at %1")
                      .arg(download.toString()));
}

void MainWindow::startLocalApi(const ApiAccount &account)
{
    // An AI client may still hold a version of another editor, or of the one before a restart. So
    // the edits of each run get versions above a number of its own.
    m_document.skipVersions(QRandomGenerator::global()->bounded(1'000'000'000));
    // The server gets a function instead of an index, so it can ask for the pipe that is selected
    // at the time of a request.
    m_localApi = std::make_unique<ZentrixLocalApiServer>(
        m_bench, [this] { return m_grid->currentSourceIndex(); });
    // The signal tells only of later changes, so the present state is passed on first.
    m_localApi->setTelemetryEnabled(m_services->isTelemetryOn());
    connect(m_services.get(), &Services::telemetryChanged, m_localApi.get(),
            &ZentrixLocalApiServer::setTelemetryEnabled);
    // Copies the account, because the reference ends with this method while the connection below
    // lives on.
    const auto applyAiToolsState = [this, account] {
        if (m_aiTools.isEnabled()) {
            m_localApi->start(account);
            return;
        }
        m_localApi->stop();
        QFile::remove(discoveryFilePath()); // maybe of another window, whose switch this is too
    };
    // The signal reports a switch made later; the direct call after it applies the state at the
    // start. With the server as context, the connection ends when the destructor resets it.
    connect(&m_aiTools, &AiTools::enabledConfirmed, m_localApi.get(), applyAiToolsState);
    applyAiToolsState();
    // The record of another window goes when it closes, but also when AI tools are switched off.
    auto *const records = new QFileSystemWatcher({mcpStateDirectory()}, m_localApi.get());
    // The switch tells the two cases apart. If it is still on, another window has closed and this
    // one puts its own record there; if it is off, the record must stay away.
    connect(records, &QFileSystemWatcher::directoryChanged, m_localApi.get(), [this] {
        if (AiTools::isSwitchedOn())
            m_localApi->advertiseAgain();
    });
}

void MainWindow::connectParts()
{
    // Shared by three signals: a new version of the document, a move in the undo stack, and a
    // change in what the grid can remove.
    const auto updateActions = [this] { m_commands.updateActions(); };
    m_document.setPropertiesStateStore(&m_propertiesStates);
    connect(&m_document, &PipelineModel::versionChanged, this, updateActions);
    connect(&m_bench.undoStack(), &QUndoStack::indexChanged, this, updateActions);
    connect(&m_bench, &Workbench::modifiedChanged, this, &MainWindow::updateTitle);
    connect(&m_bench, &Workbench::presetAboutToBeExchanged, this,
            &MainWindow::onPresetAboutToBeExchanged);
    connect(&m_bench, &Workbench::presetExchanged, this, &MainWindow::onPresetExchanged);
    connect(m_description, &DescriptionPane::unstoredTextChanged, &m_bench,
            &Workbench::setDescriptionModified);
    connect(m_description, &DescriptionPane::textCut, this, &MainWindow::showNotice);
    for (const QScreen *const screen : QGuiApplication::screens())
        connect(screen, &QScreen::logicalDotsPerInchChanged, this, &MainWindow::onDpiChanged);
    connect(&m_aiTools, &AiTools::contextHelpRequested, this, &MainWindow::showHelp);
    connect(&m_properties->model(), &PipeModel::editPortNameRequested, this,
            &MainWindow::renamePorts);
    connect(&m_properties->model(), &PipeModel::modifiedLive, &m_bench, &Workbench::markModified);
    connect(m_palette, &PipesList::pipeChosen, m_grid, &PipelineView::addPipe);
    connect(m_grid, &PipelineView::adviceChanged, this, &MainWindow::showNotice);
    connect(m_grid, &PipelineView::removableChanged, this, updateActions);
    connect(m_grid, &PipelineView::selectedPipeChanged, this, &MainWindow::onSelectedPipeChanged);
    // Kept for onMappingStarted, which hands it to the next mapping dialog as the one to begin
    // with.
    connect(&m_document, &PipelineModel::latestMapping, this,
            [this](int slot, const ParamMapping &mapping) {
                m_latestMapping = {mapping, 0, static_cast<std::uint8_t>(slot)};
            });
}

void MainWindow::connectMonitor()
{
    m_monitor->hide(); // until its tab comes to the front
    // Must be made before the grid gets its document in the constructor, since
    // onSelectedPipeChanged uses it without a check.
    m_monitorProbe = new MonitorProbe(m_bench, *m_grid, *m_monitor);
    connect(m_monitor, &EventMonitor::focusGained, this,
            [this] { showHelp(HelpTopic::MidiMonitor); });
}

void MainWindow::connectSharedPresets()
{
    m_sharedPresets->browser().hide(); // until its tab comes to the front
    m_panes.keepWidth("pipesWidget");
    SharedPresets::addCommands(m_commands);
    connect(&m_document, &PipelineModel::presetgardenPresetDropped, m_sharedPresets.get(),
            &SharedPresets::onPresetDropped);
    connect(m_sharedPresets.get(), &SharedPresets::downloadAwaited, this,
            [this] { showNotice(tr("Downloading the preset...")); });
    // The list needs both signals to have the same type, so a third one must share their
    // signature.
    for (const auto opened : {&Workbench::presetExchanged, &Workbench::devicePresetTaken})
        connect(&m_bench, opened, m_sharedPresets.get(), &SharedPresets::forgetChosenPresets);
    connect(&m_sharedPresets->browser(), &PresetgardenBrowser::pressed, this,
            [this] { showHelp(HelpTopic::SharedPresets); });
}

// Lets go of the old preset while it still exists. Clearing comes after showPipe, so that it also
// drops whatever that call may have kept of the former pipe. The grid then has no document until
// onPresetExchanged.
void MainWindow::onPresetAboutToBeExchanged()
{
    m_propertiesStates.showPipe(0, m_document);
    m_propertiesStates.clear();
    m_grid->setDocument(nullptr);
}

// The counterpart of onPresetAboutToBeExchanged: without it the grid would stay without a
// document.
void MainWindow::onPresetExchanged()
{
    m_grid->setDocument(&m_document, &m_questions);
    m_description->reset();
}

// Also called when the selection is the same but the device has another preset, after
// devicePresetTaken and uploadDocument, because the pipe must be probed anew.
void MainWindow::onSelectedPipeChanged()
{
    m_propertiesStates.showPipe(m_document.getPipeIdAt(m_grid->currentSourceIndex()), m_document);
    m_monitorProbe->probeSelectedPipe();
}

void MainWindow::showEvent(QShowEvent *event)
{
    QMainWindow::showEvent(event);
    // The constructor cannot do this, as windowHandle() is null until the window has a native one.
    // A window may be shown repeatedly; UniqueConnection keeps onDpiChanged from running several
    // times for one move, and works only with a member function, not with a lambda.
    connect(windowHandle(), &QWindow::screenChanged, this, &MainWindow::onDpiChanged,
            Qt::UniqueConnection);
}

// The constructor calls this for the window's own pane. The connection holds a reference to the
// pane, which must therefore live as long as its model.
void MainWindow::serveProperties(PropertiesPane &properties)
{
    connect(&properties.model(), &PipeModel::mappingStarted, this,
            [this, &properties](pipe_id_t, const QModelIndex &, property::MappingOp operation) {
                onMappingStarted(properties, operation);
            });
}

// Learning works with the device through m_sync, and removing needs nothing from the user here.
// The other operations open the dialog, along with the help for it.
void MainWindow::onMappingStarted(PropertiesPane &properties, property::MappingOp operation)
{
    if (operation == property::LearnMapping)
        return learnMapping(properties.model(), m_sync, &properties);
    if (operation == property::RemoveMapping)
        return;
    showHelp(HelpTopic::Mapping);
    runMappingDialog(properties.model(), operation, m_latestMapping, &properties);
}

void MainWindow::renamePorts(int port)
{
    // Must stay a named local: a temporary would end at once, not after editPortNames.
    const auto command = m_bench.beginCommand();
    showHelp(HelpTopic::PortNaming);
    editPortNames(m_document, this, port);
}

// A newer notice replaces the one before it. The device's status stays visible meanwhile, because
// it is a permanent widget.
void MainWindow::showNotice(const QString &text)
{
    constexpr int duration = 5000; // ms
    statusBar()->showMessage(text, duration);
}

void MainWindow::openHelp()
{
    // Showing is not enough when the pane shares its place with others: raise() brings its tab to
    // the front.
    m_panes.pane("helpWidget")->show();
    m_panes.pane("helpWidget")->raise();
    m_help->setFocus();
}

void MainWindow::showHelp(HelpTopic topic)
{
    const QUrl page = helpTopicUrl(topic);
    // Setting the page that is already shown would scroll it back to the top and lose the reader's
    // place.
    if (m_help->source() != page)
        m_help->setSource(page);
}
