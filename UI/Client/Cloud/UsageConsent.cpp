/*
 * Asks whether usage may be recorded and stores the answer in two options: one for whether
 * recording is enabled, one for the fact that the question was answered. The second keeps later
 * calls silent unless they pass `again`, as the debug text command below does.
 */
#include "UI/Client/Cloud/UsageConsent.h"

#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/TextCommand.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/ClientText.h"

#include <QtCore/QScopedValueRollback>

namespace Ku {

void UsageConsent::ask(bool again) {
    auto* options = Ks::ProductUsageDataGroup::get();
    auto& answered = options->option<bool>("DapAnswered", false);
    static bool isAsking = false;
    // The flag stops a second call that comes while the box is still open, even one with `again`.
    // The rollback below resets it on every way out of the function.
    if (isAsking || (answered() && !again))
        return;
    const QScopedValueRollback asking(isAsking, true);
    MessageBox box;
    box.icon(MessageBox::question);
    box.title(clientString("UsageConsent_Title", "Usage notes"));
    box.text(clientString(
        "UsageConsent_Text",
        "May Veltra note which commands you use and how long they take?<br><br>The notes help to find "
        "out what went wrong. They stay on this computer and are never sent."));
    const int allow = box.addButton(clientString("UsageConsent_Allow", "Allow"), true);
    const int refuse = box.addButton(clientString("UsageConsent_Refuse", "Don't Allow"));
    box.refusingButton(refuse);
    const int answer = box.show();
    // Any result other than the two buttons stores nothing, so a later call asks again.
    if (answer != allow && answer != refuse)
        return;
    options->dapEnabled(answer == allow);
    answered(true);
}

namespace {

const Ks::TextCommandFunction showAgain("Debug", "displayDADialog", "Asks again whether usage may be noted.",
                                        {}, [](const Ks::TextCommandParameters&) {
                                            UsageConsent::ask(true);
                                            return Ks::TextCommandResult(0, L"PUPS dialog shown");
                                        });

}  // namespace
}  // namespace Ku
