#include "app/ui_scenes.h"

#include "account-ui/account_ui.h"
#include "app/main_window.h"
#include "model/document/document_context.h"
#include "model/files/preset_file.h"
#include "sharing/browser_pane.h"
#include "sharing/snapshot_source.h"

#include <QApplication>
#include <QDir>
#include <QEventLoop>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QTimer>

#include <iostream>

namespace {

struct Scenes {
    QStringList names;
    QString preset;   // empty: an empty one
    QString snapshot; // of shared presets
    QDir output;
    QSize windowSize;
};

// These return what is wrong, or nothing.

QString readConfiguration(const QString &path, Scenes &scenes)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return "Cannot read " + path;
    const QJsonObject json = QJsonDocument::fromJson(file.readAll()).object();
    if (!json["fixtureRoot"].isString() || !json["outputFolder"].isString() ||
        !json["scenes"].isArray())
        return path + " must have \"fixtureRoot\", \"outputFolder\" and \"scenes\".";

    const QDir folder = QFileInfo(path).absoluteDir();
    const QDir fixtures = folder.filePath(json["fixtureRoot"].toString());
    scenes.names = json["scenes"].toVariant().toStringList();
    if (json.contains("preset"))
        scenes.preset = fixtures.filePath(json["preset"].toString());
    scenes.snapshot = fixtures.filePath("presetgarden");
    scenes.output = folder.filePath(json["outputFolder"].toString());
    scenes.windowSize = {json["width"].toInt(1280), json["height"].toInt(800)};
    return scenes.output.mkpath(".") ? QString() : "Cannot make " + scenes.output.path();
}

QString openPreset(MainWindow &window, const QString &path)
{
    const Result<LoadedPreset> loaded = PresetFile(DocumentContext(window.document())).read(path);
    if (!loaded)
        return loaded.error();
    window.workbench().installDocument(loaded->preset, path);
    return {};
}

QString loadSnapshot(const MainWindow &window, const QString &folder)
{
    PresetgardenModel &model = window.findChild<PresetgardenBrowser *>()->model();
    const Result<> loaded = PresetgardenSnapshotSource::load(model, folder);
    return loaded ? QString() : loaded.error();
}

void handleEvents()
{
    constexpr int duration = 200; // ms
    QEventLoop loop;
    QTimer::singleShot(duration, &loop, &QEventLoop::quit);
    loop.exec();
}

void showSharingScene(const MainWindow &window, const QString &name)
{
    window.findChild<QDockWidget *>("presetgardenWidget")->raise();
    handleEvents(); // until the pane has its size
    window.findChild<PresetgardenBrowser *>()->applySceneState(name);
}

// Gives the widget that shows the scene; null for an unknown one.
QWidget *showScene(MainWindow &window, const QString &name)
{
    if (name.startsWith("account-"))
        return window.account().applySceneState(name);
    if (PresetgardenModel::isScene(name))
        showSharingScene(window, name);
    else if (name != "main")
        return nullptr;
    return &window;
}

QString renderScene(MainWindow &window, const QString &name, const QDir &output, QJsonArray &report)
{
    QWidget *const shown = showScene(window, name);
    if (!shown)
        return "Unknown scene: " + name;
    handleEvents();
    const QString picture = name + ".png";
    QJsonObject entry = window.account().sceneReport();
    entry["name"] = name;
    entry["image"] = picture;
    report += entry;

    const bool isSaved = shown->grab().save(output.filePath(picture));
    if (shown != &window)
        shown->close();
    return isSaved ? QString() : "Cannot write " + output.filePath(picture);
}

QString writeReport(const QJsonArray &scenes, const QString &path)
{
    const QJsonObject report{
        {"sessionType", qEnvironmentVariable("XDG_SESSION_TYPE")         },
        {"snapshot",    qApp->property("editorUiSnapshot").toJsonObject()},
        {"scenes",      scenes                                           },
    };
    QFile file(path);
    const bool isWritten = file.open(QIODevice::WriteOnly) &&
                           file.write(QJsonDocument(report).toJson()) > 0 && file.flush();
    return isWritten ? QString() : "Cannot write " + path;
}

QString render(MainWindow &window, const QString &configurationFile)
{
    Scenes scenes;
    QString problem = readConfiguration(configurationFile, scenes);
    if (problem.isEmpty())
        problem = loadSnapshot(window, scenes.snapshot);
    if (problem.isEmpty() && !scenes.preset.isEmpty())
        problem = openPreset(window, scenes.preset);
    window.resize(scenes.windowSize);

    QJsonArray rendered;
    for (const QString &name : scenes.names) {
        if (problem.isEmpty())
            problem = renderScene(window, name, scenes.output, rendered);
    }
    return problem.isEmpty() ? writeReport(rendered, scenes.output.filePath("report.json"))
                             : problem;
}

} // namespace

int renderScenes(MainWindow &window, const QString &configurationFile)
{
    const QString problem = render(window, configurationFile);
    if (problem.isEmpty())
        return EXIT_SUCCESS;
    std::cerr << qPrintable(problem) << std::endl;
    return EXIT_FAILURE;
}
