/*
 * Turns pitch lists and whole tunings into text and back. Both writers share one body, a count
 * followed by a pitch per line, and scalaText puts a description before it. Reading a Scala file
 * goes from bytes to decoded text, then to lines without comments, then to one parsed pitch per
 * line. Both readers accept a list only when the count matches the pitches found, and one bad
 * pitch rejects the whole text.
 */
#include "model/files/microtuning_text.h"

#include <QRegularExpression>
#include <QTextCodec>

#include <cmath>

namespace {

constexpr int longestLine = 500; // the rest is cut off
constexpr double centsPerOctave = 1200;

std::optional<float> finite(float cents)
{
    return std::isfinite(cents) ? std::optional(cents) : std::nullopt;
}

std::optional<float> parseCents(const QString &text)
{
    bool isNumber = false;
    const float cents = text.toFloat(&isNumber);
    return isNumber ? finite(cents) : std::nullopt;
}

// "3/2", "3 / 2 fifth" or "2 octave", but neither "701,955" nor "3:2"
std::optional<float> parseRatio(const QString &line)
{
    // The lookahead after the first digits also stops the match from backing up: in "701,955"
    // neither "701" nor "70" is accepted, so nothing matches. A slash that ends the line is
    // ignored, so "3/" reads as 3. "3/x" captures an empty denominator, which counts as 0 and is
    // refused.
    static const QRegularExpression form("^([0-9]+)(?![,:]?[0-9])(?: ?/ ?(?!$)([0-9]*))?");
    const QRegularExpressionMatch ratio = form.match(line);
    const bool isFraction = ratio.capturedStart(2) >= 0;
    // A part that is no number counts as 0, and a ratio with 0 in it has no finite pitch.
    const double numerator = ratio.captured(1).toUInt();
    const double denominator = isFraction ? ratio.captured(2).toUInt() : 1;
    // "3/2" gives log2(1.5) * 1200, about 701.955 cents. With no match the numerator is 0, the
    // logarithm is minus infinity and finite() returns nothing.
    return finite(static_cast<float>(std::log2(numerator / denominator) * centsPerOctave));
}

// What follows the pitch in its line is a remark.
std::optional<float> parseScalaPitch(const QString &line)
{
    const QString word = line.section(' ', 0, 0);
    return word.section('/', 0, 0).contains('.') ? parseCents(word) : parseRatio(line);
}

// Many Scala files are older than UTF-8: what is not valid as that is read as Windows-1252.
QString decode(const QByteArray &file)
{
    QTextCodec *const utf8 = QTextCodec::codecForName("UTF-8");
    QTextCodec::ConverterState state;
    const QString text =
        QTextCodec::codecForUtfText(file, utf8)->toUnicode(file, file.size(), &state);
    // remainingChars catches a multi-byte character that the end of the file cuts off, which is
    // not counted as invalid.
    const bool isWhole = state.invalidChars == 0 && state.remainingChars == 0;
    return isWhole ? text : QTextCodec::codecForName("Windows-1252")->toUnicode(file);
}

QStringList linesWithoutComments(const QString &text)
{
    // "\r\n" must come first, or a Windows line end would split twice and add empty lines.
    static const QRegularExpression lineBreak("\r\n|\r|\n");
    QStringList lines;
    for (const QString &line : text.split(lineBreak)) {
        if (!line.startsWith('!'))
            lines << line.left(longestLine);
    }
    return lines;
}

} // namespace

QString microtuningToText(const QVector<double> &cents)
{
    QString text = QString::number(cents.size()) + '\n';
    for (const double pitch : cents)
        text += QString::number(pitch, 'f', 6) + '\n';
    return text;
}

QVector<double> microtuningFromText(const QString &text)
{
    const QStringList lines = text.split('\n', Qt::SkipEmptyParts);
    QVector<double> cents;
    for (const QString &line : lines.mid(1)) {
        const std::optional<float> pitch = parseCents(line);
        if (!pitch)
            return {};
        cents << *pitch;
    }
    const bool isWhole = lines.value(0).toUInt() == static_cast<uint>(cents.size());
    return isWhole ? cents : QVector<double>();
}

QString scalaText(const Microtuning &tuning)
{
    if (tuning.isEmpty())
        return "! Empty\n\n0\n";
    static const QRegularExpression lineBreak("\\R");
    QString description = tuning.description;
    description.replace(lineBreak, " ");
    if (description.startsWith('!')) // would be a comment
        description.prepend(' ');
    // The six decimals matter here: "1200.000000" has a point and is read back as cents, while a
    // bare "1200" would be taken for the ratio 1200/1.
    return description + '\n' + microtuningToText(tuning.cents);
}

std::optional<Microtuning> readScala(const QByteArray &file)
{
    constexpr int largestFile = 1 << 20; // far above any scale; millions of lines take seconds
    if (file.size() > largestFile)
        return {};
    const QStringList lines = linesWithoutComments(decode(file));
    QStringList pitches = lines.mid(1);
    pitches.removeAll({});
    bool isCount = true;
    const uint count = pitches.isEmpty() ? 0 : pitches.takeFirst().simplified().toUInt(&isCount);
    if (!isCount || count != static_cast<uint>(pitches.size()))
        return {};

    Microtuning tuning{lines.value(0), {}};
    for (const QString &line : pitches) {
        const std::optional<float> pitch = parseScalaPitch(line.simplified());
        if (!pitch)
            return {};
        tuning.cents << *pitch;
    }
    return tuning;
}
