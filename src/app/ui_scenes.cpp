/*
 * Renders named scenes of the main window into PNG files and describes them in report.json in the
 * same folder. The configuration is read first, then the preset snapshot and an optional preset
 * are loaded, and only then are the scenes shown, given time to settle and grabbed one by one. All
 * scenes share one window, so what one leaves behind can show in the next and their order matters.
 * The first failure ends the run: pictures already saved stay, but no report is written.
 */
#include "app/ui_scenes.h"

#include "account-ui/account_ui.h"
#include "app/main_window.h"
#include "model/document/document_context.h"
#include "model/files/preset_file.h"
#include "sharing/presetgarden_browser.h"
#include "sharing/presetgarden_snapshot_source.h"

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
    QString preset;   // its file; empty: the window stays empty
    QString snapshot; // of shared presets
    QDir output;
    QSize windowSize;
};

// The fixture and output folders are relative to the folder of the configuration file, the preset
// to the fixture folder. For /a/ui.json with "fixtureRoot" "fix" and "preset" "p.zxp" this gives
// /a/fix/p.zxp. Absolute paths are kept.
Result<Scenes> readConfiguration(const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return failed("Cannot read " + path);
    // Malformed JSON gives an empty object, which the check below reports as missing keys.
    const QJsonObject json = QJsonDocument::fromJson(file.readAll()).object();
    if (!json["fixtureRoot"].isString() || !json["outputFolder"].isString() ||
        !json["scenes"].isArray())
        return failed(path + " must have \"fixtureRoot\", \"outputFolder\" and \"scenes\".");

    const QDir folder = QFileInfo(path).absoluteDir();
    const QDir fixtures = folder.filePath(json["fixtureRoot"].toString());
    Scenes scenes;
    scenes.names = json["scenes"].toVariant().toStringList();
    if (json.contains("preset"))
        scenes.preset = fixtures.filePath(json["preset"].toString());
    scenes.snapshot = fixtures.filePath("presetgarden");
    scenes.output = folder.filePath(json["outputFolder"].toString());
    // The defaults also replace values that aren't whole numbers.
    scenes.windowSize = {json["width"].toInt(1280), json["height"].toInt(800)};
    if (!scenes.output.mkpath("."))
        return failed("Cannot make " + scenes.output.path());
    return scenes;
}

Result<> openPreset(MainWindow &window, const QString &path)
{
    // The window's document is replaced only after the file was read, so a failure leaves it as it
    // was.
    const Result<LoadedPreset> loaded = PresetFile(DocumentContext(window.document())).read(path);
    if (!loaded)
        return failed(loaded.error());
    window.workbench().installDocument(loaded->preset, path);
    return {};
}

Result<> loadSnapshot(const MainWindow &window, const QString &folder)
{
    // The window is const, but findChild() still hands out a child that can be changed.
    PresetgardenModel &model = window.findChild<PresetgardenBrowser *>()->model();
    return PresetgardenSnapshotSource::load(model, folder);
}

// Runs the event loop for a fixed time so that pending layout and painting get done. It doesn't
// check for idleness: whatever takes longer is missing from the picture.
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
    // The account part decides about its own names; null from it ends up as an unknown scene too.
    if (name.startsWith("account-"))
        return window.account().applySceneState(name);
    if (PresetgardenModel::isScene(name))
        showSharingScene(window, name);
    else if (name != "main")
        return nullptr;
    return &window;
}

// Gives the entry of the scene in the report.
Result<QJsonObject> renderScene(MainWindow &window, const QString &name, const QDir &output)
{
    QWidget *const shown = showScene(window, name);
    if (!shown)
        return failed("Unknown scene: " + name);
    handleEvents();
    const QString picture = name + ".png";
    // Read after the events were handled, so it describes the state in the picture. The two keys
    // added below win over equal ones.
    QJsonObject entry = window.account().sceneReport();
    entry["name"] = name;
    // Just the file name, so the report stays valid when the whole folder is moved.
    entry["image"] = picture;

    // The result is kept instead of returning at once, so that an account widget is closed even if
    // saving fails. The main window stays open for the next scenes.
    const bool isSaved = shown->grab().save(output.filePath(picture));
    if (shown != &window)
        shown->close();
    if (!isSaved)
        return failed("Cannot write " + output.filePath(picture));
    return entry;
}

Result<> writeReport(const QJsonArray &scenes, const QString &path)
{
    const QJsonObject report{
        {"sessionType", qEnvironmentVariable("XDG_SESSION_TYPE")         },
        {"snapshot",    qApp->property("editorUiSnapshot").toJsonObject()},
        {"scenes",      scenes                                           },
    };
    QFile file(path);
    // write() may only fill the buffer; flush() brings out errors such as a full disk while they
    // can still be reported.
    const bool isWritten = file.open(QIODevice::WriteOnly) &&
                           file.write(QJsonDocument(report).toJson()) > 0 && file.flush();
    if (!isWritten)
        return failed("Cannot write " + path);
    return {};
}

Result<> render(MainWindow &window, const QString &configurationFile)
{
    const Result<Scenes> scenes = readConfiguration(configurationFile);
    if (!scenes)
        return failed(scenes.error());
    // Can be returned as it is, having the type of this function; errors of other result types are
    // wrapped anew.
    if (const Result<> loaded = loadSnapshot(window, scenes->snapshot); !loaded)
        return loaded;
    if (!scenes->preset.isEmpty()) {
        if (const Result<> opened = openPreset(window, scenes->preset); !opened)
            return opened;
    }
    window.resize(scenes->windowSize);

    QJsonArray entries;
    for (const QString &name : scenes->names) {
        const Result<QJsonObject> entry = renderScene(window, name, scenes->output);
        if (!entry)
            return failed(entry.error());
        // Entries keep the order of the configured names.
        entries += *entry;
    }
    return writeReport(entries, scenes->output.filePath("report.json"));
}

} // namespace

// The result is meant as the exit code of the process; the error goes to standard error.
int renderScenes(MainWindow &window, const QString &configurationFile)
{
    const Result<> rendered = render(window, configurationFile);
    if (rendered)
        return EXIT_SUCCESS;
    std::cerr << qPrintable(rendered.error()) << std::endl;
    return EXIT_FAILURE;
}
