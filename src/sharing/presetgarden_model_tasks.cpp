// What the list asks of the service, and what it does with the answers.

#include "sharing/presetgarden_model.h"

#include "sharing/presetgarden_file_mime_data.h"
#include "sharing/sharing_tasks.h"

using namespace presetgarden;

namespace {

constexpr char platformName[] = "Zentrix";
constexpr int presetsPerPage = 5;

} // namespace

// Serves as the first start and as the retry. After a failed query it repeats the search with the
// stored parameters, and the state that search() sets then makes the next check return. After a
// failed initialization it starts a new task.
void PresetgardenModel::initialize(const QByteArray &caBundlePath)
{
    if (m_state == STATE_QUERYING_ERROR)
        search(m_params);
    if (m_isInSnapshotMode || (m_state != STATE_NONE && m_state != STATE_INITIALIZING_ERROR))
        return;
    auto *const task = new InitPGClientTask(m_client, caBundlePath, m_endOfModel.get_token());
    connect(task, &IAsyncTask::finished, this, [this, task] { onClientInitialized(*task); });
    m_tasks.enqueue(task);
    setState(STATE_INITIALIZING);
}

void PresetgardenModel::onClientInitialized(const InitPGClientTask &task)
{
    // A task that finishes after endTasks() must not change the model any more.
    if (m_endOfModel.stop_requested())
        return;
    m_client = task.client;
    m_lastResult = task.result;
    // The state has to change before the search: search() returns at once while the model is
    // initializing, and also after a failure, so the call below needs no check of the result.
    setState(task.result < 0 ? STATE_INITIALIZING_ERROR : STATE_INITIALIZING_DONE);
    search(m_params);
}

void PresetgardenModel::search(const QueryParams &params)
{
    const bool isOnLine = m_state != STATE_NONE && m_state != STATE_INITIALIZING &&
                          m_state != STATE_INITIALIZING_ERROR;
    if (m_isInSnapshotMode || !isOnLine)
        return;
    m_params = params;
    m_params.platforms = IdList{m_client.platformId(platformName)};
    m_params.perPage = presetsPerPage;
    // Tasks of the previous search hold a token of the old stop source, which is stopped here. The
    // fresh source gives the next page a token that is not stopped yet.
    std::exchange(m_endOfSearch, {}).request_stop();

    setState(STATE_QUERYING);
    beginResetModel();
    m_presets.clear();
    m_total = 0;
    m_query = m_client.query(m_params);
    endResetModel();
    m_tasks.dropWaiting();
    fetchPage();
}

// After a failed query a view is told that there is no more, so it does not repeat the failing
// request by itself. fetchMore() still accepts that state, for a retry on demand.
bool PresetgardenModel::canFetchMore(const QModelIndex &) const
{
    return m_query.hasMore() && m_state != STATE_QUERYING_ERROR;
}

void PresetgardenModel::fetchMore(const QModelIndex &)
{
    if (m_isInSnapshotMode || (m_state != STATE_IDLING && m_state != STATE_QUERYING_ERROR))
        return;
    if (m_presets.empty()) // No busy row would show that the page is on its way.
        return search(m_params);
    // The new state keeps a second call out until this page has arrived. Two tasks that start from
    // the same m_query would bring the same page twice.
    setState(STATE_QUERYING_MORE);
    fetchPage();
}

void PresetgardenModel::fetchPage()
{
    auto *const task = new FetchPGPatchPageTask(m_client, m_query, m_endOfSearch.get_token());
    connect(task, &IAsyncTask::finished, this, [this, task] { onPageFetched(*task); });
    m_tasks.enqueue(task);
}

void PresetgardenModel::onPageFetched(const FetchPGPatchPageTask &task)
{
    if (task.isAbandoned())
        return;
    // Taken back before the result is looked at. A failed fetch has not advanced the query, so the
    // next attempt asks for the same page.
    m_query = task.query;
    m_total = m_query.total();
    m_lastResult = task.result;
    // Reached after a failure and also when nothing matched. Without entries the last row to
    // insert would lie before the first.
    if (task.entries.empty())
        return setState(STATE_QUERYING_ERROR);

    // The last row is included: with 5 presets listed and 3 new ones, these are rows 5 to 7.
    beginInsertRows({}, presetCount(), presetCount() + int(task.entries.size()) - 1);
    // A QPixmap belongs to the GUI thread, so the task delivers a QImage and the conversion
    // happens here.
    for (const auto &[patch, image, thumbnail] : task.entries)
        m_presets.push_back({patch, image, QPixmap::fromImage(thumbnail)});
    endInsertRows();
    setState(STATE_IDLING);
}

void PresetgardenModel::downloadPatch(const QPersistentModelIndex &index)
{
    if (isPreset(index))
        startDownload(index, Purpose::Activation);
}

QMimeData *PresetgardenModel::createMimeData(const QPersistentModelIndex &index)
{
    if (!isPreset(index))
        return nullptr;
    return new PresetgardenFileMimeData(startDownload(index, Purpose::Drag),
                                        m_presets[index.row()].thumbnail);
}

// The download ends with its last owner: a cancelled drag must not hold up the next preset.
SharedDownload PresetgardenModel::startDownload(const QPersistentModelIndex &index, Purpose purpose)
{
    const Preset &preset = m_presets[index.row()];
    std::stop_source end;
    // Copies of a stop source share one state, so the copy in this deleter stops the task that is
    // given `end` below.
    const SharedDownload download(new PresetDownload, [end](PresetDownload *unwanted) mutable {
        end.request_stop();
        delete unwanted;
    });
    // Completes before it returns, signal included. The details must be set, as value() throws
    // without them; the snapshot source fills them for each preset.
    if (m_isInSnapshotMode) {
        *download = {true, RESULT_OK, preset.details.value(), preset.file, preset.image};
        onPatchDownloaded(index, purpose, *download);
        return download;
    }
    download->image = preset.image;
    auto *const task = new FetchPGPatchTask(m_client, preset.patch, preset.details, download, end,
                                            m_endOfModel.get_token());
    // For an activation the connection itself owns the download and keeps it going. For a drag
    // `owner` is empty, so the download lasts only as long as others hold it.
    connect(task, &FetchPGPatchTask::completed, this,
            [=, this, owner = purpose == Purpose::Activation ? download : SharedDownload()](
                const PresetDownload &completed) { onPatchDownloaded(index, purpose, completed); });
    m_downloads.enqueue(task);
    return download;
}

void PresetgardenModel::onPatchDownloaded(const QPersistentModelIndex &index, Purpose purpose,
                                          const PresetDownload &download)
{
    // A new search resets the list and makes the index invalid; the details then have no row to go
    // to. Otherwise they are kept and given to the next download of this preset.
    if (isPreset(index) && download.code >= 0)
        m_presets[index.row()].details = download.patch;
    if (purpose == Purpose::Activation && !m_endOfModel.stop_requested())
        emit fileDownloaded(index, download);
}

// Tokens are stopped before the queues are cleared. From then on onClientInitialized() returns
// early and onPatchDownloaded() emits nothing.
void PresetgardenModel::endTasks()
{
    m_endOfSearch.request_stop();
    m_endOfModel.request_stop();
    m_tasks.clear(false);
    m_downloads.clear(false);
}
