#include "device/zentrix_sync.h"

namespace {

constexpr int longestScale = 127, longestDescription = 511;
constexpr int pieceSize = 8, slotStride = 8192; // of descriptions
constexpr double stepsPerCent = 32768;

double toCents(quint64 word)
{
    return static_cast<double>(static_cast<qint64>(word)) / stepsPerCent;
}

} // namespace

// The first piece holds the number of values and the first one, all others hold two values.
std::optional<QVector<double>> ZentrixSync::readMicrotuningScale(int slot)
{
    QVector<double> cents;
    int count = 0;
    for (int piece = 0; piece == 0 || cents.size() < count; ++piece) {
        const auto reply = transact(request::readTuning(slot, piece));
        if (!reply)
            return {};
        const auto [ofSlot, ofPiece, first, second] = reply->read<qint8, qint8, quint64, quint64>();
        if (piece > 0)
            cents << toCents(first);
        else if (first <= longestScale)
            count = static_cast<int>(first);
        else
            return {};
        if (cents.size() < count)
            cents << toCents(second);
    }
    return cents;
}

QString ZentrixSync::readMicrotuningDescription(int slot)
{
    QByteArray text = "";
    while (text.size() <= longestDescription) {
        const auto reply = transact(request::readBlock(BoxComValue::MicrotuningDescription,
                                                       slot * slotStride + text.size()));
        if (!reply)
            return {};
        const QByteArray piece = reply->data.constData(); // ends at a zero byte
        text += piece;
        const bool hasEnd = piece.size() < reply->data.size();
        if (hasEnd || piece.isEmpty() || text.size() % pieceSize != 0)
            break;
    }
    return text.size() <= longestDescription ? QString::fromUtf8(text) : QString();
}
