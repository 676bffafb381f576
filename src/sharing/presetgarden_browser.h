#pragma once

#include "sharing/presetgarden_model.h"
#include "sharing/search_terms.h"

#include <QLineEdit>

class PresetgardenItemDelegate;
class PresetgardenListView;
class QComboBox;
class QFrame;
class QLabel;

// The pane in which other people's presets are searched, sorted and chosen. It goes on line when it
// is shown.
class PresetgardenBrowser final : public QWidget
{
    Q_OBJECT

public:
    // `origin`: the service's "https://host".
    explicit PresetgardenBrowser(const QByteArray &origin, QWidget *parent = nullptr);
    ~PresetgardenBrowser() override;

    PresetgardenModel &model() { return m_model; }
    void setCaBundlePath(const QByteArray &path) { m_caBundlePath = path; }
    void loadSettings();
    void saveSettings() const;
    // A prepared state of the list, by the name of its scene.
    void applySceneState(const QString &scene);
    void forgetActivated() { m_activated = QModelIndex(); } // its download ends without a signal

public slots:
    void searchForTag(const presetgarden::TaxonomyInline &tag, TagType type);
    void resetQuery();
    void onDpiChanged();

signals:
    void patchDownloaded(const PresetDownload &download); // of an activated preset, good or bad
    void pressed();

protected:
    void showEvent(QShowEvent *event) override;

private:
    QWidget *createStatus();
    QWidget *createControls();
    void finishControls();
    void createList();

    presetgarden::QueryParams withOrder(presetgarden::QueryParams params) const;
    void search(const presetgarden::QueryParams &params);
    void onSearchClicked();
    void onOrderByChanged();
    void onRetryClicked(const QString &link);

    void onStateChanged(PresetgardenModel::State state);
    void onProgressIndicatorUpdated(char c);
    void onRowsInserted(const QModelIndex &parent, int first, int last);
    void onPatchActivated(const QModelIndex &index);
    void onPatchDownloaded(const QPersistentModelIndex &index, const PresetDownload &download);
    void showList(bool isShown);

    PresetgardenModel m_model;
    SearchTerms m_terms;
    QByteArray m_caBundlePath;

    QFrame *const m_statusFrame;
    QLabel *const m_status;
    QWidget *const m_controls;
    QLineEdit *const m_search;
    QComboBox *const m_orderBy;
    PresetgardenListView *const m_list;
    PresetgardenItemDelegate *const m_delegate;
    QPersistentModelIndex m_activated; // the preset that is being downloaded
    QWidget *m_focused = m_search;     // before the status took the place of the list
};
