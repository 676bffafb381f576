#include "account-ui/account_ui.h"
#include "account/account_log.h"
#include "app/exit_deadline.h"
#include "app/look.h"
#include "app/main_window.h"
#include "app/ui_scenes.h"
#include "automation/api_account.h"
#include "base/path_option.h"
#include "browser-launch/browser_launcher.h"
#include "catalog/parameter_catalog.h"
#include "core/user_folders.h"
#include "model/pipes/edit_values.h"
#include "product.h"
#include "product_keys.h"
#include "services/services.h"
#include "views/browser/parameter_picker_model.h"

#include <QApplication>
#include <QDir>
#include <QTemporaryDir>
#include <QTimer>

#include <csignal>
#include <iostream>
#include <optional>

namespace {

constexpr int badUsage = 2;
// For what still waits for a host or the keyring: the program is gone a second after its window.
constexpr std::chrono::milliseconds patienceAtEnd(650);

void writeMessage(QtMsgType type, const QMessageLogContext &context, const QString &message)
{
#ifdef NDEBUG
    if (type == QtDebugMsg)
        return;
#endif
    std::cerr << qPrintable(qFormatLogMessage(type, context, message)) << std::endl;
}

int refuse(const QString &reason)
{
    std::cerr << qPrintable(reason) << std::endl;
    return badUsage;
}

// The files that the command line names; empty where it names none.
struct Options {
    QString scenes, database;
};

Result<Options> parseOptions(int argc, char *argv[])
{
    QStringList arguments;
    for (int i = 0; i < argc; ++i)
        arguments += QString::fromLocal8Bit(argv[i]);
    const Result<QString> scenes = parsePathOption(arguments, {"--ui-test-config", "file"});
    if (!scenes)
        return failed(scenes.error());
    const Result<QString> database = parsePathOption(arguments, {"--nrpndb", "database path"});
    if (!database)
        return failed(database.error());
    return Options{*scenes, *database};
}

// Settings, data and caches go into this folder from now on.
void useHome(const QDir &home)
{
    qputenv("HOME", home.path().toLocal8Bit());
    qputenv("XDG_CONFIG_HOME", home.filePath("config").toLocal8Bit());
    qputenv("XDG_DATA_HOME", home.filePath("data").toLocal8Bit());
    qputenv("XDG_CACHE_HOME", home.filePath("cache").toLocal8Bit());
}

// Nothing here is drawn with OpenGL. Qt would load it all the same for the first window, which
// takes twice the time and memory. Programs that start from here later get their own choice.
class WithoutOpenGl
{
public:
    WithoutOpenGl() : m_isUndecided(qEnvironmentVariableIsEmpty(integration))
    {
        if (m_isUndecided)
            qputenv(integration, "none");
    }
    ~WithoutOpenGl()
    {
        if (m_isUndecided)
            qunsetenv(integration);
    }

private:
    static constexpr char integration[] = "QT_XCB_GL_INTEGRATION";
    const bool m_isUndecided;
};

void nameApplication()
{
    QApplication::setApplicationName(product::editorName);
    QApplication::setOrganizationName(product::maker);
    QApplication::setApplicationVersion(product::version);
}

ServiceAddresses makersServices()
{
    const auto key = [](const char *base64) { return PublicKey{QByteArray::fromBase64(base64)}; };
    const UpdateCheck::Source feed{product::updateSite, key(product::feedKey),
                                   product::embeddedNewsFeed};
    const EditorTelemetry::Collector collector{product::telemetrySite, key(product::telemetryKey)};
    return {feed, QUrl(product::catalogUrl), collector};
}

// Builds the parameter browser's rows ahead, so that it opens at once.
void prepareParameterBrowser() { ParameterPickerModel::prepare(ParameterCatalog::instance()); }

} // namespace

int main(int argc, char *argv[])
{
    ignoreRelativeUserFolders();
    std::signal(SIGPIPE, SIG_IGN);        // a broken connection is a failed write, not the end
    std::optional<ExitDeadline> deadline; // outlives all else
    qInstallMessageHandler(writeMessage);
    const Result<Options> options = parseOptions(argc, argv);
    if (!options)
        return refuse(options.error());
    const bool rendersScenes = !options->scenes.isEmpty();
    std::optional<QTemporaryDir> home;
    if (rendersScenes)
        useHome(home.emplace().path());

    std::optional<WithoutOpenGl> withoutOpenGl(std::in_place);
    QApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
    QApplication application(argc, argv);
    nameApplication();
    application.setProperty("editorUiTestMode", rendersScenes);
    registerEditorValueTypes();
    zxaccount::startAccountLog(zxaccount::defaultConfig());
    if (!options->database.isEmpty()) {
        if (const Result<> loaded = ParameterCatalog::loadFromPath(options->database); !loaded)
            return refuse(loaded.error());
    }
    zxbrowser::installUrlHandler();
    installLook(application);

    MainWindow window(product::sharingSite);
    window.show();
    withoutOpenGl.reset();
    if (rendersScenes)
        return renderScenes(window, options->scenes);
    // None of these holds up the first painting of the window.
    QTimer::singleShot(100, &window, [&window] { window.startServices(makersServices()); });
    QTimer::singleShot(100, &window, [&window] {
        window.account().open(zxaccount::defaultConfig(), zxaccount::createPlatformSecrets());
        window.startLocalApi(accountInKeyring(zxaccount::defaultConfig()));
    });
    QTimer::singleShot(100, &window,
                       [&window] { ParameterCatalog::openAhead(window, prepareParameterBrowser); });
    const int exitCode = QApplication::exec();
    window.wrapUp();
    deadline.emplace(patienceAtEnd, exitCode);
    window.stopServices(patienceAtEnd);
    return exitCode;
}
