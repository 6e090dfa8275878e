#pragma once

#include <QtCore/QCollator>
#include <QtWidgets/QTableWidget>

namespace Ku {

// The roles of the data that are stored in the folder table and in the project tree.

/// In the time cell: the time of the last change, in milliseconds since 1970 UTC.
constexpr int folderItemTimeRole() {
    return Qt::UserRole + 3;
}
/// In the name cell and the time cell: whether the row is a folder.
constexpr int folderItemIsFolderRole() {
    return Qt::UserRole + 4;
}
/// In the name cell of folders and in tree entries: the folder's or project's id. While the user is creating
/// one, it is one of the two marks in QTFolderBrowserCreation.cpp. Files don't have this value.
constexpr int folderNodeIdRole() {
    return Qt::UserRole + 5;
}
/// In the name cell: the id of the folder or file. Empty for a folder that the user is creating.
constexpr int folderItemIdRole() {
    return Qt::UserRole + 6;
}

/// Stores how a folder table is sorted.
class Sortable {
public:
    virtual ~Sortable() = default;

    int getSortColumn() const { return sortColumn; }
    bool isSortAscending() const { return sortAscending; }
    void sort() { onSortFolderList(); }

protected:
    virtual void onSortFolderList() = 0;

    int sortColumn = 0;
    bool sortAscending = true;
};

/// A cell of a folder table. Folders are always listed above files.
class QTSortableItem : public QTableWidgetItem {
public:
    QTSortableItem(const Sortable* sortable, const QIcon& icon, const QString& text, int type)
        : QTableWidgetItem(icon, text, type), sortable_(sortable) {}
    QTSortableItem(const Sortable* sortable, const QString& text, int type)
        : QTableWidgetItem(text, type), sortable_(sortable) {}

    bool operator<(const QTableWidgetItem& other) const override;
    void setData(int role, const QVariant& value) override;

private:
    /// The values that are compared when sorting. They are cached, because a large table compares them a
    /// hundred thousand times.
    struct Key {
        bool isFolder;
        QCollatorSortKey name;
        qlonglong time;
    };
    const Key& key() const;

    const Sortable* sortable_;
    mutable std::optional<Key> key_;
};

/// A table with signals for a change of its size and for the Return key.
class QTResizeTableWidget : public QTableWidget {
    Q_OBJECT
public:
    using QTableWidget::QTableWidget;

    bool event(QEvent* event) override;

Q_SIGNALS:
    void signalResizeEvent();
    void signalEnterPressedEvent();

protected:
    void resizeEvent(QResizeEvent* event) override;
};

}  // namespace Ku
