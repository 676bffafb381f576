#include "app/look.h"
#include "app/main_window.h"
#include "app/ui_scenes.h"
#include "base/path_option.h"
#include "catalog/parameter_catalog.h"
#include "model/pipes/edit_values.h"
#include "product.h"
#include "views/browser/parameter_picker_model.h"

#include <QApplication>
#include <QDir>
#include <QTemporaryDir>
#include <QTimer>

#include <iostream>
#include <optional>

namespace {

constexpr int badUsage = 2;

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

// Settings and caches go there from now on.
void useHome(const QDir &home)
{
    qputenv("HOME", home.path().toLocal8Bit());
    qputenv("XDG_CONFIG_HOME", home.filePath("config").toLocal8Bit());
    qputenv("XDG_DATA_HOME", home.filePath("data").toLocal8Bit());
    qputenv("XDG_CACHE_HOME", home.filePath("cache").toLocal8Bit());
}

// Nothing here is drawn with OpenGL. Qt would load it all the same, which doubles the time until
// the window stands, and its memory.
constexpr char openGlSwitch[] = "QT_XCB_GL_INTEGRATION";

// The parameter browser then opens at once.
void prepareParameterBrowser() { ParameterPickerModel::prepare(ParameterCatalog::instance()); }

} // namespace

int main(int argc, char *argv[])
{
    qInstallMessageHandler(writeMessage);
    QStringList arguments;
    for (int i = 0; i < argc; ++i)
        arguments += QString::fromLocal8Bit(argv[i]);
    QString scenes, database, problem;
    if (!parsePathOption(arguments, {"--ui-test-config", "file path"}, scenes, problem) ||
        !parsePathOption(arguments, {"--nrpndb", "database path"}, database, problem))
        return refuse(problem);

    std::optional<QTemporaryDir> home;
    if (!scenes.isEmpty())
        useHome(home.emplace().path());

    const QByteArray openGl = qgetenv(openGlSwitch);
    if (openGl.isEmpty())
        qputenv(openGlSwitch, "none");
    QApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
    QApplication application(argc, argv);
    QApplication::setApplicationName("Zentrix Editor");
    QApplication::setOrganizationName("Vornik");
    QApplication::setApplicationVersion(product::version);
    registerEditorValueTypes();
    if (!database.isEmpty() && !ParameterCatalog::loadFromPath(database, problem))
        return refuse(problem);
    installLook(application);

    MainWindow window;
    window.show();
    if (openGl.isEmpty())
        qunsetenv(openGlSwitch); // not for programs that start from here
    if (!scenes.isEmpty())
        return renderScenes(window, scenes);

    QTimer::singleShot(1000, prepareParameterBrowser);
    return QApplication::exec();
}
