#include "app/main_window.h"
#include "product.h"

#include <QApplication>

int main(int argc, char *argv[])
{
    QApplication application(argc, argv);
    QApplication::setApplicationName("Zentrix Editor");
    QApplication::setOrganizationName("Vornik");
    QApplication::setApplicationVersion(product::version);

    MainWindow window;
    window.show();
    return QApplication::exec();
}
