/*
 * Serves a recorded snapshot of a preset service from a loopback server, with filters, sorting and
 * paging worked out per request. A GET passes through serve(), which logs it, lets it wait while
 * held, asks answerTo() for the regular answer and lets scripted rules replace that. Tests change
 * the rules while handlers run on the server's threads, so m_mutex guards rules and log. The
 * patches and the file map are filled before the server starts and only read afterwards.
 */
#include "testing/services/fake_presetgarden.h"

#include "testing/files.h"
#include "testing/services/loopback_server.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QJsonObject>

namespace {

using Answer = FakePresetgarden::Answer;

QString fixture(const QString &name) { return FakePresetgarden::snapshotFolder() + '/' + name; }

QString parameter(const httplib::Request &request, const char *name)
{
    return QString::fromStdString(request.get_param_value(name));
}

Answer pageOf(const std::vector<QJsonObject> &all, const httplib::Request &request)
{
    // Without per_page the size is 1; without page, `first` is negative and the page comes out
    // empty. With 45 entries, page=2 and per_page=30, `first` is 30, entries 30 to 44 go out and
    // the page count is (45 + 29) / 30 = 2.
    const int total = int(all.size()), size = std::max(1, parameter(request, "per_page").toInt());
    const int first = (parameter(request, "page").toInt() - 1) * size;
    QJsonArray page;
    for (int i = std::max(0, first); i < std::min(total, first + size); ++i)
        page += all[i];
    Answer answer{200, QJsonDocument(page).toJson()};
    answer.headers["X-WP-Total"] = QByteArray::number(total);
    answer.headers["X-WP-TotalPages"] = QByteArray::number((total + size - 1) / size);
    return answer;
}

// Each list has two pages. The Zentrix, platform 5, is on the second.
std::vector<QJsonObject> taxonomy(const QString &list)
{
    std::vector<QJsonObject> entries;
    // Ids count down, so id 5 has index 40 and opens page 2 at 40 entries per page.
    for (int id = 45; id > 0; --id) {
        const QString name =
            list == "platforms" && id == 5 ? "Zentrix" : list + QString::number(id);
        entries.push_back(QJsonObject::fromVariantMap({
            {"id",          id            },
            {"self",        ""            },
            {"name",        name          },
            {"description", ""            },
            {"slug",        name.toLower()}
        }));
    }
    return entries;
}

// `entries`: one object with an id, or a list of such.
bool hasAnyOf(const QJsonValue &entries, const QString &ids)
{
    const QJsonArray list = entries.isArray() ? entries.toArray() : QJsonArray{entries};
    // No ids means no filter. Ids are compared whole, so "15,7" does not match an entry with id 5.
    return ids.isEmpty() || std::any_of(list.begin(), list.end(), [&ids](const QJsonValue &entry) {
               return ids.split(',').contains(QString::number(entry["id"].toInt()));
           });
}

bool matches(const QJsonObject &patch, const httplib::Request &request)
{
    const auto time = [](const QString &text) { return QDateTime::fromString(text, Qt::ISODate); };
    const QDateTime created = time(patch["created_at"].toString());
    const QString text = patch["title"].toString() + ' ' + patch["excerpt"].toString();
    // An absent search is an empty text, which every text contains. Both time bounds are
    // exclusive.
    return text.contains(parameter(request, "search"), Qt::CaseInsensitive) &&
           hasAnyOf(patch["platform"], parameter(request, "platforms")) &&
           hasAnyOf(patch["categories"], parameter(request, "categories")) &&
           hasAnyOf(patch["tags"], parameter(request, "tags")) &&
           hasAnyOf(patch["author"], parameter(request, "author")) &&
           (!request.has_param("before") || created < time(parameter(request, "before"))) &&
           (!request.has_param("after") || created > time(parameter(request, "after")));
}

bool trickle(std::size_t, httplib::DataSink &sink)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // write() fails once the client has gone, and the false returned here then ends the endless
    // answer.
    return sink.write(" ", 1);
}

} // namespace

FakePresetgarden::FakePresetgarden(Security security, int port)
    : m_patches(QJsonDocument::fromJson(fileBytes(fixture("page.json"))).array()),
      m_server(std::make_unique<LoopbackServer>(security == Tls ? LoopbackServer::Tls
                                                                : LoopbackServer::Plain))
{
    const QJsonArray manifest =
        QJsonDocument::fromJson(fileBytes(fixture("snapshot.json")))["patches"].toArray();
    for (const QJsonValue &entry : manifest) {
        for (const QString &name : {entry["artwork"].toString(), entry["preset"].toString()})
            m_files[QFileInfo(name).fileName()] = fixture(name);
        // Details go by id and the other files by file name, since answerTo() looks up the last
        // part of the path.
        m_files[QString::number(entry["id"].toInt())] = fixture(entry["detail"].toString());
    }
    (*m_server)->Get(".*",
                     [this](const auto &request, auto &response) { serve(request, response); });
    // Last, since handlers read m_files as soon as the server runs.
    m_server->start(port);
}

FakePresetgarden::~FakePresetgarden()
{
    // First, since a held request would keep its handler waiting, and stop() with it.
    behave();
    m_server->stop();
}

QString FakePresetgarden::snapshotFolder() { return ZX_FIXTURES "/presetgarden"; }

QByteArray FakePresetgarden::authorityFile() { return LoopbackServer::authorityFile(); }

QByteArray FakePresetgarden::origin() const { return m_server->origin(); }

void FakePresetgarden::answer(const QByteArray &text, const Answer &answer)
{
    const std::lock_guard lock(m_mutex);
    m_answers[text] = answer;
}

void FakePresetgarden::hold(const QByteArray &text)
{
    const std::lock_guard lock(m_mutex);
    // One text at a time: a second call replaces the first, without waking the requests that
    // already wait.
    m_held = text;
}

void FakePresetgarden::behave()
{
    const std::lock_guard lock(m_mutex);
    // The rules go together with the hold, so a released request gets the regular answer.
    m_answers.clear();
    m_held.clear();
    m_released.notify_all();
}

QByteArrayList FakePresetgarden::targets(const QByteArray &text) const
{
    const std::lock_guard lock(m_mutex);
    QByteArrayList found;
    std::ranges::copy_if(m_targets, std::back_inserter(found),
                         [&text](const QByteArray &target) { return target.contains(text); });
    return found;
}

QByteArray FakePresetgarden::userAgent() const
{
    const std::lock_guard lock(m_mutex);
    return m_userAgent;
}

void FakePresetgarden::serve(const httplib::Request &request, httplib::Response &response)
{
    const QByteArray target = request.target.c_str();
    std::unique_lock lock(m_mutex);
    // Logged before the wait, so that targets() shows a held request too.
    m_targets += target;
    m_userAgent = request.get_header_value("User-Agent").c_str();
    // Waiting gives up the mutex, so other requests go on and the test can call behave().
    m_released.wait(lock, [&] { return m_held.isEmpty() || !target.contains(m_held); });

    Answer answer = answerTo(request);
    // The map runs in key order and the last match wins. With rules for "/api/" and "/api/alpha/",
    // a request for the patch list gets the answer of the second.
    for (auto rule = m_answers.cbegin(); rule != m_answers.cend(); ++rule) {
        if (target.contains(rule.key()))
            answer = rule.value();
    }
    response.status = answer.status;
    for (auto header = answer.headers.cbegin(); header != answer.headers.cend(); ++header)
        response.set_header(header.key().constData(), header.value().constData());
    if (answer.isEndless)
        return response.set_content_provider("text/plain", trickle);
    const bool isJson = target.startsWith("/api/"); // which the library then compresses
    response.set_content(answer.body.toStdString(),
                         isJson ? "application/json" : "application/octet-stream");
}

Answer FakePresetgarden::answerTo(const httplib::Request &request) const
{
    const QString path = QString::fromStdString(request.path), name = path.section('/', -1);
    if (path == "/api/alpha/patches/")
        return listPatches(request);
    for (const QString list : {"categories", "platforms", "states", "licenses"}) {
        if (path == "/api/alpha/" + list + '/')
            return pageOf(taxonomy(list), request);
    }
    if (m_files.contains(name) && path == "/api/alpha/patches/" + name)
        return {200, withOrigin(fileBytes(m_files[name]))};
    if (m_files.contains(name) && path == "/files/" + name)
        return {200, fileBytes(m_files[name])};
    return {404, "<h1>Not found</h1>"};
}

Answer FakePresetgarden::listPatches(const httplib::Request &request) const
{
    std::vector<QJsonObject> found;
    for (const QJsonValue &patch : m_patches) {
        if (matches(patch.toObject(), request))
            found.push_back(patch.toObject());
    }
    // Any other value serves as the field name itself. Where no patch has such a field, all
    // compare equal and the stable sort keeps the snapshot's order.
    const QString key = parameter(request, "orderby").replace("modified", "updated_at");
    std::ranges::stable_sort(found, {}, [&key](const QJsonObject &patch) {
        // A number yields no text and a text yields 0, so the pair sorts by whichever the field
        // holds.
        return std::pair(patch[key].toInt(), patch[key].toString());
    });
    if (parameter(request, "order") == "desc")
        std::ranges::reverse(found);
    Answer page = pageOf(found, request);
    page.body = withOrigin(page.body);
    return page;
}

QByteArray FakePresetgarden::withOrigin(QByteArray json) const
{
    // Links in the JSON then lead back to this server, whose port is settled only when it starts.
    return json.replace("https://presetgarden.example", origin());
}
