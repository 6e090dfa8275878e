#include "UI/Client/Windows/StartPage.h"

#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Toolbars/CommandWatch.h"

#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku {

StartPage::StartPage(QWidget* parent) : QWidget(parent) {
    setObjectName("startPage");
    setAttribute(Qt::WA_StyledBackground);
    auto* const mark = new QLabel(this);
    mark->setPixmap(Icons::named("mark").pixmap(QSize(72, 72), devicePixelRatioF()));
    auto* const name = new QLabel(QCoreApplication::applicationName(), this);
    name->setObjectName("wallpaperName");
    auto* const row = new QHBoxLayout;
    row->setSpacing(8);
    row->addStretch(1);
    const std::pair<const wchar_t*, QString> commands[] = {
        {L"NewDocumentCommand", clientText("NewDesign", "New Design")},
        {L"OpenDesignCommand", clientText("OpenDesign", "Open …")}};
    for (const auto& command : commands) {
        const Ks::IString id = command.first;
        auto* const button = new QPushButton(command.second, this);
        button->setDefault(beginnings_.empty());
        row->addWidget(button);
        beginnings_.push_back({id, button});
        connect(button, &QPushButton::clicked, this, [id] {
            if (CommandDefinition* const command = CommandDefinitionMgr::get()->findCommandDefinitionById(id))
                command->onClicked();
        });
    }
    row->addStretch(1);

    auto* const column = new QVBoxLayout(this);
    column->setSpacing(12);
    column->addStretch(2);
    column->addWidget(mark, 0, Qt::AlignHCenter);
    column->addWidget(name, 0, Qt::AlignHCenter);
    column->addSpacing(8);
    column->addLayout(row);
    column->addStretch(3);
    connect(CommandWatch::get(), &CommandWatch::changed, this, &StartPage::follow);
    follow();
}

void StartPage::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    beginnings_.front().button->setFocus();
}

void StartPage::follow() {
    for (const Beginning& beginning : beginnings_)
        beginning.button->setVisible(
            CommandDefinitionMgr::get()->findCommandDefinitionById(beginning.commandId));
}

}  // namespace Ku
