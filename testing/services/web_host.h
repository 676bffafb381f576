#pragma once

#include "product.h"
#include "testing/services/key_pair.h"
#include "testing/services/loopback_server.h"

#include <QMap>

#include <condition_variable>
#include <mutex>

// What a feed says. The defaults offer nothing to this editor and to a simulated Zentrix.
struct FeedContent {
    struct Release {
        QByteArray version = "1.17.0";
        bool important = false;
        QByteArray url = "https://vornik.example/download", sha256 = "00";
    };

    int wversion = 50;
    Release editor = {product::version}, firmware = {};
    // Members of "entries". Empty: a day for each of the two releases.
    QByteArray entries = {};
    QByteArray message = {}; // the JSON object of an announcement

    QByteArray json() const; // without a signature
};

// A JSON object as the maker publishes it.
QByteArray signedFeed(const QByteArray &json, const KeyPair &keys);

// The maker's web host: the update feed, firmware files and the parameter catalog.
class WebHost
{
public:
    struct Page {
        QByteArray body = {};
        int status = 200;
        httplib::Headers headers = {};
        bool hasLength = true;  // else it comes in chunks
        bool isAnswered = true; // else the request waits as long as the host lives
    };

    static constexpr char feedPath[] = "/zentrix/version/v4/";

    explicit WebHost(LoopbackServer::Security security = LoopbackServer::Plain, int port = 0);
    ~WebHost();

    QByteArray url(const QByteArray &path) const { return m_server.origin() + path; }
    void put(const QByteArray &path, const Page &page); // other paths answer 404
    std::vector<httplib::Request> requests();

private:
    void answer(const httplib::Request &request, httplib::Response &response);

    std::mutex m_mutex; // guards the next three
    QMap<QByteArray, Page> m_pages;
    std::vector<httplib::Request> m_requests;
    bool m_isStopping = false;
    std::condition_variable m_stopping;
    LoopbackServer m_server;
};
