#pragma once

#include <QString>

#include <optional>

// The user's folder for what the editor and the MCP programs tell each other. Asking for it, or
// for a file in it, makes it. ZENTRIX_MCP_STATE_DIR names another one.
QString mcpStateDirectory();
QString discoveryFilePath();

// The HTTP header in which a request to the local API carries the record's token.
constexpr char authTokenHeader[] = "X-Zentrix-Auth";

// Where the editor's local API listens, as the discovery file tells the MCP programs. The editor
// that started last is the one on file, until it closes. zentrix-mcp removes the record that a
// crashed one leaves behind.
struct EditorDiscoveryRecord {
    QString ownerId; // of one run of the server
    QString authToken;
    QString baseUrl;
    qint64 updatedAtMs = 0; // since the Unix epoch
    int pid = 0;

    // None unless the file holds a valid record.
    static std::optional<EditorDiscoveryRecord> load();
    // Only the user can read the file. An invalid record, like a failure, leaves it as it was.
    bool save() const;
    void saveIfNone() const; // Leaves any other record alone, even one that comes at this moment.

    bool isValid() const;
    bool operator==(const EditorDiscoveryRecord &) const = default;
};

// Leaves the record of another editor alone. False only if the file should go and does not.
bool removeDiscoveryRecordIfOwned(const QString &ownerId);
