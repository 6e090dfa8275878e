#include "UI/Commands/FolderBrowser/Sortable.h"

#include "Platform/Base/OptionGroups.h"

#include <QtGui/QKeyEvent>

namespace Ku {

void QTSortableItem::setData(int role, const QVariant& value) {
    key_.reset();
    QTableWidgetItem::setData(role, value);
}

const QTSortableItem::Key& QTSortableItem::key() const {
    // As on the home tab, "Part 2" comes before "Part 10".
    static const QCollator order = [] {
        QCollator numeric{QLocale(Ks::toQString(Ks::BootstrapOptionGroup::get()->userLanguage()))};
        numeric.setNumericMode(true);
        numeric.setCaseSensitivity(Qt::CaseInsensitive);
        return numeric;
    }();
    if (!key_) {
        const QVariant time = data(folderItemTimeRole());
        key_ = Key{data(folderItemIsFolderRole()).toBool(),
                   order.sortKey(time.isValid() ? QString() : text()), time.toLongLong()};
    }
    return *key_;
}

bool QTSortableItem::operator<(const QTableWidgetItem& other) const {
    const Key &own = key(), &others = static_cast<const QTSortableItem&>(other).key();
    // Lists folders first in both orders. For the descending order, the table swaps the arguments.
    if (own.isFolder != others.isFolder)
        return own.isFolder == sortable_->isSortAscending();
    return sortable_->getSortColumn() == 1 ? own.time < others.time : own.name < others.name;
}

/// If the Tab key has moved the focus to the table and no row is selected yet, the first arrow key selects
/// the current one. Return opens the selected row. If there is none, it presses the dialog's default button.
bool QTResizeTableWidget::event(QEvent* event) {
    const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
    const bool isSelected = !selectedItems().isEmpty();
    if ((key == Qt::Key_Return || key == Qt::Key_Enter) && isSelected)
        Q_EMIT signalEnterPressedEvent();
    else if ((key == Qt::Key_Up || key == Qt::Key_Down) && !isSelected && currentRow() >= 0)
        selectRow(currentRow());
    else
        return QTableWidget::event(event);
    return true;
}

void QTResizeTableWidget::resizeEvent(QResizeEvent* event) {
    QTableWidget::resizeEvent(event);
    Q_EMIT signalResizeEvent();
}

}  // namespace Ku
