/*
 * Stores each secret in a file named by its id and keeps no copy in memory, so a program sees at
 * once what another has written to the same folder.
 */
#pragma once

#include "account/secret_store.h"
#include "testing/files.h"

// A keyring of files, which the programs of one test can share.
class FolderSecrets : public zxaccount::SecretStore
{
public:
    explicit FolderSecrets(const QString &folder) : m_folder(folder) {}

    static auto factory(const QString &folder)
    {
        return [folder] { return std::make_unique<FolderSecrets>(folder); };
    }

    Result<QByteArray, zxaccount::SecretFailure> read(const QString &id) override
    {
        // Makes a missing key a failure, distinct from a key with an empty file.
        if (!QFile::exists(path(id)))
            return failed(zxaccount::SecretFailure{"No such key.", true});
        return fileBytes(path(id));
    }

    Result<> write(const QString &id, const QByteArray &secret) override
    {
        putFile(path(id), secret);
        return {};
    }

    Result<> remove(const QString &id) override
    {
        // The result is ignored, so removing an absent key succeeds.
        QFile::remove(path(id));
        return {};
    }

private:
    QString path(const QString &id) const { return m_folder + '/' + id; }

    const QString m_folder;
};
