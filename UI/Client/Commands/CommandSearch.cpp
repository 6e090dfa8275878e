#include "UI/Client/Commands/CommandSearch.h"

#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Toolbars/Toolbar.h"

#include <QtCore/QTimer>
#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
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

/// The commands of the toolbars, and those that sites add to the event.
std::vector<Info*> searchItems() {
    SearchItemEvent event;
    const auto context = CommandContext::activeContext(CommandContext::menu);
    const ToolbarManager& toolbars = *ToolbarManager::get();
    for (const Toolbar* toolbar :
         {toolbars.commandToolbar(), toolbars.toolbarById("NavToolbar"), toolbars.QAT()}) {
        for (const Ks::IString& id : toolbar ? toolbar->commands() : std::vector<Ks::IString>()) {
            CommandDefinition* const command = CommandDefinitionMgr::get()->findCommandDefinitionById(id);
            // Commands with lists and menus are left out, since they only run for one of their entries.
            const InputControl* const control = command ? CmdDefUIUtility::inputControl(command) : nullptr;
            const bool isPlain =
                toolbar->item(id)->items.empty() && control && typeid(*control) == typeid(InputControl);
            if (isPlain && command->isAvailable(context))
                event.addCommand(command->info());
        }
    }
    SearchItemEventSource::get()->fireWantToAddToSearchItems(event);
    return event.commands();
}

/// A search field at the mouse. A few letters and Enter run a command.
class CommandSearch : public QWidget {
public:
    CommandSearch() : QWidget(QApplication::activeWindow(), Qt::Popup), items_(searchItems()) {
        setObjectName("commandSearch");
        setAttribute(Qt::WA_DeleteOnClose);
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
        resize(280, 260);
        connect(field_, &QLineEdit::textChanged, this, &CommandSearch::find);
        connect(field_, &QLineEdit::returnPressed, this, [this] { run(list_->currentItem()); });
        connect(list_, &QListWidget::itemClicked, this, &CommandSearch::run);
        find({});
        field_->setFocus();
    }

private:
    void find(const QString& text) {
        list_->clear();
        for (const Info* info : items_) {
            const QString name = Ks::toQString(info->name());
            if (!name.contains(text, Qt::CaseInsensitive))
                continue;
            auto* item = new QListWidgetItem(Icons::of(info->icon()), name, list_);
            item->setData(Qt::UserRole, Ks::toQString(info->key()));
        }
        if (list_->count() == 0) {
            const auto nothing =
                Ks::toQString(ClientCommands::text("NoCommandAvailable", "No command available"));
            (new QListWidgetItem(nothing, list_))->setFlags(Qt::NoItemFlags);
        }
        list_->setCurrentRow(0);
    }
    void run(const QListWidgetItem* item) {
        const Ks::IString id = item->data(Qt::UserRole).toString().toStdWString();
        // The entry that says that nothing was found has no id.
        if (id.empty())
            return;
        close();
        // Delayed, since the command may show a dialog, and this field would be deleted while it still
        // handles the key.
        QTimer::singleShot(0, qApp, [id] {
            if (CommandDefinition* command = CommandDefinitionMgr::get()->findCommandDefinitionById(id))
                command->onClicked();
        });
    }
    bool eventFilter(QObject*, QEvent* event) override {
        const auto* const key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event) : nullptr;
        const int step = !key ? 0 : key->key() == Qt::Key_Down ? 1 : key->key() == Qt::Key_Up ? -1 : 0;
        if (step)
            list_->setCurrentRow(std::clamp(list_->currentRow() + step, 0, std::max(0, list_->count() - 1)));
        return step != 0;
    }

    const std::vector<Info*> items_;
    QLineEdit* field_;
    QListWidget* list_;
};

const Ks::Initializer makeCommand([] {
    static auto& info =
        *new Info(L"SearchCommandsCommand", ClientCommands::text("SearchCommands", "Search commands"),
                  ClientCommands::Resources::picture(L"Search"), {}, "S");
    static auto& definition = *new FunctionCommandDefinition(
        &info, [](const CommandContext& context) { return context.assetSession() != nullptr; },
        [](const CommandContext&, Ks::Status&) {
            auto* const search = new CommandSearch;
            const QRect window =
                search->parentWidget() ? search->parentWidget()->window()->geometry() : QRect();
            const QPoint last = window.bottomRight() - QPoint(search->width(), search->height());
            const QPoint at = QCursor::pos();
            search->move(std::min(at.x(), last.x()), std::min(at.y(), last.y()));
            search->show();
        });
    (void)definition;
});

}  // namespace
}  // namespace Ku
