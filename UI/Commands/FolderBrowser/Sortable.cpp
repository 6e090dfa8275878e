#include "UI/Commands/FolderBrowser/Sortable.h"

#include <QtGui/QKeyEvent>

namespace Ku {

void QTSortableItem::setData(int role, const QVariant& value) {
    key_.reset();
    QTableWidgetItem::setData(role, value);
}

const QTSortableItem::Key& QTSortableItem::key() const {
    if (!key_)
        key_ = Key{data(folderItemIsFolderRole()).toBool(), text().toUpper(),
                   data(folderItemTimeRole()).toLongLong()};
    return *key_;
}

bool QTSortableItem::operator<(const QTableWidgetItem& other) const {
    const Key &own = key(), &others = static_cast<const QTSortableItem&>(other).key();
    // The table compares the swapped pair when it sorts downwards.
    if (own.isFolder != others.isFolder)
        return own.isFolder == sortable_->isSortAscending();
    return sortable_->getSortColumn() == 1 ? own.time < others.time : own.name < others.name;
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
