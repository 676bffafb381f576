/*
 * Runs the requests of the list model, each task with its own copy of the client and a stop token
 * that can end it early. exec() leaves its outcome in members, with an error code in place of a
 * value where a request failed. The preset task also passes its outcome on to a shared download,
 * once, through complete().
 */
#include "sharing/sharing_tasks.h"

#include "sharing/presentation.h"

using namespace presetgarden;

InitPGClientTask::InitPGClientTask(Client client, QByteArray caBundlePath, std::stop_token stop)
    : client(std::move(client)), m_caBundlePath(std::move(caBundlePath)), m_stop(std::move(stop))
{}

void InitPGClientTask::exec()
{
    const Answer<> loaded = client.init(m_caBundlePath, m_stop);
    result = loaded ? RESULT_OK : loaded.error();
}

FetchPGPatchPageTask::FetchPGPatchPageTask(Client client, Query query, std::stop_token stop)
    : query(std::move(query)), m_client(std::move(client)), m_stop(std::move(stop))
{}

void FetchPGPatchPageTask::exec()
{
    const Answer<QVector<Patch>> page = query.fetchNext(m_stop);
    // Zero is a result of its own: the service answered, but nothing matched.
    result = page ? page->size() : page.error();
    for (Patch patch : page.value_or(QVector<Patch>())) {
        if (isAbandoned())
            return;
        // A picture that fails to load or decode leaves a null image, and the preset is listed all
        // the same.
        const Answer<QByteArray> artwork = m_client.download(patch.artwork.toUtf8(), m_stop);
        const QImage image = artwork ? decodeArtwork(*artwork) : QImage();
        makePlain(patch);
        entries.push_back({patch, image, makeThumbnail(image)});
    }
}

// If the model has already ended, the stop callback runs within this constructor. It holds a copy
// of `end`, which shares its state with m_stop.
FetchPGPatchTask::FetchPGPatchTask(Client client, Patch listed, std::optional<PatchExtended> known,
                                   const SharedDownload &download, const std::stop_source &end,
                                   const std::stop_token &endOfModel)
    : m_client(std::move(client)), m_listed(std::move(listed)), m_record(std::move(known)),
      m_download(download), m_stop(end.get_token()),
      m_onEndOfModel(endOfModel, [end]() mutable { end.request_stop(); })
{
    connect(this, &IAsyncTask::finished, this, &FetchPGPatchTask::complete);
}

// After a normal finish this does nothing, as the download is complete. A task that never ran
// still has the failure that m_file starts with.
FetchPGPatchTask::~FetchPGPatchTask() { complete(); }

void FetchPGPatchTask::exec()
{
    if (!m_record) {
        const Answer<PatchExtended> fetched = m_client.fetchPatch(m_listed, m_stop);
        if (!fetched) {
            m_file = failed(fetched.error());
            return;
        }
        m_record = *fetched;
        // The record is kept with plain text, so a known one skips both the request and this
        // conversion.
        m_record->content = htmlToPlainText(fetched->content);
    }
    // A preset without files counts as success with empty data.
    m_file = m_record->files.isEmpty()
                 ? QByteArray()
                 : m_client.download(m_record->files.constFirst().url.toUtf8(), m_stop);
}

void FetchPGPatchTask::complete()
{
    const SharedDownload download = m_download.lock();
    if (!download || download->isComplete)
        return;
    // The record is passed on even where only the file failed. isComplete comes last, and the
    // signal after it, so that receivers see a finished download.
    download->code = m_file ? RESULT_OK : m_file.error();
    download->patch = m_record.value_or(PatchExtended());
    download->data = m_file.value_or(QByteArray());
    download->isComplete = true;
    emit completed(*download);
}
