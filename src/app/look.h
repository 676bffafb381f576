#pragma once

class QApplication;

// Gives the program its icon, its font, which documents name too, and a shorter wait for tool tips.
void installLook(QApplication &application);
