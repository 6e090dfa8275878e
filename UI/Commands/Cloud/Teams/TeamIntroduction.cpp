#include "UI/Commands/Cloud/Teams/TeamIntroduction.h"

#include "Platform/Base/Application.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Support/Localized.h"

#include <QtWidgets/QLabel>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

using Commands::localizedString;

namespace {

Ks::IString title() {
    return localizedString("QTTHOToolTipContentTitle", "Upgrade To Team");
}

Ks::IString explanation() {
    return localizedString(
        "TeamHubOnboardingMessage",
        "A Veltra Team associates people, projects, and data. A project is a unique location "
        "where a team keeps all related information in one shared place.");
}

void enterNewTeam(const Ks::HString&, const Ks::HString& data, bool, bool, bool failed) {
    const Ks::JSONNode answer(data);
    if (failed) {
        MessageBox::error(Ks::Strings::sanitizeName(answer["error_reason"].asIString()));
        return;
    }
    auto context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(Ks::UniqueString::find("hub"), answer["url"].asIString());
    CommandMgr::get()->executeCommand(L"UserHubsCommand", context);
}

}  // namespace

QTTHOToolTipContent::QTTHOToolTipContent(const QColor& background, int width)
    : QTCustomToolTipContent(background, width) {
    auto* heading = new QLabel(Ks::toQString(title()));
    heading->setObjectName("title");
    heading->setProperty("look", "title");
    auto* message = new QLabel(Ks::toQString(explanation()));
    message->setObjectName("content");
    message->setWordWrap(true);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(20, 12, 20, 16);
    column->addWidget(heading);
    column->addWidget(message);
}

void TeamIntroductionDlgTask::queueOnce() {
    Ks::Tasks* const tasks = Ks::Application::get()->tasks(0);
    if (tasks->tasks(interfaceId()).empty())
        tasks->add(new TeamIntroductionDlgTask);
}

bool TeamIntroductionDlgTask::onExecute() {
    // TODO(teams): the wizard with its five pages takes the place of this question.
    MessageBox box;
    box.title(title());
    box.text(explanation());
    const int setUp = box.addButton(localizedString("TeamIntroductionSetup", "Setup Veltra Team"), true);
    box.addButton(MessageBox::cancel);
    if (box.show() == setUp)
        Ks::CloudBrowser::Aggregator::get()->openTicket("create_teamhub", Ks::HString("{}"), enterNewTeam);
    return true;
}

}  // namespace Ku
