#pragma once

class QAbstractItemView;
class QString;

// A quiet line in the middle of a view for as long as its model has no rows: what will appear
// there.
void showWhileEmpty(QAbstractItemView &view, const QString &hint);
