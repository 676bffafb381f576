/*
 * Checks how tunings are read from Scala files and from plain lists of cents, and how they are
 * written. Each data function fills a table, and the test it is named after runs once for each
 * row. A refusal shows in two ways: readScala returns no value, microtuningFromText an empty list.
 */
#include "model/files/microtuning_text.h"

#include <QTest>

using Cents = QVector<double>;

class MicrotuningTextTest : public QObject
{
    Q_OBJECT

private slots:
    void readsPitches_data();
    void readsPitches();
    void readsScala_data();
    void readsScala();
    void readsOldFiles_data();
    void readsOldFiles();
    void writesScala_data();
    void writesScala();
    void readsNumbers_data();
    void readsNumbers();
};

// A number with a point is in cents, one without is a ratio: "100." is 100 cents, but "2" is 2/1,
// or 1200 cents. Text after a blank is ignored, so "2 5/4" is still 2. The results are rounded to
// a float: 3/2 makes 701.955001 cents, and the nearest float prints as 701.955017.
void MicrotuningTextTest::readsPitches_data()
{
    QTest::addColumn<QString>("line");
    QTest::addColumn<QString>("cents"); // empty: no pitch
    for (const auto &[line, cents] : std::initializer_list<std::pair<const char *, const char *>>{
             {"100.0",             "100.000000" },
             {" 100.0\tcents 1/2", "100.000000" },
             {"-5.5",              "-5.500000"  },
             {"3/2",               "701.955017" },
             {"3 / 2",             "701.955017" },
             {"3/ 2",              "701.955017" },
             {"3 / 2 fifth",       "701.955017" },
             {"5/4 major third",   "386.313721" },
             {"2",                 "1200.000000"},
             {"2 oct.",            "1200.000000"},
             {"2 5/4",             "1200.000000"},
             {"100. cents",        "100.000000" },
             {"81/80! comma",      "21.506290"  },
             {"701.955 (3/2)",     "701.955017" },
             {"702,0",             ""           },
             {"3:2",               ""           },
             {"-5/4",              ""           },
             {"1/0",               ""           },
             {"0/1",               ""           },
             {"3/x",               ""           },
             {"4294967296",        ""           },
             {"1.0e99",            ""           },
             {"1.5.2",             ""           },
             {"abc",               ""           },
             {" ",                 ""           },
    })
        QTest::newRow(line) << line << cents;
}

void MicrotuningTextTest::readsPitches()
{
    QFETCH(QString, line);
    QFETCH(QString, cents);
    // The line is the only pitch of a file that announces one, so the file is refused if the line
    // is no pitch. That gives an empty string, which no tuning does, as its text starts with the
    // count.
    const std::optional<Microtuning> tuning = readScala("Name\n1\n" + line.toUtf8() + '\n');
    QCOMPARE(tuning ? microtuningToText(tuning->cents) : QString(),
             cents.isEmpty() ? QString() : "1\n" + cents + '\n');
}

void MicrotuningTextTest::readsScala_data()
{
    QTest::addColumn<QString>("text");
    QTest::addColumn<bool>("isValid");
    QTest::addColumn<QString>("description");
    QTest::addColumn<Cents>("cents");
    const QString longName(501, 'x');
    // Lines with "!" are skipped wherever they stand, even between pitches, so "!1.0" is no pitch.
    // The description keeps its spaces, the blank line after it is skipped, " 2 " is the count,
    // and 2/1 gives the 1200.
    QTest::newRow("comments and blank lines")
        << "! a.scl\n!\n Two steps \n\n 2 \n!\n600.0\n\n!1.0\n2/1\n"
        << true << " Two steps " << Cents{600, 1200};
    QTest::newRow("DOS lines") << "Name\r\n1\r\n2/1\r\n" << true << "Name" << Cents{1200};
    QTest::newRow("old Mac lines") << "!\rName\r1\r2/1\r" << true << "Name" << Cents{1200};
    QTest::newRow("no description") << "\n1\n2/1" << true << "" << Cents{1200};
    QTest::newRow("long line") << longName + "\n0" << true << longName.left(500) << Cents{};
    // A file may end before the count and then has no pitches. A count that is there has to match
    // the pitches exactly, as the rows below show.
    QTest::newRow("description only") << "Name" << true << "Name" << Cents{};
    QTest::newRow("nothing") << "" << true << "" << Cents{};
    QTest::newRow("no count") << "Name\n12 notes\n2/1\n" << false << "" << Cents{};
    QTest::newRow("one short") << "Name\n2\n2/1\n" << false << "" << Cents{};
    QTest::newRow("one more") << "Name\n1\n3/2\n2/1\n" << false << "" << Cents{};
    QTest::newRow("huge count") << "Name\n4294967295\n2/1\n" << false << "" << Cents{};
    // Nothing but 1,048,577 line breaks is refused, although an empty text is accepted.
    QTest::newRow("a million lines") << QString((1 << 20) + 1, '\n') << false << "" << Cents{};
}

void MicrotuningTextTest::readsScala()
{
    QFETCH(QString, text);
    QFETCH(bool, isValid);
    const std::optional<Microtuning> tuning = readScala(text.toUtf8());
    QCOMPARE(tuning.has_value(), isValid);
    if (tuning) {
        QTEST(tuning->description, "description");
        QTEST(tuning->cents, "cents");
    }
}

void MicrotuningTextTest::readsOldFiles_data()
{
    QTest::addColumn<QByteArray>("file");
    QTest::newRow("UTF-8") << QByteArray("\xC3\x8Ele \xE2\x80\x93 5");
    // The mark has to be taken off before lines are told apart, or the first one wouldn't start
    // with "!" and would become the description.
    QTest::newRow("UTF-8 with its mark") << QByteArray("\xEF\xBB\xBF!\n\xC3\x8Ele \xE2\x80\x93 5");
    // The length is given because the zero bytes would end the text early. An octal escape takes
    // three digits at most, so \0005 is a zero byte and then the digit 5.
    QTest::newRow("UTF-16") << QByteArray("\xFF\xFE\xCE\0l\0e\0 \0\x13\x20 \0005\0", 16);
    // 0xCE before an "l" is not valid UTF-8. In Windows-1252 it is Î, and 0x96 is the dash.
    QTest::newRow("Windows") << QByteArray("\xCEle \x96 5");
}

void MicrotuningTextTest::readsOldFiles()
{
    QFETCH(QByteArray, file);
    const std::optional<Microtuning> tuning = readScala(file);
    QVERIFY(tuning);
    QCOMPARE(tuning->description, QString::fromUtf8("Île – 5"));
}

void MicrotuningTextTest::writesScala_data()
{
    QTest::addColumn<QString>("description");
    QTest::addColumn<Cents>("cents");
    QTest::addColumn<QString>("text");
    QTest::addColumn<QString>("descriptionReadBack");
    QTest::newRow("empty") << "" << Cents{} << "! Empty\n\n0\n"
                           << "";
    QTest::newRow("named") << "Pythagorean" << Cents{203.910004, 1200}
                           << "Pythagorean\n2\n203.910004\n1200.000000\n"
                           << "Pythagorean";
    QTest::newRow("unnamed") << "" << Cents{-0.5} << "\n1\n-0.500000\n"
                             << "";
    // Each line break becomes one space, \r\n too. The space in front keeps the line from being
    // read as a comment, and it is still there after reading back.
    QTest::newRow("several lines") << "!a\nb\r\nc" << Cents{} << " !a b c\n0\n"
                                   << " !a b c";
}

void MicrotuningTextTest::writesScala()
{
    QFETCH(QString, description);
    QFETCH(Cents, cents);
    const QString text = scalaText({description, cents});
    QTEST(text, "text");
    const std::optional<Microtuning> readBack = readScala(text.toUtf8());
    QVERIFY(readBack);
    QTEST(readBack->description, "descriptionReadBack");
    QCOMPARE(microtuningToText(readBack->cents), microtuningToText(cents));
}

// The first number says how many follow. A count of 0 gives an empty list as well, so it looks the
// same as a refusal.
void MicrotuningTextTest::readsNumbers_data()
{
    QTest::addColumn<QString>("text");
    QTest::addColumn<Cents>("cents"); // empty: something is wrong
    QTest::newRow("blank line") << "2\n100.000000\n\n200.000000\n" << Cents{100, 200};
    QTest::newRow("one short") << "3\n1\n2" << Cents{};
    QTest::newRow("none") << "0\n" << Cents{};
    QTest::newRow("no number") << "2\n1\nx" << Cents{};
    QTest::newRow("not finite") << "2\n1\nnan" << Cents{};
    QTest::newRow("endless") << "1\ninf" << Cents{};
}

void MicrotuningTextTest::readsNumbers()
{
    QFETCH(QString, text);
    QTEST(microtuningFromText(text), "cents");
}

QTEST_GUILESS_MAIN(MicrotuningTextTest)
#include "microtuning_text_test.moc"
