#pragma once

#include "base/i_async_task.h"
#include "sharing/client.h"
#include "sharing/preset_download.h"

// The list model's work with the network. Each task has copies of all that it needs; its public
// members are its results, to be read when it has finished.

class InitPGClientTask final : public IAsyncTask
{
public:
    InitPGClientTask(presetgarden::Client client, QByteArray caBundlePath, std::stop_token stop);

    presetgarden::Client client;
    presetgarden::result_t result = presetgarden::RESULT_REQUEST_FAILED;

private:
    void exec() override;

    const QByteArray m_caBundlePath;
    const std::stop_token m_stop;
};

// Fetches the next page of a query, with its artwork.
class FetchPGPatchPageTask final : public IAsyncTask
{
public:
    struct Entry {
        presetgarden::Patch patch;
        QImage image, thumbnail;
    };

    FetchPGPatchPageTask(presetgarden::Client client, presetgarden::Query query,
                         std::stop_token stop);

    bool isAbandoned() const { return m_stop.stop_requested(); }

    presetgarden::Query query;
    presetgarden::result_t result = presetgarden::RESULT_REQUEST_FAILED;
    std::vector<Entry> entries;

private:
    void exec() override;

    const presetgarden::Client m_client;
    const std::stop_token m_stop;
};

// Fetches the full record of a preset, unless that is known, and its first file. It completes the
// download when it has finished, or with a failure when it is deleted without having run. `end`
// stops it, and so does the end of the model.
class FetchPGPatchTask final : public IAsyncTask
{
    Q_OBJECT

public:
    FetchPGPatchTask(presetgarden::Client client, presetgarden::Patch listed,
                     std::optional<presetgarden::PatchExtended> known,
                     const SharedDownload &download, const std::stop_source &end,
                     const std::stop_token &endOfModel);
    ~FetchPGPatchTask() override;

signals:
    void completed(const PresetDownload &download);

private:
    void exec() override;
    void complete();

    const presetgarden::Client m_client;
    const presetgarden::Patch m_listed;
    std::optional<presetgarden::PatchExtended> m_record;
    presetgarden::Answer<QByteArray> m_file = failed(presetgarden::RESULT_REQUEST_FAILED);
    const std::weak_ptr<PresetDownload> m_download; // gone when nobody waits for it any longer
    const std::stop_token m_stop;
    const std::stop_callback<std::function<void()>> m_onEndOfModel;
};
