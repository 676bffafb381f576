#pragma once

#include "automation/api_values.h"

#include <QMap>

#include <span>

class ApiRun;

struct ApiRequest {
    QMap<QString, QString> query; // the first value of each name
    QByteArray body;
};

// One path of the local API. Its answer is worked out on a worker, after the token was checked.
struct Route {
    enum Flag {
        Open = 1,     // needs no token
        NoStore = 2,  // no cache may keep the reply
        Unnamed = 4,  // the statistics count it among the unknown paths
        Reported = 8, // the statistics report each success at once
        Poll = 16     // the statistics count no success
    };

    const char *method, *path;
    ApiReply (*answer)(ApiRun &run, const ApiRequest &request);
    int flags;
};

std::span<const Route> apiRoutes();
