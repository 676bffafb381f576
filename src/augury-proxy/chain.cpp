/*
 * Keeps the books of the operation chain inside the Augury state. nextOperation() builds a record
 * behind the present head, successorIn() checks that a response admits just that record, and
 * admitOperation() then moves the head and files the record. All of this works on the state in
 * memory; saving it is up to the caller.
 */
#include "augury-proxy/chain.h"

#include "account/encoding.h"
#include "account/strict_json.h"

namespace zxaugury {
namespace {

using namespace zxaccount;

constexpr int maxAdmissions = 256;

qint64 headPosition(const AuguryState &augury) { return wholePart(augury.state["position"]); }

// Needs at least one admission, since there is nothing to erase in an empty object.
void forgetOldest(QJsonObject &admissions)
{
    const auto isOlder = [](const QJsonValue &one, const QJsonValue &other) {
        return wholePart(one["position"]) < wholePart(other["position"]);
    };
    admissions.erase(std::min_element(admissions.begin(), admissions.end(), isOlder));
}

} // namespace

OperationRecord pendingOperation(const AuguryState &augury)
{
    return OperationRecord::fromJson(augury.state["pending"]);
}

OperationRecord admittedOperation(const AuguryState &augury, const QString &id)
{
    return OperationRecord::fromJson(augury.state["admissions"][id]);
}

// With the head at position 7 this gives position 8 and the head's chain token. The state itself
// doesn't change, so the record is not yet pending.
OperationRecord nextOperation(const AuguryState &augury, const QString &id, const QByteArray &body,
                              const QString &replacementFor)
{
    return {id, augury.state["chain"].toString(), digestOf(body), headPosition(augury) + 1,
            replacementFor};
}

std::optional<QString> successorIn(const mcp_stdio_http::Headers &headers,
                                   const OperationRecord &record)
{
    const QString successor = uniqueHeaderValue(headers, "Zentrix-Chain-Next");
    // Text that is no number becomes 0 here.
    const qint64 position = uniqueHeaderValue(headers, "Zentrix-Chain-Position").toLongLong();
    if (!isBase64Url32(successor) || position != record.position ||
        uniqueHeaderValue(headers, "Zentrix-Operation-Id") != record.operation)
        return {};
    return successor;
}

bool admitOperation(AuguryState &augury, const OperationRecord &record, const QString &successor)
{
    QJsonObject &state = augury.state;
    // With the head at 7, record 8 moves it to 8. Record 7 passes only if its successor is the
    // stored chain token, and an older pending record is filed without touching the head.
    if (pendingOperation(augury).operation != record.operation ||
        (record.position == headPosition(augury) && state.value("chain") != successor))
        return false;

    if (record.position > headPosition(augury)) { // else it was admitted before
        state["position"] = record.position;
        state["chain"] = successor;
    }
    state.remove("pending");
    QJsonObject admissions = state.value("admissions").toObject();
    // Making room first keeps the limit: 256 entries become 255, then 256 again.
    while (admissions.size() >= maxAdmissions)
        forgetOldest(admissions);
    admissions[record.operation] = record.toJson();
    state["admissions"] = admissions;
    return true;
}

} // namespace zxaugury
