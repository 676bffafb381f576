#pragma once

#include <QTextBrowser>

// Shows the help pages. They get the sign of a kind of pipe by its name: <img src="pipe:Transpose">
class HelpBrowser final : public QTextBrowser
{
public:
    explicit HelpBrowser(QWidget *parent);

    QVariant loadResource(int type, const QUrl &name) override;
};
