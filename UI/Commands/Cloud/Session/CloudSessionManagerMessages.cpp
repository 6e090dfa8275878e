/*
 * Turns a numeric error code into a message box for the user. The code is a position in a fixed
 * table, whose text is localized by key and, for two entries, completed with a product name or a
 * support link. Whether the entry has a title decides between the plain error box and a box built
 * here. Nothing here ends the program or signs anyone out; callers such as the sign-in code do
 * that after the call.
 */
#include "Platform/Base/Analytics.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Support/Localized.h"

#include <boost/format.hpp>

namespace Ku {

using Commands::localizedString;

namespace {

// Set the title and its key together: only the title is tested, and the key is then used
// unchecked. The icon counts only for entries with a title.
struct SessionMessage {
    const char* key;
    const char* text;
    const char* titleKey = nullptr;
    const char* title = nullptr;
    int icon = MessageBox::errorIcon;
};

// The order matters, because callers pass positions as plain numbers: the sign-in code uses 2 and
// 3. Add new entries at the end. Only entries 1 and 2 have their %1% filled in.
constexpr SessionMessage messages[] = {
    {"AuthetificationFailedMaintenance",
     "Veltra is experiencing difficulty signing you in the app due to scheduled maintenance at the moment. "
     "Please accept our sincere apology and try again later. Click on \"OK\" to exit and restart Veltra.",
     "MaintenanceMessageTitle", "Sign In Failure Due to Scheduled Maintenance", MessageBox::noIcon},
    {"UnableToConnectToInternet2",
     "Unable to connect to Internet\n\nPlease check your network connection. You need to sign into your "
     "Varnholt Account to use %1%."},
    {"AuthetificationFailed_new",
     "There was an error while logging in to Veltra.<br/><br/>Follow this <a href=\"%1%\">Support "
     "Article</a> for possible solutions to this login issue.",
     "AuthetificationFailedTitle_new", "Sign in Failure"},
    {"AuthetificationFailedTryAgain",
     "<b>The application has encountered an unexpected authentication error. Please try again."},
    {"UnExpectedHubStatus",
     "<b>The application has encountered an unexpected error and must be quit. Please try restarting the "
     "application."},
    {"UnExpectedHubStatusTryAgain",
     "<b>The application has encountered an unexpected error. Please try again."},
    {"TermsOfServiceNotAccepted",
     "The Terms of Service have not been agreed to with this account.<br/><br/>You need to sign in and "
     "accept the terms of service."},
    {"RateLimitErrorMsg",
     "We are currently experiencing temporary connectivity issues with some Varnholt services. Please try "
     "again later."},
};
constexpr int noConnection = 1;
constexpr int signInFailed = 2;

}  // namespace

void CloudSessionManager::showErrorMsg(int code) const {
    // With eight entries, codes 0 to 7 are valid; -1 or 8 shows nothing.
    if (code < 0 || code >= int(std::size(messages)))
        return;
    const SessionMessage& message = messages[code];
    Ks::IString text = localizedString(message.key, message.text);
    // Translations must keep the %1%, since boost::format throws if it gets more arguments than
    // the text has placeholders.
    if (code == noConnection)
        text = (boost::wformat(text) %
                Ks::ToIString(Ks::Services::ApplicationEditionService::get()->frontFacingProductName()))
                   .str();
    if (code == signInFailed) {
        // The cut at the first line break leaves just the opening sentence, so the link with its
        // unfilled %1% disappears. A translation without that break would stay whole.
        const Ks::IString support = Ks::ApplicationOptions::tryGet(L"supportUrl");
        // Without support pages, there is no article to link to.
        text = support.empty()
                   ? text.substr(0, text.find(L"<br/>")) + L"<br/><br/>" +
                         localizedString("AuthetificationFailed_again", "Please sign in again, or try later.")
                   : (boost::wformat(text) % (support + L"/veltra-sign-in-error-solution-path")).str();
    }
    if (!message.title) {
        MessageBox::error(text);
        return;
    }
    MessageBox box;
    box.title(localizedString(message.titleKey, message.title));
    box.text(text);
    box.icon(message.icon);
    box.addButton(MessageBox::ok);
    // This is in addition to the event that reportFailedLogin tracks before it shows the message.
    if (box.show() == 0 && code == signInFailed)
        Ks::Analytics::trackEvent(Ks::Analytics::Report(L"NimboLogin Cancelled OK Clicked", L"Spawned"));
}

void CloudSessionManager::showNoConnection() const {
    showErrorMsg(noConnection);
}

}  // namespace Ku
