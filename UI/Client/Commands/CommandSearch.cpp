#include "UI/Client/Commands/CommandSearch.h"

#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Client/Windows/Popup.h"
#include "UI/Client/Windows/QTMainWindow.h"

#include <QtCore/QTimer>
#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QMenu>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

void SearchItemEvent::addCommand(Info* command) {
    if (std::find(commands_.begin(), commands_.end(), command) == commands_.end())
        commands_.push_back(command);
}

SearchItemEventSource* SearchItemEventSource::get() {
    static auto* instance = new SearchItemEventSource;
    return instance;
}

namespace {

/// Something that the search can find. `name` begins with the title of its list, as in "Orbit: Free Orbit".
struct Entry {
    QString name;
    QAction* action;
};

/// Adds what the user could choose in the menu and in the menus below it.
void collect(const QMenu& menu, const QString& title, std::vector<Entry>& entries) {
    for (QAction* const action : menu.actions()) {
        const QString name =
            title + action->text().section('\t', 0, 0).replace("&&", "\x01").remove('&').replace('\x01', '&');
        QMenu* const below = action->menu();
        if (!action->isEnabled() || action->isSeparator() || action->text().isEmpty())
            continue;
        if (!below) {
            if (std::ranges::count(entries, name, &Entry::name) == 0)
                entries.push_back({name, action});
            continue;
        }
        // The menus of toolbars are filled already. The list of a command is filled when it opens.
        const bool isList = below->isEmpty();
        if (isList)
            Q_EMIT below->aboutToShow();
        collect(*below, isList ? name + ": " : title, entries);
    }
}

/// Puts everything that the toolbars and their menus offer into one menu, and what sites add to the event.
std::shared_ptr<QMenu> searchMenu() {
    auto menu = std::make_shared<QMenu>();
    const ToolbarManager& toolbars = *ToolbarManager::get();
    for (const Toolbar* toolbar : {toolbars.commandToolbar(), toolbars.toolbarById("NavToolbar"),
                                   toolbars.QAT(), toolbars.QATRight()}) {
        if (toolbar)
            Menus::fill(menu.get(), toolbar->items());
    }
    SearchItemEvent event;
    SearchItemEventSource::get()->fireWantToAddToSearchItems(event);
    for (const Info* info : event.commands())
        Menus::add(menu.get(), CommandDefinitionMgr::get()->findCommandDefinitionById(info->key()));
    return menu;
}

/// A search field at the mouse. A few letters and Enter run a command.
class CommandSearch : public QWidget {
public:
    CommandSearch() : QWidget(QTMainWindow::popupParent(), Qt::Popup), menu_(searchMenu()) {
        collect(*menu_, {}, entries_);
        setObjectName("commandSearch");
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(8, 8, 8, 8);
        field_ = new QLineEdit;
        field_->setObjectName("commandSearchField");
        field_->setPlaceholderText(Ks::toQString(ClientCommands::text("SearchCommands", "Search commands")));
        field_->installEventFilter(this);
        list_ = new QListWidget;
        list_->setFocusPolicy(Qt::NoFocus);
        column->addWidget(field_);
        column->addWidget(list_);
        resize(360, 260);
        connect(field_, &QLineEdit::textChanged, this, &CommandSearch::find);
        connect(field_, &QLineEdit::returnPressed, this, [this] { run(list_->currentItem()); });
        connect(list_, &QListWidget::itemClicked, this, &CommandSearch::run);
        find({});
        field_->setFocus();
    }

private:
    void find(const QString& text) {
        list_->clear();
        // Names with a word that begins with the text come first: "Sign Out" before "New Design".
        for (const bool atBeginning : {true, false}) {
            for (const auto& [name, action] : entries_) {
                if (name.contains(text, Qt::CaseInsensitive) &&
                    (' ' + name).contains(' ' + text, Qt::CaseInsensitive) == atBeginning)
                    (new QListWidgetItem(action->icon(), name, list_))
                        ->setData(Qt::UserRole, QVariant::fromValue(action));
            }
        }
        if (list_->count() == 0) {
            const auto nothing =
                Ks::toQString(ClientCommands::text("NoCommandAvailable", "No command available"));
            (new QListWidgetItem(nothing, list_))->setFlags(Qt::NoItemFlags);
        }
        // Enter runs nothing before the user has typed or chosen something.
        list_->setCurrentRow(text.isEmpty() ? -1 : 0);
    }
    void run(const QListWidgetItem* item) {
        // The entry that says that nothing was found has no action.
        auto* const action = item ? item->data(Qt::UserRole).value<QAction*>() : nullptr;
        if (!action)
            return;
        close();
        // Delayed, since the command may show a dialog, and this field would be deleted while it still
        // handles the key.
        QTimer::singleShot(0, qApp, [menu = menu_, action] { action->trigger(); });
    }
    bool eventFilter(QObject*, QEvent* event) override {
        const auto* const key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event) : nullptr;
        const int step = !key ? 0 : key->key() == Qt::Key_Down ? 1 : key->key() == Qt::Key_Up ? -1 : 0;
        if (step)
            list_->setCurrentRow(std::clamp(list_->currentRow() + step, 0, std::max(0, list_->count() - 1)));
        return step != 0;
    }

    const std::shared_ptr<QMenu> menu_;
    std::vector<Entry> entries_;
    QLineEdit* field_;
    QListWidget* list_;
};

const Ks::Initializer makeCommand([] {
    static auto& info =
        *new Info(L"SearchCommandsCommand", ClientCommands::text("SearchCommands", "Search commands"),
                  ClientCommands::Resources::picture(L"Search"), {}, "S");
    static auto& definition = *new FunctionCommandDefinition(
        &info, [](const CommandContext& context) { return context.assetSession() != nullptr; },
        [](const CommandContext&, Ks::Status&) { showPopup(new CommandSearch); });
    (void)definition;
});

}  // namespace
}  // namespace Ku
