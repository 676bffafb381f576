#pragma once

#include "base/async_task_manager.h"
#include "sharing/client.h"
#include "sharing/preset_download.h"

#include <QAbstractItemModel>
#include <QPixmap>
#include <QTimer>

class FetchPGPatchPageTask;
class InitPGClientTask;

// The shared presets that a search has found so far. While the model waits for the service, and
// after a failure, one more row follows them. Where the application has the property
// "editorUiTestMode" it shows a snapshot instead, and never talks to the service.
class PresetgardenModel final : public QAbstractItemModel
{
    Q_OBJECT

public:
    enum State {
        STATE_NONE,
        STATE_INITIALIZING,
        STATE_INITIALIZING_ERROR,
        STATE_INITIALIZING_DONE,
        STATE_QUERYING,
        STATE_QUERYING_MORE,
        STATE_QUERYING_ERROR, // also where a page came without presets
        STATE_IDLING
    };
    Q_ENUM(State)

    enum Role {
        ROLE_TITLE = Qt::UserRole,
        ROLE_EXCERPT,
        ROLE_DESCRIPTION, // the excerpt, until the full record is there
        ROLE_IMAGE,
        ROLE_THUMBNAIL,
        ROLE_TYPE,
        ROLE_TAG,      // the category that the column numbers
        ROLE_NUM_TAGS, // how many categories there are
        ROLE_AUTHOR,
        ROLE_PATCH,
        ROLE_PATCH_EX,
        ROLE_TOTAL_ITEMS // on all pages; of any index
    };
    Q_ENUM(Role)

    enum Type { TYPE_ITEM, TYPE_BUSY_INDICATOR, TYPE_QUERYING_ERROR };
    Q_ENUM(Type)

    // Its texts are plain.
    struct Preset {
        presetgarden::Patch patch;
        QImage image;
        QPixmap thumbnail;
        std::optional<presetgarden::PatchExtended> details = {};
        QByteArray file = {}; // only in a snapshot
    };

    // `origin`: the service's "https://host".
    explicit PresetgardenModel(const QByteArray &origin, QObject *parent = nullptr);
    ~PresetgardenModel() override;

    // Goes on line and runs the stored query; after a failure it tries again.
    void initialize(const QByteArray &caBundlePath);
    void setQuery(const presetgarden::QueryParams &params) { m_params = params; }
    void search(const presetgarden::QueryParams &params); // ignored until the model is on line
    void downloadPatch(const QPersistentModelIndex &index);
    // Starts a download too. The caller owns the data; null where there is nothing to drag.
    QMimeData *createMimeData(const QPersistentModelIndex &index);
    // For good. It handles events until the running task has ended, and tells nobody of it.
    void endTasks();

    State state() const { return m_state; }
    void setState(State state);
    presetgarden::result_t lastError() const { return m_lastResult; }
    static Type rowType(const QModelIndex &index);

    bool isInSnapshotMode() const { return m_isInSnapshotMode; }
    void showSnapshot(std::vector<Preset> presets, int total);
    static bool isScene(const QString &name);
    void applySceneState(const QString &scene);

    QModelIndex index(int row, int column = 0, const QModelIndex &parent = {}) const override;
    QModelIndex parent(const QModelIndex &) const override { return {}; }
    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    bool canFetchMore(const QModelIndex &parent = {}) const override;
    void fetchMore(const QModelIndex &parent = {}) override; // also after a failed page

signals:
    void stateChanged(PresetgardenModel::State state);
    void progressIndicatorUpdated(char c);
    // The answer to downloadPatch, good or bad. A search since then has made the index invalid.
    void fileDownloaded(const QPersistentModelIndex &index, const PresetDownload &download);

private:
    enum class Purpose { Activation, Drag };

    int presetCount() const { return int(m_presets.size()); }
    bool isPreset(const QModelIndex &index) const;
    QVariant extraRowData(int role) const;
    void animate();

    void fetchPage();
    SharedDownload startDownload(const QPersistentModelIndex &index, Purpose purpose);
    void onClientInitialized(const InitPGClientTask &task);
    void onPageFetched(const FetchPGPatchPageTask &task);
    void onPatchDownloaded(const QPersistentModelIndex &index, Purpose purpose,
                           const PresetDownload &download);

    const bool m_isInSnapshotMode;
    State m_state = STATE_NONE;
    presetgarden::result_t m_lastResult = presetgarden::RESULT_REQUEST_FAILED;
    std::vector<Preset> m_presets;
    quint64 m_total = 0;
    QTimer m_animation;
    char m_spinner = '-';

    presetgarden::Client m_client;
    presetgarden::QueryParams m_params;
    presetgarden::Query m_query;
    std::stop_source m_endOfSearch, m_endOfModel; // the first stops pages, the second the rest
    AsyncTaskManager m_tasks;
    AsyncTaskManager m_downloads; // They do not wait for the pictures of a page.
};
