/*
 * Shows jobs as a tree, newest on top with their files below them, and swaps it for an empty-state
 * page when there are no jobs. `items_` finds a job's item by id, while the tree owns the items.
 * An item computes its texts from its JobRow, and the delegate paints from the same row.
 * paintEvent records the region and the visible jobs before it paints, because the delegate and
 * dataChanged rely on them. Painting a moving bar starts a timer that announces the job; advance
 * moves the bar and asks for the next painting.
 */
#include "UI/Commands/Projects/Jobs/JobTree.h"

#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Support/Picture.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QTimer>
#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>
#include <QtGui/QPixmapCache>
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QLabel>
#include <QtWidgets/QStackedLayout>
#include <QtWidgets/QStyledItemDelegate>

namespace Ku {

using Commands::localizedQString;

// A job's item has UserType, while the items of its files have the default type; jobAt tells them
// apart by that before it casts. Texts aren't stored in the item, so data reads the current row.
class QTreeWidgetEx::Item : public QTreeWidgetItem {
public:
    explicit Item(JobRow shown) : QTreeWidgetItem(UserType), row(std::move(shown)) {
        for (const Ks::IString& file : row.files)
            new QTreeWidgetItem(this, {Ks::toQString(file)});
    }

    // Keeps `phase`, so a moving bar doesn't jump back when the job changes. The view learns of
    // the new row only through emitDataChanged.
    void show(JobRow shown) {
        row = std::move(shown);
        emitDataChanged();
    }

    QVariant data(int column, int role) const override {
        const auto pick = [column](const Ks::IString& name, const Ks::IString& status,
                                   const Ks::IString& action) {
            return Ks::toQString(column == nameColumn ? name : column == statusColumn ? status : action);
        };
        if (role == Qt::DisplayRole)
            return pick(row.name, row.status, row.actionText);
        if (role == Qt::AccessibleTextRole && column == statusColumn && row.state == JobRow::State::running)
            return row.progress == JobRow::unknown ? localizedQString("JM processing", "Processing")
                                                   : QString("%1%").arg(row.progress);
        if (role != Qt::ToolTipRole)
            return {};
        // `details` is rich text already, so only the name is escaped here. An empty tip stays
        // empty, since the added tags would make it look like a text.
        const QString tip = pick(Ks::Strings::sanitizeName(row.name), row.details, row.actionToolTip);
        return tip.isEmpty() ? tip : "<qt>" + tip + "</qt>";
    }

    JobRow row;
    /// The position of the progress bar of a job that can't be measured, from 0 to 1.
    double phase = 0;
};

/// Paints states with their pictures and progress bars, and actions as links.
class JobTreeDelegate : public QStyledItemDelegate {
public:
    explicit JobTreeDelegate(QTreeWidgetEx* tree) : QStyledItemDelegate(tree), tree_(*tree) {
        // The timer is started only when a moving bar is painted, so hidden bars cost nothing.
        nextFrame_.setSingleShot(true);
        nextFrame_.setInterval(30);
        nextFrame_.callOnTimeout([this] {
            // Takes the set out before announcing, so that a bar painted meanwhile goes into a new
            // set and doesn't disturb the loop.
            for (const Ks::IString& id : std::exchange(moving_, {})) {
                const Ks::JSONNode arguments;
                arguments["jobId"] = id;
                Ks::JobManager::announce(L"jobManager.updateProgressColumn", arguments);
            }
        });
    }

    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex&) const override {
        return {0, std::max(36, option.fontMetrics.height() + 12)};
    }

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        // The tree draws whole rows even when one cell has changed. Skipping the other cells keeps
        // a moving bar cheap.
        if (!tree_.painted_.intersects(option.rect))
            return;
        const QTreeWidgetEx::Item* const job = tree_.jobAt(index);
        QRect room = option.rect.adjusted(8, 0, -8, 0);
        QFont font = option.font;
        const char* color = job ? "text" : "quiet";
        painter->save();
        if (index.column() == QTreeWidgetEx::nameColumn) {
            room.setLeft(option.rect.left());
        } else if (job && index.column() == QTreeWidgetEx::statusColumn) {
            paintPicture(*painter, job->row.picture, room);
            if (job->row.state == JobRow::State::running)
                paintBar(*painter, *job, room);
        } else if (job) {
            const bool isLink = job->row.action != JobRow::Action::none, isHovered = tree_.hovered_ == index;
            font.setItalic(!isLink);
            font.setUnderline(isLink && isHovered);
            color = !isLink ? "quiet" : isHovered ? "accent-hover" : "accent";
        }
        painter->setFont(font);
        painter->setPen(Theme::get()->color(color));
        painter->drawText(
            room, Qt::AlignVCenter | Qt::TextSingleLine,
            QFontMetrics(font).elidedText(index.data().toString(), Qt::ElideMiddle, room.width()));
        painter->restore();
    }

private:
    /// Paints a picture and removes its space from `room`.
    static void paintPicture(QPainter& painter, std::string_view name, QRect& room) {
        if (name.empty())
            return;
        // The theme is part of the key, so that a change of theme doesn't bring up the wrong
        // picture. "warning" gives "warning dark job" in the dark theme, and the first section
        // gives the name back, so a picture's name must not contain a space.
        const QString key =
            Ks::toQString(Ks::HString(name)) + (Theme::get()->isDark() ? " dark job" : " job");
        QPixmap picture;
        if (!QPixmapCache::find(key, &picture))
            QPixmapCache::insert(key, picture = Theme::get()->picture(key.section(' ', 0, 0), 16));
        painter.drawPixmap(room.left(), room.center().y() - 7, picture);
        room.setLeft(room.left() + 24);
    }

    void paintBar(QPainter& painter, const QTreeWidgetEx::Item& job, const QRect& room) const {
        const QRectF track(room.left(), room.center().y() - 2, std::min(130, room.width()), 6);
        QRectF done = track;
        if (job.row.progress == JobRow::unknown) {
            // The bar takes a third of the track and moves over the other two. On a track of 130
            // it is about 43 wide and shifted by 43 at phase 0.5; near 1 it reaches the right end.
            done.setWidth(track.width() / 3);
            done.translate(2 * done.width() * job.phase, 0);
            moving_.insert(job.row.id);
            if (!nextFrame_.isActive())
                nextFrame_.start();
        } else {
            done.setWidth(track.width() * job.row.progress / 100);
        }
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        for (const auto& [bar, color] : {std::pair(track, "line"), std::pair(done, "accent")}) {
            painter.setBrush(Theme::get()->color(color));
            painter.drawRoundedRect(bar, 3, 3);
        }
    }

    const QTreeWidgetEx& tree_;
    mutable QTimer nextFrame_;
    // Ids and not items, since an item may be deleted before the timer fires.
    mutable std::set<Ks::IString> moving_;
};

QTreeWidgetEx::QTreeWidgetEx(const char* name) {
    setObjectName(name);
    setHeaderLabels({localizedQString("JMname", "Name"), localizedQString("JMstatus", "Status"),
                     localizedQString("JMaction", "Action")});
    setItemDelegate(new JobTreeDelegate(this));
    setSelectionMode(NoSelection);
    setFocusPolicy(Qt::TabFocus);
    setMouseTracking(true);
    setUniformRowHeights(true);
    // A click already expands or folds a job, so a double click must not do it once more.
    setExpandsOnDoubleClick(false);
    setIndentation(24);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    header()->setSectionsMovable(false);
    header()->setStretchLastSection(false);
    header()->setSectionResizeMode(QHeaderView::Fixed);
    header()->setSectionResizeMode(nameColumn, QHeaderView::Stretch);
    header()->resizeSection(statusColumn, 225);
    header()->resizeSection(actionColumn, 175);
    connect(this, &QTreeWidget::itemClicked, this,
            [this](QTreeWidgetItem* item, int column) { trigger(item, column == actionColumn); });
}

// The id must not be in `items_` yet, because its entry would be overwritten. The caller has to
// add the item to the tree, which then owns it.
QTreeWidgetEx::Item* QTreeWidgetEx::makeItem(JobRow row) {
    auto* const item = new Item(std::move(row));
    return items_[item->row.id] = item;
}

void QTreeWidgetEx::fill(std::vector<JobRow> rows) {
    // clear deletes the items, so the pointers to them go first.
    items_.clear();
    clear();
    // Ascending order and prepend together put the newest job on top. Of two jobs with the same
    // time, the later one in `rows` comes first, just as put places a new job above those of equal
    // time.
    std::ranges::stable_sort(rows, {}, &JobRow::created);
    QList<QTreeWidgetItem*> items;
    for (JobRow& row : rows)
        items.prepend(makeItem(std::move(row)));
    addTopLevelItems(items);
}

const JobRow* QTreeWidgetEx::row(const Ks::IString& id) const {
    const auto found = items_.find(id);
    return found == items_.end() ? nullptr : &found->second->row;
}

void QTreeWidgetEx::put(JobRow row, const Ks::IString& formerId) {
    // A known job keeps its item, and with it its place and whether it's expanded, even when its
    // id changes.
    if (auto former = items_.extract(formerId)) {
        former.key() = row.id;
        former.mapped()->show(std::move(row));
        items_.insert(std::move(former));
        return;
    }
    int place = 0;
    while (place < topLevelItemCount() && static_cast<Item*>(topLevelItem(place))->row.created > row.created)
        ++place;
    insertTopLevelItem(place, makeItem(std::move(row)));
}

void QTreeWidgetEx::remove(const Ks::IString& id) {
    if (const auto gone = items_.extract(id))
        delete gone.mapped();
}

void QTreeWidgetEx::advance(const Ks::IString& id) {
    const auto found = items_.find(id);
    if (found == items_.end())
        return;
    double& phase = found->second->phase;
    // Stays below 1 and starts over after about 50 steps. update paints only this cell, and when
    // that is out of sight nothing is painted, so the timer isn't started again.
    phase = phase + 0.02 < 1 ? phase + 0.02 : 0;
    update(indexFromItem(found->second, statusColumn));
}

const QTreeWidgetEx::Item* QTreeWidgetEx::jobAt(const QModelIndex& index) const {
    const QTreeWidgetItem* const item = itemFromIndex(index);
    return item && item->type() == QTreeWidgetItem::UserType ? static_cast<const Item*>(item) : nullptr;
}

// Without an action, a click or key on the action cell expands or folds the job like anywhere
// else. File rows and a null item do nothing.
void QTreeWidgetEx::trigger(QTreeWidgetItem* item, bool isOnAction) {
    const Item* const job = item ? jobAt(indexFromItem(item)) : nullptr;
    if (job && isOnAction && job->row.action != JobRow::Action::none)
        // Emits a copy, since the action may change or remove the row.
        Q_EMIT actionRequested(JobRow(job->row));
    else if (job)
        item->setExpanded(!item->isExpanded());
}

void QTreeWidgetEx::hover(const QModelIndex& index) {
    const Item* const job = index.column() == actionColumn ? jobAt(index) : nullptr;
    const QModelIndex action = job && job->row.action != JobRow::Action::none ? index : QModelIndex();
    if (hovered_ == action)
        return;
    update(std::exchange(hovered_, action));
    update(action);
    viewport()->setCursor(action.isValid() ? Qt::PointingHandCursor : Qt::ArrowCursor);
}

/// Ignores changes of jobs outside of the visible part. The base class would paint the whole list again.
void QTreeWidgetEx::dataChanged(const QModelIndex& first, const QModelIndex& last, const QList<int>& roles) {
    // The row number of a file counts within its job and can't be compared with the numbers of
    // visible jobs, so files always pass. With jobs 3 to 9 visible, a change of job 12 is dropped;
    // it is painted from its current row once it scrolls into view.
    if (first.parent().isValid() || (first.row() <= lastVisible_ && last.row() >= firstVisible_))
        QTreeWidget::dataChanged(first, last, roles);
}

void QTreeWidgetEx::paintEvent(QPaintEvent* event) {
    const auto jobNumberAt = [this](int height) {
        const QModelIndex index = indexAt({0, height});
        return index.parent().isValid() ? index.parent().row() : index.row();
    };
    painted_ = event->region();
    firstVisible_ = jobNumberAt(0);
    lastVisible_ = jobNumberAt(viewport()->height() - 1);
    // Below the last row there is no index and the number is -1, which would make dataChanged drop
    // every job.
    if (lastVisible_ < 0)
        lastVisible_ = topLevelItemCount();
    QTreeWidget::paintEvent(event);
}

/// Draws a line below each job, or below its files if they are shown.
void QTreeWidgetEx::drawRow(QPainter* painter, const QStyleOptionViewItem& option,
                            const QModelIndex& index) const {
    const QRect whole(0, option.rect.top(), viewport()->width(), option.rect.height());
    QTreeWidget::drawRow(painter, option, index);
    painter->save();
    painter->setPen(Theme::get()->color("line"));
    // A job with two visible files gets its line below the second one, because the rows under the
    // job and under the first file have a parent.
    if (const QModelIndex below = indexBelow(index); !below.parent().isValid())
        painter->drawLine(whole.bottomLeft(), whole.bottomRight());
    if (hasFocus() && currentIndex().siblingAtColumn(0) == index.siblingAtColumn(0)) {
        painter->setPen(Theme::get()->color("accent"));
        painter->drawRect(whole.adjusted(0, 0, -1, -1));
    }
    painter->restore();
}

void QTreeWidgetEx::mouseMoveEvent(QMouseEvent* event) {
    QTreeWidget::mouseMoveEvent(event);
    hover(indexAt(event->position().toPoint()));
}

void QTreeWidgetEx::leaveEvent(QEvent* event) {
    QTreeWidget::leaveEvent(event);
    hover({});
}

void QTreeWidgetEx::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter || event->key() == Qt::Key_Space)
        return trigger(currentItem(), true);
    QTreeWidget::keyPressEvent(event);
    // The frame around the current row spans all columns, so everything is painted again.
    viewport()->update();
}

QTJobManagerDlgTabItem::QTJobManagerDlgTabItem(const Names& names, const QString& emptyStateText)
    : table(new QTreeWidgetEx(names.table)) {
    setObjectName(names.page);
    auto* const empty = new QFrame;
    empty->setProperty("class", "empty-state");
    auto* const picture = new Picture(Icons::named("Jobs"), 48);
    auto* const text = new QLabel(emptyStateText);
    text->setObjectName(names.label);
    text->setProperty("look", "caption");
    auto* const middle = new QVBoxLayout(empty);
    middle->addStretch(2);
    middle->addWidget(picture, 0, Qt::AlignHCenter);
    middle->addSpacing(8);
    middle->addWidget(text, 0, Qt::AlignHCenter);
    middle->addStretch(3);

    auto* const pages = new QStackedLayout(this);
    pages->addWidget(empty);
    pages->addWidget(table);
    const auto follow = [this, pages] { pages->setCurrentIndex(table->topLevelItemCount() > 0); };
    connect(table->model(), &QAbstractItemModel::rowsInserted, pages, follow);
    connect(table->model(), &QAbstractItemModel::rowsRemoved, pages, follow);
    // clear resets the model without reporting removed rows, so this signal is needed to return to
    // the empty page at index 0.
    connect(table->model(), &QAbstractItemModel::modelReset, pages, follow);
}

}  // namespace Ku
