#pragma once

#include <QImage>
#include <QTextBrowser>

// Shows descriptions and notes in the colours of the widget's palette. Documents link the style
// sheet "zxi:///style" (lists without bullets) or "zxi:///style_with_lists", with the type
// "text/css", and may show the picture "zxi:///image". Strangers write these documents, so nothing
// else is loaded, and only web and mail links open, outside the editor.
class PGDescriptionBrowser : public QTextBrowser
{
    Q_OBJECT

public:
    explicit PGDescriptionBrowser(QWidget *parent = nullptr);

    void setImage(const QImage &image) { m_image = image; } // for the next document
    QVariant loadResource(int type, const QUrl &url) override;

public slots:
    void setHtml(const QString &html);

protected:
    void changeEvent(QEvent *event) override;

private:
    QImage m_image;
    QString m_html;
};
