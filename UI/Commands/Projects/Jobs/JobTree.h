#pragma once

#include "UI/Commands/Projects/Jobs/JobRow.h"

#include <QtWidgets/QTreeWidget>

#include <unordered_map>

namespace Ku {

/// A list of jobs, the newest first. Its rows are painted and have no widgets, since there may be a thousand.
/// A click on an action, or Enter or Space in its row, emits `actionRequested`.
class QTreeWidgetEx : public QTreeWidget {
    Q_OBJECT
public:
    enum Column { nameColumn, statusColumn, actionColumn };

    explicit QTreeWidgetEx(const char* name);

    void fill(std::vector<JobRow> rows);
    /// Null if the job is not in this list.
    const JobRow* row(const Ks::IString& id) const;
    /// Replaces the row with `formerId`, which is the id of the job itself or of the job that has started it.
    /// If there is no such row, adds a new one.
    void put(JobRow row, const Ks::IString& formerId);
    void remove(const Ks::IString& id);
    /// Moves the progress bar of a job that can't be measured.
    void advance(const Ks::IString& id);

Q_SIGNALS:
    void actionRequested(const Ku::JobRow& row);

private:
    class Item;
    friend class JobTreeDelegate;

    /// Null for the rows of a job's files.
    const Item* jobAt(const QModelIndex& index) const;
    Item* makeItem(JobRow row);
    void trigger(QTreeWidgetItem* item, bool isOnAction);
    void hover(const QModelIndex& index);

    void dataChanged(const QModelIndex& first, const QModelIndex& last, const QList<int>& roles) override;
    void paintEvent(QPaintEvent* event) override;
    void drawRow(QPainter* painter, const QStyleOptionViewItem& option,
                 const QModelIndex& index) const override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

    std::unordered_map<Ks::IString, Item*> items_;
    /// The action under the mouse pointer.
    QPersistentModelIndex hovered_;
    /// The part of the list that is being painted: only the cells of the progress bars while these move.
    QRegion painted_;
    /// The positions of the first and the last job that were visible when the list was last painted.
    int firstVisible_ = 0, lastVisible_ = 0;
};

/// The page of a tab. Shows its list, or a text while the list is empty.
class QTJobManagerDlgTabItem : public QFrame {
public:
    struct Names {
        const char *page, *table, *label;
    };
    QTJobManagerDlgTabItem(const Names& names, const QString& emptyStateText);

    QTreeWidgetEx* const table;
};

}  // namespace Ku
