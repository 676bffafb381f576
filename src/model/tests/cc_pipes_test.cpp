/*
 * Checks how controller pipes keep their parameters in a 12-byte record and how their descriptors
 * list, show and edit them. Table tests come in pairs: the function ending in _data fills the
 * rows, and the one with the same name runs once for each row, in part through the shared checks
 * of pipe_tables. All tests start from four constant records and change only copies, so they do
 * not depend on each other's order. The first tests look at the stored values, the later ones at
 * what a form makes of them, with or without live values.
 */
#include "engine/kinds/cc_bank_pipe.h"
#include "engine/kinds/cc_pipes.h"
#include "model/tests/pipe_tables.h"

using pipe_tables::after;

namespace {

using Settings = cc_value_settings_t;

const pipe_t cc = make_cc_pipe(false);
// The two differ in both arguments: rpn stands outside a chain and nrpn inside one. Tests rely on
// this, since some parameters exist only in the form inside a chain.
const pipe_t rpn = make_cc_nrpn_pipe(false, false), nrpn = make_cc_nrpn_pipe(true, true);
const pipe_t bank = make_cc_bank_pipe(false);

// Works on a copy, because nrpn is also the reference that other rows and the catalog below
// compare with.
pipe_t nrpnWith(const Settings &settings)
{
    pipe_t pipe = nrpn;
    cc_set_value_settings(pipe, settings);
    return pipe;
}

// A catalog that knows one parameter.
struct OneParameterCatalog final : IParameterCatalog {
    std::optional<Product> productNames(std::uint16_t) const override { return {}; }
    std::optional<std::uint16_t> productIdByName(const Product &) const override { return {}; }
    QString errorString() const override { return {}; }
    Result<QJsonArray> queryByTypeAndProduct(const QString &, std::uint16_t) const override
    {
        return {};
    }
    QString parameterNameForPipe(const pipe_t &pipe) const override
    {
        // The whole record is compared, so a copy of nrpn with a single changed parameter has no
        // name here either.
        return pipe == nrpn ? "Filter Cutoff" : QString();
    }
};

// The properties pane, with a device where every value is 300.
struct PaneContext final : IPipeContext {
    const IPipeNameProvider &names() const override { return portNames; }
    const IParameterCatalog *catalog() const override { return &parameters; }
    const ILiveDeviceInfo *device() const override { return nullptr; }
    bool hasView() const override { return true; }
    // 300 is above the 7-bit maximum and differs in both halves (2 * 128 + 44), so a missing limit
    // or a mixed-up half shows in the result.
    std::uint32_t liveValue(ParamIndex) const override { return 300; }

    BasePipeNameProvider portNames;
    OneParameterCatalog parameters;
};

} // namespace

// CC, CC RPN, CC NRPN and CC Table.
class CCPipesTest : public QObject
{
    Q_OBJECT

private slots:
    void storesParameters_data()
    {
        const auto row = pipe_tables::records();
        row("CC", cc, "01 00 00 21 80 be 00 30 00 00 23 00");
        row("CC inside a chain", make_cc_pipe(true), "01 00 00 21 80 be 00 30 10 00 23 00");
        row("CC RPN", rpn, "00 83 a3 00 00 40 ff 2f 00 00 24 00");
        row("CC NRPN inside a chain", nrpn, "00 83 a3 00 00 40 ff 2f 10 00 25 00");
        // 300 is 2 * 128 + 44, so the first byte becomes 02 and the fourth 2c; the other bytes
        // must stay as in the row above.
        row("both numbers", after(nrpn, 3, 300), "02 83 a3 2c 00 40 ff 2f 10 00 25 00");
        row("value controller", after(nrpn, 9, 64), "00 c0 a3 00 00 40 ff 2f 10 00 25 00");
        // The same write as in the row above, but outside a chain: the record has to equal that of
        // the plain CC RPN row, so the write is ignored.
        row("order of a generator stays", after(rpn, 9, 64), "00 83 a3 00 00 40 ff 2f 00 00 24 00");
        row("CC has no value controller", after(make_cc_pipe(true), 9, 64),
            "01 00 00 21 80 be 00 30 10 00 23 00");
        row("CC Table", bank, "04 00 00 05 80 80 60 00 06 07 22 00");
        row("CC Table inside a chain", make_cc_bank_pipe(true),
            "04 00 00 85 80 80 60 00 06 07 22 00");
        // 127 needs seven bits: the low three go to the top of the seventh byte (60 becomes e0),
        // the other four to the lower half of the eighth (0f). The channel in the next row fills
        // the upper half of that same byte (f0), so neither write may touch the other's half.
        row("controller across bytes", after(bank, 4, 127), "04 00 00 05 80 80 e0 0f 06 07 22 00");
        row("channel of a CC Table", after(bank, 17, 15), "04 00 00 05 80 80 60 f0 06 07 22 00");
        // The record must equal that of the CC Table row: a mode that does not exist changes
        // nothing.
        row("no such mode", after(bank, 18, 2), "04 00 00 05 80 80 60 00 06 07 22 00");
    }
    void storesParameters() { pipe_tables::checkRecord(); }

    void keepsTheRangeInItsResolution_data()
    {
        QTest::addColumn<pipe_t>("pipe");
        QTest::addColumn<int>("minimum");
        QTest::addColumn<int>("maximum");
        QTest::addColumn<int>("resolution");

        // The fourth member of the settings gets no column, so what the rows give for it is not
        // compared.
        const auto row = [](const char *name, const pipe_t &pipe, const Settings &settings) {
            QTest::newRow(name) << pipe << int(settings.minimum) << int(settings.maximum)
                                << int(settings.resolution);
        };
        const Settings narrow{200, 300, Settings::FourteenBit, Settings::LSB};
        const Settings upper{128, 16256, Settings::SevenBitMSB, Settings::MSB};
        const Settings lower{1, 127, Settings::SevenBitLSB, Settings::MSB};
        row("14 bits", nrpnWith(narrow), narrow);
        row("upper 7 bits", nrpnWith(upper), upper);
        row("lower 7 bits", nrpnWith(lower), lower);
        // Going from 14 bits to 7 drops the old bounds and opens the full range: 0..127 in the
        // lower bits, or 0..16256 in the upper ones, where 16256 is 127 * 128. The next row shows
        // it for the narrow range 200..300.
        row("14 bits to the lower 7", after(nrpn, 16, 1), {0, 127, 1, 0});
        row("14 bits to the upper 7", after(nrpnWith(narrow), 16, 0), {0, 16256, 0, 0});
        // In this direction the bounds keep their step numbers and are not scaled: 128 and 16256
        // are steps 1 and 127 of the upper bits and become 1 and 127. The 7 is no resolution of
        // its own and reads back as 2, that of 14 bits.
        row("upper 7 bits to 14", after(nrpnWith(upper), 16, 7), {1, 127, 2, 0});
        // A bound is rounded down to a step of the resolution: 300 / 128 is 2, and 2 * 128 is 256.
        // With the lower 7 bits, in the next row, 300 is cut to 127 instead.
        row("bound between steps", after(nrpnWith(upper), 6, 300), {256, 16256, 0, 0});
        row("bound too high", after(nrpnWith(lower), 6, 300), {127, 127, 1, 0});
        pipe_t invalid = nrpn;
        // Overwrites part of the stored range with a value that is no valid setting. It has to
        // read as 0..0 in 14 bits, and a new maximum must then take effect on that basis.
        invalid[7] = 0x3F;
        row("invalid", invalid, {0, 0, 2, 0});
        row("invalid with a new bound", after(invalid, 7, 300), {0, 300, 2, 0});
    }
    void keepsTheRangeInItsResolution()
    {
        QFETCH(pipe_t, pipe);
        QTEST(int(pipe_get_param(pipe, 6)), "minimum");
        QTEST(int(pipe_get_param(pipe, 7)), "maximum");
        QTEST(int(pipe_get_param(pipe, 16)), "resolution");
    }

    void keepsTheCatalogIdBesideTheRest()
    {
        for (const std::uint16_t id : {1, 256, 512, 2047}) {
            // The parameter number is filled with ones before the id is written, so an id that
            // spills into its bits would show.
            pipe_t pipe = after(nrpn, 1, 127);
            cc_set_catalog_id(pipe, id);
            // 2047 is the highest id, as it fills eleven bits. 2048 must be ignored and leave the
            // id set just before, not be cut to 0.
            cc_set_catalog_id(pipe, 2048);
            QCOMPARE(cc_get_catalog_id(pipe), id);
            QCOMPARE(pipe_get_param(pipe, 1), 127u);
            QVERIFY(cc_get_value_settings(pipe) == cc_get_value_settings(nrpn));
            // The other direction: writing a neighbouring setting must not disturb the id.
            pipe_set_param(pipe, 12, Settings::LSB);
            QCOMPARE(cc_get_catalog_id(pipe), id);
        }
    }

    void listsWhatTheFormHas_data()
    {
        QTest::addColumn<pipe_t>("pipe");
        QTest::addColumn<QString>("params");

        const auto row = [](const char *name, const pipe_t &pipe, const char *params) {
            QTest::newRow(name) << pipe << params;
        };
        // The order counts as well as the content, since the numbers are compared as one joined
        // text. Parameter 4 appears only inside a chain, and 8 to 11 only for the CC NRPN inside
        // one.
        row("CC", cc, "0 16 1 2 6 7 5 17 18 19");
        row("CC inside a chain", make_cc_pipe(true), "0 16 1 2 6 7 4 5 17 18 19");
        row("CC RPN", rpn, "0 16 1 2 3 6 7 5 17 18 19 12 13 14 15");
        row("CC NRPN inside a chain", nrpn, "0 16 1 2 3 6 7 4 5 17 18 19 8 9 10 11 12 13 14 15");
    }
    void listsWhatTheFormHas()
    {
        QFETCH(pipe_t, pipe);
        const BasePipeNameProvider names;
        const DetachedPipeContext context(names);
        const auto descriptor = createModelPipe(pipe, context);
        QStringList params;
        int valuesOfChannels = 0;
        for (const IParam &param : descriptor->getParams()) {
            // Numbers from 20 on are the values of the 16 channels, three for each: coarse, fine
            // and 14 bits. Channel 16 thus starts at 20 + 15 * 3 = 65. They are counted instead of
            // listed.
            if (param.getParamIndex() < 20)
                params << QString::number(param.getParamIndex());
            else
                ++valuesOfChannels;
        }
        QTEST(params.join(' '), "params");
        QCOMPARE(valuesOfChannels, 3 * 16);
    }

    void describesParameters_data()
    {
        const auto row = pipe_tables::lines();
        row(cc, "1 CCMSB | CC MSB | 1 of 0..127 | 1 of 0..127");
        row(nrpn, "1 paramMSB | Param MSB | 0 of 0..127 | 0 of 0..127");
        row(cc, "7 max | Max | 127 of 0..127 | 127 of 0..127");
        row(after(cc, 16, 1), "7 max | Max | 127 of 0..127 | 127 of 0..127");
        row(nrpn, "7 max | Max | 16383 of 0..16383 | 16383 of 0..16383");
        // Channels are stored from 0 and shown from 1, so the stored 4 gives Ch. 5 in both key and
        // label.
        row(after(cc, 5, 4),
            "17 selectedCh5ValueCoarse | Selected Ch. 5 Value Coarse | 0 of 0..127 | 0 of 0..127");
        // With only the lower 7 bits in use, the coarse value has nothing to hold: its range
        // shrinks to 0..0 and it is unavailable, while the fine value keeps 0..127.
        row(after(cc, 16, 1),
            "65 ch16ValueCoarse | Ch. 16 Value Coarse | 0 of 0..0 | 0 of 0..0 | unavailable");
        row(after(cc, 16, 1), "66 ch16ValueFine | Ch. 16 Value Fine | 0 of 0..127 | 0 of 0..127");
        // Bounds stored in falling order are shown in rising order, and the value starts at the
        // lower one.
        row(nrpnWith({300, 100, 2, 0}),
            "22 ch1Value14bit | Ch. 1 Value 14bit | 100 of 100..300 | 100 of 100..300");
        row(after(bank, 3, 74), "11 CC74Value | CC 74 Value | 0 of 0..127 | 0 of 0..127");
    }
    void describesParameters() { pipe_tables::checkLine(); }

    void edits_data()
    {
        const auto row = pipe_tables::edits();
        // The form counts in steps while the record holds full values, so 100 entered becomes 100
        // * 128 = 12800. Entering the present 127 yields no change, as the next row expects.
        row("bound of the upper 7 bits", cc, 7, 100, "7=12800");
        row("same bound", cc, 7, 127, "");
        row("bound of 14 bits", nrpn, 7, 100, "7=100");
        row("same numbers", after(nrpn, 3, 300), 3, 300, "");
        row("channel", cc, 5, 5, "5=4");
        row("resolution", cc, 16, "7-bit LSB", "16=1");
        // Values of channels and slots are reported as live even when the number stays the same,
        // unlike settings such as the bounds, where an unchanged entry gives an empty text.
        row("value as it is", nrpn, 27, 0, "live 27=0");
        row("controller of a slot", bank, 3, 74, "3=74");
        row("same controller", bank, 3, 2, "");
        row("value of a slot as it is", bank, 11, 0, "live 11=0");
        // Here and in the next row a change is reported although the entry equals the present
        // value.
        row("same channel of a CC Table", bank, 17, 1, "17=0");
        row("same mode", bank, 18, "Takeover", "18=0");
    }
    void edits() { pipe_tables::checkEdit(); }

    void namesTheCatalogParameterInThePane()
    {
        const PaneContext pane;
        for (const auto &[pipe, name] :
             {std::pair(nrpn, "Filter Cutoff"), std::pair(cc, "Custom")}) {
            const auto descriptor = createModelPipe(pipe, pane);
            // In the pane the second entry is the catalog name; in the detached form that place
            // belongs to parameter 16.
            const IParam &parameter = descriptor->getParams()[1];
            QCOMPARE(parameter.getName(pipe), "Parameter");
            QCOMPARE(parameter.getDisplayValue(pipe).toString(), name);
            QVERIFY(!parameter.isMappable());
            // An invalid edit value means that the name can only be read.
            QVERIFY(!parameter.getEditValue(pipe).isValid());
        }
    }

    void showsLiveValuesWithinTheRange()
    {
        const PaneContext pane;
        const auto shown = [&pane](const pipe_t &pipe, ParamIndex param) {
            const auto descriptor = createModelPipe(pipe, pane);
            return descriptor->findParam(param)->getDisplayValue(pipe).value<IntegerValue>().value;
        };
        QCOMPARE(shown(nrpn, 17), 300 / 128);
        QCOMPARE(shown(nrpn, 18), 300 % 128);
        QCOMPARE(shown(nrpn, 19), 300);
        // Parameter 67 is the 14-bit value of channel 16: the live 300 is limited to the pipe's
        // own maximum of 250.
        QCOMPARE(shown(after(nrpn, 7, 250), 67), 250);
        // A slot of a CC Table holds 7 bits, so the live 300 is shown as 127.
        QCOMPARE(shown(bank, 9), 127);
    }

    void saysWhyAValueDoesNotApply()
    {
        const PaneContext pane;
        const pipe_t pipe = after(nrpn, 16, 1);
        const auto descriptor = createModelPipe(pipe, pane);
        QCOMPARE(descriptor->findParam(17)->getToolTip(pipe).toString(),
                 "Not applicable for 7-bit LSB resolution.");
        // The fine value still applies in this resolution, so it has no reason to give.
        QVERIFY(!descriptor->findParam(18)->getToolTip(pipe).isValid());
    }
};

// Runs without a GUI application, so no display is needed. The include below brings in the moc
// output that a Q_OBJECT class inside a source file requires.
QTEST_GUILESS_MAIN(CCPipesTest)
#include "cc_pipes_test.moc"
