#pragma once

#include "sharing/presetgarden_browser.h"
#include "views/grid/preset_inserter.h"

class Commands;

class QMimeData;

// Takes shared presets from their pane into the open preset. Delete it while the window is still
// whole: it handles events until the pane's last request has ended.
class SharedPresets final : public QObject
{
    Q_OBJECT

public:
    // `origin`: the service's "https://host". The pane is a child of the window.
    SharedPresets(const QByteArray &origin, const PresetInserter &inserter, QWidget &window);
    ~SharedPresets() override;

    PresetgardenBrowser &browser() const { return *m_browser; }
    static void addCommands(Commands &commands);
    // Presets whose preview has not opened yet were chosen for the preset that was open.
    void forgetChosenPresets();

public slots:
    // `row`: an index of the open preset.
    void onPresetDropped(const QModelIndex &row, const QMimeData *data);

signals:
    void downloadAwaited(); // by a preset that was dropped

private:
    enum class Source { Activated, Dropped };

    struct ChosenPreset {
        SharedDownload download;
        QPersistentModelIndex row; // the preset goes above it, or to the end where it is invalid
        Source source;
    };

    void insertWhenPossible(const ChosenPreset &preset, bool wasPossible = false);
    void insertSharedPreset(const PresetDownload &download, const QPersistentModelIndex &row,
                            Source source);

    QWidget &m_window;
    const PresetInserter m_inserter;
    PresetgardenBrowser *const m_browser;
    std::optional<QObject> m_choices{std::in_place}; // the waiting previews end with this object
};
