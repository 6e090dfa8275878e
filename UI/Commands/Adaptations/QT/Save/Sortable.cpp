/*
 * Sorts a table of folders and files by the column its owner has chosen, and turns the Return key
 * and size changes of the table into signals.
 */
#include "UI/Commands/Adaptations/QT/Save/Sortable.h"

#include <QtGui/QKeyEvent>

namespace Ku {

// Folders come first in both directions. Sorting downwards, a folder is not less than a file, but
// the file is less than the folder, which puts the folder on top.
bool QTSortableItem::operator<(const QTableWidgetItem& other) const {
    const bool ascending = sortable_->isSortAscending();
    const bool isFolder = data(folderItemIsFolderRole()).toBool();
    // The table compares the swapped pair when it sorts downwards.
    if (isFolder != other.data(folderItemIsFolderRole()).toBool())
        return isFolder == ascending;

    switch (sortable_->getSortColumn()) {
        case 0:
            return text().toUpper() < other.text().toUpper();
        case 1:
            return data(folderItemTimeRole()).toLongLong() < other.data(folderItemTimeRole()).toLongLong();
        default:
            return text() < other.text();
    }
}

bool QTResizeTableWidget::event(QEvent* event) {
    if (event->type() != QEvent::KeyPress || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Return)
        return QTableWidget::event(event);
    Q_EMIT signalEnterPressedEvent();
    return true;
}

void QTResizeTableWidget::resizeEvent(QResizeEvent* event) {
    QTableWidget::resizeEvent(event);
    Q_EMIT signalResizeEvent();
}

}  // namespace Ku
