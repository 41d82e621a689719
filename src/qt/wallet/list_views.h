// What the lists on the wallet's pages do alike.
#pragma once

#include <QString>

class QAbstractScrollArea;
class QHeaderView;
class QLabel;
class QTableView;
class QWidget;

// Columns and order are as they were left, else the greatest value of `sort_column` stands on top. From now
// on each change is remembered. False when the columns have no widths yet.
bool RestoreHeader(QHeaderView* header, const QString& settings_key, int sort_column,
                   Qt::SortOrder order = Qt::DescendingOrder);

// The same, for whole rows, several at once. Call it once the view has its model.
bool SetUpTable(QTableView* view, const QString& settings_key, int sort_column);

// For dates with their time of day.
int DateColumnWidth(const QWidget* view);
// Wide enough, even when the fonts have grown since its width was remembered.
void FitDateColumn(QTableView* view, int column);

// A text in the middle of an empty list. It belongs to the view.
QLabel* AddHint(QAbstractScrollArea* view);
