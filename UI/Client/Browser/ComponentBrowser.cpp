#include "UI/Client/Browser/ComponentBrowser.h"

#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Scene/NamedViews.h"
#include "UI/Client/Browser/BrowserModel.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Client/Windows/Popup.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/Shortcuts.h"

#include <QtGui/QContextMenuEvent>
#include <QtGui/QPainter>
#include <QtWidgets/QApplication>
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMenu>
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QTreeView>

namespace Ku {

namespace {

/// Says at the mouse why a name can't be entered. The user may already be typing it, so the keys go here
/// until he presses Enter or Escape, or clicks: otherwise the letters would run commands. Shortcuts that
/// don't edit text, such as Ctrl+S, close it and work as usual.
class RenameRefusal : public QLabel {
public:
    explicit RenameRefusal(const Ks::IString& reason)
        : QLabel(Ks::toQString(reason), QTMainWindow::popupParent(), Qt::Popup) {
        setObjectName("renameRefusal");
        setWordWrap(true);
        setMargin(10);
        setFixedWidth(300);
        adjustSize();
    }

private:
    bool event(QEvent* event) override {
        if (event->type() == QEvent::ShortcutOverride && !isForText(static_cast<QKeyEvent*>(event)))
            close();
        return QLabel::event(event);
    }
    static bool isForText(QKeyEvent* event) {
        // Ctrl and Alt together are AltGr, which types characters.
        constexpr auto both = Qt::ControlModifier | Qt::AltModifier;
        if ((event->modifiers() & both) != Qt::ControlModifier || event->key() >= Qt::Key_Escape)
            return true;
        // A text field accepts the shortcuts that it uses itself.
        QLineEdit().event(event);
        return event->isAccepted();
    }
    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter || event->key() == Qt::Key_Escape)
            close();
    }
    void mousePressEvent(QMouseEvent*) override { close(); }
};

void refuseRename(const Ks::IString& reason) {
    showPopup(new RenameRefusal(reason));
}

/// The tree of the active design. It has the same selection as the canvas.
class ComponentBrowser : public QTreeView,
                         private KeyEventSite,
                         private SessionEventSite,
                         private Ks::AssetEventSite,
                         private Ks::DocumentEventSite,
                         private Ks::DesignStateEventSite,
                         private Ks::SelectionSetEventSite {
public:
    explicit ComponentBrowser(QWidget* parent) : QTreeView(parent), model_(this) {
        setObjectName("componentBrowser");
        setAccessibleName(clientText("Components", "Components of the design"));
        setModel(&model_);
        setHeaderHidden(true);
        setSelectionMode(ExtendedSelection);
        setUniformRowHeights(true);
        setIconSize(QSize(16, 16));
        setExpandsOnDoubleClick(true);
        setEditTriggers(SelectedClicked);
        setContextMenuPolicy(Qt::DefaultContextMenu);
        header()->setStretchLastSection(false);
        header()->setSectionResizeMode(BrowserModel::nameColumn, QHeaderView::Stretch);
        header()->setSectionResizeMode(BrowserModel::eyeColumn, QHeaderView::Fixed);
        header()->resizeSection(BrowserModel::eyeColumn, 28);
        connect(this, &QTreeView::clicked, this, [this](const QModelIndex& index) {
            if (index.column() == BrowserModel::eyeColumn)
                toggleVisible(index);
        });
        connect(this, &QTreeView::activated, this, [this](const QModelIndex& index) {
            const auto* const view = Ks::query<Ks::NameView::NamedView>(model_.path(index).leaf());
            if (!view)
                return;
            // The name is given, since a new view has the focus without being selected.
            CommandContext context = CommandContext::activeContext(CommandContext::click);
            context.addArgument("NamedViewName", view->name());
            CommandDefinitionMgr::get()->executeCommand(L"RestoreCameraCommand", context);
        });
        fitting_.setSingleShot(true);
        connect(&fitting_, &QTimer::timeout, this, &ComponentBrowser::fitIndentation);
        // Otherwise a branch is read only when it is drawn, and until then `isOpen` doesn't know that it is
        // open.
        connect(this, &QTreeView::expanded, this,
                [this](const QModelIndex& branch) { model_.rowCount(branch); });
        connect(this, &QTreeView::expanded, &fitting_, qOverload<>(&QTimer::start));
        connect(this, &QTreeView::collapsed, &fitting_, qOverload<>(&QTimer::start));
        // Draws the tree again after commands such as Cut, since objects that were cut look different.
        connect(CommandWatch::get(), &CommandWatch::changed, viewport(), qOverload<>(&QWidget::update));
        KeyEventSource::get()->subscribe(this);
        SessionEventSource::get()->subscribe(this);
        Ks::AssetEventSource::get()->subscribe(this);
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::DesignStateEventSource::get()->subscribe(this);
        Ks::SelectionSetEventSource::get()->subscribe(this);
        showDesign(SessionMgr::get()->activeAssetSession());
    }

    void display(const AssetSession* session, const Ks::ObjectPath& path) {
        if (session != session_.get())
            return;
        // Updates the tree first if an update is waiting, since the object may be new.
        if (waiting_)
            refresh();
        const QModelIndex index = model_.index(path);
        for (QModelIndex above = index.parent(); above.isValid(); above = above.parent())
            expand(above);
        selectionModel()->setCurrentIndex(index, QItemSelectionModel::NoUpdate);
        scrollTo(index, PositionAtCenter);
        setFocus();
    }

    void rename() {
        const QModelIndexList selected = selectionModel()->selectedIndexes();
        if (selected.isEmpty())
            return refuseRename(
                clientString("RenameNothing", "Select something in the design, then rename it."));
        if (!selected.front().flags().testFlag(Qt::ItemIsEditable))
            return refuseRename(
                clientString("RenameElsewhere",
                             "This can't be renamed here. A design is renamed in its project or folder, and "
                             "what it holds while it is open."));
        scrollTo(selected.front());
        // Only one row may be selected, since all selected objects would get the name.
        selectionModel()->setCurrentIndex(selected.front(), QItemSelectionModel::ClearAndSelect);
        // A click on the selected row opens the field a moment later, and no other way opens it until then.
        // This ends the wait.
        edit(selected.front(), CurrentChanged, nullptr);
        edit(selected.front());
    }

private:
    /// F2 renames the selected object, whether the tree or the canvas has the focus.
    void keyPress(KeyEvent& event) override {
        // In the mouse mode "Artifex", the user holds F2 over the canvas to move the view.
        const bool looksAround =
            !hasFocus() && UIBaseOptionGroup::get()->mouseNavigationMode() == UIBaseOptionGroup::artifex;
        if (event.key() == Qt::Key_F2 && isVisible() && !looksAround && Shortcuts::isDesignFocused() &&
            !std::exchange(event.handled, true))
            rename();
    }

    /// The space bar does the same as a click on the eye.
    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() == Qt::Key_Space && !event->modifiers() && currentIndex().isValid())
            toggleVisible(currentIndex());
        else
            QTreeView::keyPressEvent(event);
    }

    /// Shows or hides the object in a row. If the row is selected, so are all selected rows.
    void toggleVisible(const QModelIndex& index) {
        const QModelIndex row = index.siblingAtColumn(BrowserModel::nameColumn);
        QModelIndexList rows = selectionModel()->selectedIndexes();
        if (!rows.removeOne(row))
            rows.clear();
        rows.prepend(row);
        model_.toggleVisible(rows);
    }

    /// A click on an eye keeps the selection, so that the next key doesn't apply to what was just hidden.
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex& index,
                                                         const QEvent* event) const override {
        const auto type = event ? event->type() : QEvent::None;
        const bool isClick = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick ||
                             (type == QEvent::MouseMove && index == currentIndex());
        return isClick && index.column() == BrowserModel::eyeColumn
                   ? QItemSelectionModel::NoUpdate
                   : QTreeView::selectionCommand(index, event);
    }

    /// Shows another design, with the branches that were open before.
    void showDesign(AssetSession* session) {
        if (session_)
            openBranches_[session_.get()] = openBranches();
        session_ = session;
        model_.asset(session ? session->asset() : nullptr);
        expand(model_.index(0, 0));
        if (const auto known = openBranches_.find(session); known != openBranches_.end())
            reopen(known->second);
        takeSelection();
        // The arrow keys go on from the selected row.
        if (const QModelIndexList selected = selectionModel()->selectedIndexes(); !selected.isEmpty())
            selectionModel()->setCurrentIndex(selected.back(), QItemSelectionModel::NoUpdate);
    }

    /// Asks `isExpanded` only about branches that were read, since that takes long for thousands of rows.
    bool isOpen(const QModelIndex& index) const { return model_.isRead(index) && isExpanded(index); }
    QStringList openBranches() const {
        QStringList open;
        const std::function<void(const QModelIndex&)> collect = [&](const QModelIndex& parent) {
            for (int row = 0; row < model_.rowCount(parent); ++row) {
                const QModelIndex index = model_.index(row, 0, parent);
                if (isOpen(index)) {
                    open << model_.key(index);
                    collect(index);
                }
            }
        };
        collect({});
        return open;
    }
    void reopen(const QStringList& branches, const QModelIndex& parent = {}) {
        for (int row = 0; row < model_.rowCount(parent); ++row) {
            const QModelIndex index = model_.index(row, 0, parent);
            if (branches.contains(model_.key(index))) {
                expand(index);
                reopen(branches, index);
            }
        }
    }

    /// Finds a row by its key. Rows in closed branches aren't found.
    QModelIndex row(const QString& key, const QModelIndex& parent = {}) const {
        for (int i = 0; i < model_.rowCount(parent); ++i) {
            const QModelIndex index = model_.index(i, 0, parent);
            if (model_.key(index) == key)
                return index;
            if (const QModelIndex inside = isExpanded(index) ? row(key, index) : QModelIndex();
                inside.isValid())
                return inside;
        }
        return {};
    }

    int levelsBelow(const QModelIndex& parent) const {
        int levels = 0;
        for (int row = 0; row < model_.rowCount(parent); ++row) {
            const QModelIndex index = model_.index(row, 0, parent);
            levels = std::max(levels, isOpen(index) ? levelsBelow(index) : 0);
        }
        return levels + 1;
    }
    /// Reduces the indentation of deeply nested components, so that there is room for their names.
    void fitIndentation() {
        constexpr int iconAndName = 90;
        const int room = columnWidth(BrowserModel::nameColumn) - iconAndName;
        setIndentation(std::clamp(room / levelsBelow({}), 9, 16));
    }
    void resizeEvent(QResizeEvent* event) override {
        QTreeView::resizeEvent(event);
        fitting_.start();
    }

    /// The field in which a name is being entered, or null.
    QLineEdit* nameField() const {
        return state() == EditingState ? qobject_cast<QLineEdit*>(indexWidget(currentIndex())) : nullptr;
    }

    /// Reads the tree again. Open branches, the scroll position, the focus and a name that is being entered
    /// stay.
    void refresh() {
        const QStringList open = openBranches();
        const int place = verticalScrollBar()->value();
        const QLineEdit* const field = nameField();
        const QString typed = field ? field->text() : QString();
        const bool isTyping = field;
        QModelIndex current = currentIndex();
        // A closed branch becomes the current row in place of the one inside it, and stays closed.
        for (QModelIndex above = current.parent(); above.isValid(); above = above.parent()) {
            if (!isExpanded(above))
                current = above;
        }
        const QString currentKey = model_.key(current);
        QSet<QString> selected;
        for (const QModelIndex& index : selectionModel()->selectedIndexes())
            selected << model_.key(index);
        model_.refresh();
        reopen(open);
        const QModelIndex index = row(currentKey);
        selectionModel()->setCurrentIndex(index, QItemSelectionModel::NoUpdate);
        verticalScrollBar()->setValue(place);
        takeSelection(selected);
        if (isTyping && index.isValid()) {
            edit(index);
            if (QLineEdit* const next = nameField())
                next->setText(typed);
        }
    }

    void refreshLater() {
        if (std::exchange(waiting_, true))
            return;
        QMetaObject::invokeMethod(
            this,
            [this] {
                waiting_ = false;
                refresh();
            },
            Qt::QueuedConnection);
    }

    /// Selects the rows of the objects that are selected in the design, and scrolls to them. It doesn't
    /// scroll to rows whose keys are in `former`, since these were selected before.
    void takeSelection(const QSet<QString>& former = {}) {
        if (!session_ || following_)
            return;
        following_ = true;
        // Selecting row after row would take seconds for thousands of them.
        QItemSelection rows;
        for (const auto& selection : session_->selectionManager()->selectionSet()->selections()) {
            const auto* const object = Ks::query<Ks::LogicalSelection>(selection.get());
            const QModelIndex index = object ? model_.index(object->logicalPath()) : QModelIndex();
            if (!index.isValid())
                continue;
            if (!rows.isEmpty() && rows.back().bottomRight() == index.siblingAtRow(index.row() - 1))
                rows.back() = QItemSelectionRange(rows.back().topLeft(), index);
            else
                rows.select(index, index);
            if (!former.contains(model_.key(index)))
                scrollTo(index);
        }
        selectionModel()->select(rows, QItemSelectionModel::ClearAndSelect);
        following_ = false;
    }

    void selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) override {
        QTreeView::selectionChanged(selected, deselected);
        if (!session_ || following_)
            return;
        following_ = true;
        std::vector<Ks::StrongRef<Ks::Selection>> chosen;
        for (const QModelIndex& index : selectionModel()->selectedIndexes()) {
            const Ks::ObjectPath path = model_.path(index);
            if (path.leaf())
                chosen.push_back(Ks::LogicalSelection::make(path));
        }
        session_->selectionManager()->selectionSet()->set(std::move(chosen));
        following_ = false;
    }

    /// Draws the selection over the whole row, including the column with the eye.
    void drawRow(QPainter* painter, const QStyleOptionViewItem& option,
                 const QModelIndex& index) const override {
        if (selectionModel()->isSelected(index))
            painter->fillRect(option.rect, Theme::get()->color("selected"));
        QTreeView::drawRow(painter, option, index);
    }

    void contextMenuEvent(QContextMenuEvent* event) override {
        QMenu menu;  // not a child of the browser, which the chosen command may destroy
        auto context = CommandContext::activeContext(CommandContext::contextMenu);
        context.addArgument(BrowserManager::DISABLE_FINDINBROWSER_FLAG, 1);
        Menus::fillContextMenu(&menu, context);
        if (!menu.isEmpty())
            menu.exec(event->globalPos());
    }

    void sessionActivateForAsset(SessionEvent& event) override { showDesign(event.assetSession()); }
    void sessionEndForAsset(SessionEvent& event) override {
        if (event.assetSession() == session_.get())
            showDesign(nullptr);
        openBranches_.erase(event.assetSession());
    }
    /// The changed design may be a component, since Undo also takes back what was edited in place.
    void entitiesChanged(Ks::EntitiesChangedEvent&) override { refreshLater(); }
    /// Called for new links, and when components were loaded again, such as a missing one that was found.
    void assetRefAdded(Ks::AssetEvent& event) override {
        if (event.asset() == model_.asset())
            refreshLater();
    }
    /// The tree shows the names of components, and the renamed document may be one of them.
    void documentRenamed(Ks::DocumentEvent&) override { refreshLater(); }
    /// Draws the visible rows of these designs again, with the new states.
    void designStatesChanged(Ks::DesignStateEvent& event) override {
        for (QModelIndex row = indexAt({}); viewport()->rect().intersects(visualRect(row));
             row = indexBelow(row)) {
            if (std::ranges::any_of(model_.lineages(row),
                                    [&](const Ks::HString& lineage) { return event.concerns(lineage); }))
                update(row);
        }
    }
    void selectionSetChanged(Ks::SelectionSetEvent& event) override {
        if (session_ && event.selectionSet == session_->selectionManager()->selectionSet())
            takeSelection();
    }

    BrowserModel model_;
    QTimer fitting_;
    Ks::PassiveRef<AssetSession> session_;
    std::map<const AssetSession*, QStringList> openBranches_;
    bool following_ = false;
    bool waiting_ = false;
};

const AreaContents browserContents{"Browser",
                                   [](Area*, QWidget* parent) { return new ComponentBrowser(parent); }};

}  // namespace

void BrowserManager::createAndDisplay(const AssetSession* session, const Ks::ObjectPath& path) {
    for (QWidget* widget : QApplication::allWidgets())
        if (auto* browser = dynamic_cast<ComponentBrowser*>(widget))
            browser->display(session, path);
}

void BrowserManager::renameSelected() {
    for (QWidget* widget : QApplication::allWidgets())
        if (auto* browser = dynamic_cast<ComponentBrowser*>(widget); browser && browser->isVisible())
            return browser->rename();
    refuseRename(clientString("RenameWithoutBrowser", "Names are typed into the browser. Show it first."));
}

}  // namespace Ku
