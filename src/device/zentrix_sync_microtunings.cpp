/*
 * Writes and reads the microtunings of the device, each a scale in cents and a description. Scales
 * travel as 64-bit fixed-point words, two to a piece, and descriptions as blocks of 8 bytes. A
 * write names its slot once, in PendingMicrotuning, and the pieces that follow do not repeat it; a
 * read names the slot in every request.
 */
#include "device/zentrix_sync.h"

#include <algorithm>
#include <cmath>

namespace {

// Both limits fill 64 pieces exactly: 127 values and their count make 128 words, 511 bytes and the
// zero byte make 512.
constexpr int slotCount = 8, longestScale = 127, longestDescription = 511;
constexpr int pieceSize = 8, slotStride = 8192; // of descriptions
constexpr double stepsPerCent = 32768;

bool isSlot(int slot) { return slot >= 0 && slot < slotCount; }

// The signed cast restores negative values, which travel in two's complement.
double toCents(quint64 word)
{
    return static_cast<double>(static_cast<qint64>(word)) / stepsPerCent;
}

// Cuts off what is finer than a step: 701.955 cents become 23001661. Check with fitsInWord()
// first, since casting a double that is out of range is undefined.
quint64 toWord(double cents) { return static_cast<qint64>(cents * stepsPerCent); }

bool fitsInWord(double cents)
{
    constexpr double limit = 0x1p63;
    return std::abs(cents * stepsPerCent) < limit; // false for NaN too
}

// The first piece holds the number of values and the first one, all others hold two values.
std::vector<BoxComMessage> scaleRequests(const QVector<double> &cents)
{
    std::vector<quint64> words{static_cast<quint64>(cents.size())};
    std::ranges::transform(cents, std::back_inserter(words), toWord);
    // Fills up the last pair with a zero. Two values a and b give (2, a) and (b, 0); an empty
    // scale gives the single piece (0, 0).
    words.resize(words.size() + words.size() % 2);
    std::vector<BoxComMessage> requests;
    for (std::size_t i = 0; i < words.size(); i += 2)
        requests.push_back(request::writeTuning(i / 2, words[i], words[i + 1]));
    return requests;
}

// The text ends at a zero byte. None at all is written for an empty one.
std::vector<BoxComMessage> descriptionRequests(const QByteArray &text)
{
    if (text.isEmpty())
        return {};
    // Leaves room for the zero byte even when the text fills its blocks: 8 bytes become 16.
    const int size = (text.size() / pieceSize + 1) * pieceSize;
    return request::writeBlocks(BoxComValue::MicrotuningDescription, text.leftJustified(size, '\0'),
                                pieceSize);
}

} // namespace

bool ZentrixSync::writeMicrotuning(int slot, const Microtuning &tuning)
{
    const QByteArray description = tuning.description.toUtf8();
    if (!isSlot(slot) || tuning.cents.size() > longestScale ||
        description.size() > longestDescription || !std::ranges::all_of(tuning.cents, fitsInWord))
        return false;
    // The slot must be set first and released last. If a step between them fails, it stays
    // pending, and clearLeftovers() deals with it at the next connect.
    const bool isWritten =
        writeValue(BoxComValue::PendingMicrotuning, slot, longWait) &&
        transactAll(scaleRequests(tuning.cents), longWait) &&
        transactAll(descriptionRequests(description), usualWait) &&
        writeValue(BoxComValue::PendingMicrotuning, noPendingMicrotuning, longWait);
    if (isWritten && m_device.microtuning(slot))
        m_device.microtunings[slot] = tuning;
    return isWritten;
}

std::optional<QVector<double>> ZentrixSync::readMicrotuningScale(int slot)
{
    if (!isSlot(slot))
        return {};
    QVector<double> cents;
    int count = 0;
    // Piece 0 is always read, because it tells how many more are needed. For a count of 2, piece 1
    // brings the second value and its filling is skipped.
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
    if (!isSlot(slot))
        return {};
    QByteArray text = "";
    // Text that reaches 512 bytes without a zero byte ends the loop and is dropped as a whole.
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
