/*
 * Tests the signs that are painted for pipes. One test compares the dark pixels of the signs, so
 * that no two kinds look alike but for their colour; the other compares the icons of
 * pipeSignIcons() with signs painted directly by pipeSign().
 */
#include "views/grid/pipe_icon.h"

#include "engine/kinds/io_pipes.h"
#include "model/pipes/kind_table.h"
#include "model/pipes/pipe_summary.h"
#include "model/pipes/port_names.h"

#include <QTest>

class PipeIconTest : public QObject
{
    Q_OBJECT

private slots:
    void hasASignOfItsOwnForEveryKind();
    void paintsTheSameSignsOnAnotherThread();
};

void PipeIconTest::hasASignOfItsOwnForEveryKind()
{
    const BasePipeNameProvider names;
    const DetachedPipeContext detached(names);
    QVERIFY(pipeIcon({}, detached).isNull());
    std::vector<pipe_t> pipes;
    for (const PipeKind &kind : pipeKinds()) {
        // Kinds whose default pipe reports another kind are passed over, as their sign would be
        // that of the other kind and count as a duplicate.
        if (kind.makeDefault().kind() == kind.kind)
            pipes.push_back(kind.makeDefault());
    }
    for (const port_t port : {4, 8})
        pipes.insert(pipes.end(), {make_input_pipe(port), make_output_pipe(port)});

    // The empty entry is there from the start, so a sign without dark pixels fails as well.
    QSet<QByteArray> signs{QByteArray()}; // where the ink is, whatever the colour of the tile
    for (const pipe_t &pipe : pipes) {
        const QImage tile = pipeSign(pipe, 1, 1).toImage();
        QByteArray ink;
        for (int x = 0; x < tile.width(); ++x) {
            for (int y = 0; y < tile.height(); ++y) {
                if (const QColor color = tile.pixelColor(x, y);
                    color.alpha() == 255 && color.lightness() < 50)
                    ink.append(char(x)).append(char(y));
            }
        }
        QVERIFY2(!signs.contains(ink), qPrintable(pipeLabel(pipe, detached)));
        signs << ink;
    }
}

void PipeIconTest::paintsTheSameSignsOnAnotherThread()
{
    const QList<pipe_t> pipes{make_input_pipe(4), *pipeFromTypeName("Transpose")};
    const QList<QIcon> icons = pipeSignIcons(pipes, 1.5, 1);
    for (int i = 0; i < pipes.size(); ++i) {
        const QImage sign = pipeSign(pipes[i], 1.5, 1).toImage();
        // A selected entry must show the sign unchanged, without the tint that Qt gives to
        // selected icons by default.
        for (const QIcon::Mode mode : {QIcon::Normal, QIcon::Selected})
            QCOMPARE(icons[i].pixmap(pipeSignSize(1.5), mode).toImage(), sign);
    }
}

QTEST_MAIN(PipeIconTest)
#include "pipe_icon_test.moc"
