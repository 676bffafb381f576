/*
 * Checks ParameterPickerModel against a catalog in memory, with the expected rows written out as
 * texts. init makes the catalog anew before each test and each data row, so a test may change its
 * bindings, make a protocol fail or give it a factory before it makes a model. Without a factory
 * the model is filled on construction. With one it loads later and tells so by a signal, which is
 * tested with a semaphore that holds the build back.
 */
#include "views/browser/parameter_picker_model.h"

#include "model/i_parameter_catalog.h"

#include <QJsonArray>
#include <QSemaphore>
#include <QSignalSpy>
#include <QTest>

namespace {

class FakeCatalog : public IParameterCatalog
{
public:
    std::function<std::shared_ptr<IParameterCatalog>()> pickerCatalogFactory() const override
    {
        return factory;
    }
    std::optional<Product> productNames(std::uint16_t) const override { return {}; }
    std::optional<std::uint16_t> productIdByName(const Product &) const override { return {}; }
    QString errorString() const override { return {}; }
    // The product is ignored: narrowing the rows to a device has to happen in the model. A binding
    // without a product, such as the standard RPN, is returned like the others.
    Result<QJsonArray> queryByTypeAndProduct(const QString &protocol, std::uint16_t) const override
    {
        if (protocol == failingProtocol)
            return failed("No " + protocol);
        QJsonArray found;
        for (const QJsonObject &binding : bindings) {
            if (binding["type"] == protocol)
                found.append(binding);
        }
        return found;
    }

    QVector<QJsonObject> bindings;
    QString failingProtocol;
    std::function<std::shared_ptr<IParameterCatalog>()> factory; // none: it is used itself
};

// In the order of the list, each with its addresses.
QStringList rowsOf(const ParameterPickerModel &model)
{
    QStringList rows;
    for (int row = 0; row < model.rowCount(); ++row)
        rows << model.rowAt(row).parameterName + ": " + model.rowAt(row).protocolLabel;
    return rows;
}

} // namespace

class ParameterPickerModelTest : public QObject
{
    Q_OBJECT

private slots:
    void init();
    void filtersRows_data();
    void filtersRows();
    void listsDevices();
    void cutsLongTexts();
    void keepsRowsOfOtherQueries();
    void sharesOneBuild();

private:
    std::unique_ptr<FakeCatalog> m_catalog;
};

void ParameterPickerModelTest::init()
{
    // Names and protocols are not sorted here, so the order of the expected rows is the model's
    // work. Parameter 1 occurs in three products and makes three rows, while its four lines for
    // product 1 make one. For CCs the resolution picks the address: 74 and 10 give CC 74 with 0
    // and CC 10 with 1; 1 and 33 give both with 2.
    const struct {
        int product, parameter;
        const char *name, *protocol;
        int msb, lsb, resolution;
        const char *searchText;
    } bindings[] = {
        {2, 1, "Volume",     "CC",   7,  39, 0, ""         },
        {1, 1, "Cutoff",     "CC",   74, 10, 0, "frequency"},
        {1, 1, "Cutoff",     "CC",   74, 10, 1, ""         },
        {1, 1, "Cutoff",     "CC",   1,  33, 2, ""         },
        {1, 1, "Cutoff",     "NRPN", 1,  2,  0, ""         },
        {1, 2, "Bend range", "RPN",  0,  0,  2, "wheel"    },
        {1, 2, "Bend range", "CC",   20, 0,  0, ""         },
        {3, 1, "algorithm",  "NRPN", 0,  1,  1, ""         },
    };
    m_catalog = std::make_unique<FakeCatalog>();
    for (const auto &binding : bindings) {
        const bool isLantern = binding.product == 1;
        m_catalog->bindings.append({
            {"type",               binding.protocol                  },
            {"origin",             "database"                        },
            {"product_id",         binding.product                   },
            {"parameter_id",       binding.parameter                 },
            {"parameter_name",     binding.name                      },
            {"manufacturer_name",  isLantern ? "Brennick" : "Åberg" },
            {"product_name",       isLantern ? "Lantern" : "Ton"     },
            {"product_aliases",    isLantern ? "Lantern Six\nL6" : ""},
            {"msb",                binding.msb                       },
            {"lsb",                binding.lsb                       },
            {"zentrix_resolution", binding.resolution                },
            {"search_text",        binding.searchText                },
        });
    }
    m_catalog->bindings.append({
        {"type",           "RPN"         },
        {"origin",         "standard_rpn"},
        {"standard_key",   "rpn:0:1"     },
        {"parameter_name", "Fine tuning" },
        {"lsb",            1             },
    });
}

void ParameterPickerModelTest::filtersRows_data()
{
    // The number after # is MSB * 128 + LSB: 1 and 2 give 130. Bend range has two texts, as its
    // RPN stands in a list of its own, apart from its CC.
    const QString algorithm = "algorithm: NRPN MSB 0, LSB 1 (#1)", bend = "Bend range: CC 20",
                  cutoff = "Cutoff: CC 74   |   CC 10   |   CC MSB 1, LSB 33   |   "
                           "NRPN MSB 1, LSB 2 (#130)",
                  ccCutoff = "Cutoff: CC 74   |   CC 10   |   CC MSB 1, LSB 33",
                  volume = "Volume: CC 7", bendRpn = "Bend range: RPN MSB 0, LSB 0 (#0)",
                  tuning = "Fine tuning: RPN MSB 0, LSB 1 (#1)";
    QTest::addColumn<bool>("ccOnly");
    QTest::addColumn<QString>("text");
    QTest::addColumn<int>("device");
    QTest::addColumn<QStringList>("rows");
    const auto row = [](const char *name, bool ccOnly, const QString &text, int device,
                        const QStringList &rows) {
        QTest::newRow(name) << ccOnly << text << device << rows;
    };
    row("all", false, "", -1, {algorithm, bend, cutoff, volume});
    row("blanks", false, " \t ", -1, {algorithm, bend, cutoff, volume});
    row("CC only", true, "", -1, {bend, ccCutoff, volume});
    row("registered parameters", false, "", 0, {bendRpn, tuning});
    row("no registered CCs", true, "", 0, {});
    row("device", false, "", 1, {bend, cutoff});
    // The words are found in different places: the search text of one binding, the product and the
    // parameter name, of which "cut" is only the beginning.
    row("any order and case", false, "FREQ  lantern cut", -1, {cutoff});
    row("alias", false, "l6", -1, {bend, cutoff});
    // An A with a combining ring has to match the single letter of the manufacturer.
    row("letter from parts", false, "A\u030Aberg", -1, {algorithm, volume});
    row("protocol", false, "nrpn", -1, {algorithm, cutoff});
    row("number", false, "#130", -1, {cutoff});
    // The word belongs to the RPN of Bend range, so the row with its CC must not be found by it.
    row("text of another protocol", false, "wheel", -1, {});
    row("one word is missing", false, "cutoff ton", -1, {});
    row("another device", false, "cutoff", 2, {});
}

void ParameterPickerModelTest::filtersRows()
{
    QFETCH(bool, ccOnly);
    QFETCH(QString, text);
    QFETCH(int, device);
    ParameterPickerModel model(*m_catalog, ccOnly);
    QVERIFY(!model.isLoading());
    model.setFilter(text, device);
    QTEST(rowsOf(model), "rows");
}

void ParameterPickerModelTest::listsDevices()
{
    const auto labels = [this](bool ccOnly) {
        QStringList labels;
        for (const PickerDevice &device :
             ParameterPickerModel(*m_catalog, ccOnly).snapshot().devices)
            labels << QString("%1 %2").arg(device.productId).arg(device.label);
        return labels;
    };
    // By character codes, Ton would precede tenor; the expected order ignores case. Product 3 has
    // an NRPN only and is missing from the CC devices.
    m_catalog->bindings[0]["product_name"] = "tenor";
    QCOMPARE(labels(false),
             QStringList({"1 Brennick / Lantern", "2 Åberg / tenor", "3 Åberg / Ton"}));
    QCOMPARE(labels(true), QStringList({"1 Brennick / Lantern", "2 Åberg / tenor"}));
}

void ParameterPickerModelTest::cutsLongTexts()
{
    // The word searched for stands behind 30,000 letters, so the search must see the end of the
    // name although the tool tip is cut.
    m_catalog->bindings[0]["parameter_name"] = QString(30'000, 'V') + " last";
    ParameterPickerModel model(*m_catalog, false);
    model.setFilter("last", PickerDevice::All);
    QCOMPARE(model.rowCount(), 1);
    QVERIFY(model.index(0).data(Qt::ToolTipRole).toString().size() < 1000);
}

void ParameterPickerModelTest::keepsRowsOfOtherQueries()
{
    m_catalog->failingProtocol = "CC";
    const ParameterPickerModel model(*m_catalog, false);
    QCOMPARE(model.snapshot().errorText, QString("No CC"));
    // Cutoff and algorithm remain through their NRPNs; Volume and Bend range have only CCs in this
    // list.
    QCOMPARE(rowsOf(model).size(), 2);
}

void ParameterPickerModelTest::sharesOneBuild()
{
    // Starts at zero, so the factory stands still until the release. A build on this thread would
    // block for ever, as the release comes from here too.
    QSemaphore mayBuild;
    int builds = 0;
    m_catalog->factory = [this, &mayBuild, &builds] {
        mayBuild.acquire();
        ++builds;
        auto copy = std::make_shared<FakeCatalog>();
        copy->bindings = m_catalog->bindings;
        return copy;
    };
    ParameterPickerModel::prepare(*m_catalog);
    const ParameterPickerModel first(*m_catalog, false), second(*m_catalog, false);
    QSignalSpy firstLoaded(&first, &ParameterPickerModel::loaded);
    QSignalSpy secondLoaded(&second, &ParameterPickerModel::loaded);
    QVERIFY(first.isLoading());
    QCOMPARE(first.rowCount(), 0);

    // From now on a build would use the catalog itself and not be counted. So for the third model
    // it is the address of its snapshot, not the counter, that shows the sharing.
    m_catalog->factory = {};
    mayBuild.release();
    QVERIFY(firstLoaded.wait());
    // Both signals may arrive during the first wait; another wait would then run into its timeout.
    QVERIFY(!secondLoaded.isEmpty() || secondLoaded.wait());
    const ParameterPickerModel third(*m_catalog, false);
    QCOMPARE(builds, 1);
    QCOMPARE(first.rowCount(), 4);
    QCOMPARE(&first.snapshot(), &second.snapshot());
    QCOMPARE(&first.snapshot(), &third.snapshot());
}

QTEST_GUILESS_MAIN(ParameterPickerModelTest)
#include "parameter_picker_model_test.moc"
