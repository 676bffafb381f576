#pragma once

#include "core/result.h"
#include "mcp-common/resource_uris.h"

#include <QJsonObject>

// What a client can read under zentrix-mcp://: nine fixed resources, and two for each pipe. Any
// thread may read them; nothing is cached.

constexpr char availableDevicesUri[] = "zentrix-mcp://available-devices";

QJsonObject buildResourceList();
QJsonObject buildResourceTemplateList();

// A failure is a sentence for the client.
Result<> checkKnown(const QString &uri);
Result<> checkReadable(const QString &uri); // known, and the address of a pipe is well-formed
Result<> checkSubscribable(const QString &uri);

// Both take a known URI. That an address is malformed, or that the editor is missing or refuses, is
// content like any other.
QJsonObject readResourceContent(const QString &uri);
QJsonObject readResourceResult(const QString &uri);
