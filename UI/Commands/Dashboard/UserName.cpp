/*
 * Keeps one item of the toolbar up to date with the signed-in user. A single static object
 * subscribes to events of the application, the cloud file store, the sign-in and the browser, and
 * to changes of the theme, and all of them lead to `fillInUserName`. That function keeps no state
 * and reads everything anew, so the events may come in any order and more than once.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/Info.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Support/UserAvatarGenerator.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

using Ks::IString;
using Ks::CloudBrowser::Browser;

/// Shows the user's name, or his initials and picture, on the toolbar.
class UserName : ApplicationEventSite,
                 Ks::CloudFileStoreEventSite,
                 Ks::PulsaroEventSite,
                 Ks::CloudBrowser::BrowserEventSite {
public:
    UserName() {
        ApplicationEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        Ks::PulsaroEventSource::get()->subscribe(this);
        Ks::CloudBrowser::BrowserEventSource::get()->subscribe(this);
        // The picture's colours depend on the theme.
        using ToolbarFramework::Utility::UIRefreshNotifier;
        // `fillInUserName` is static, so the connection needs no pointer to this object.
        QObject::connect(UIRefreshNotifier::get(), &UIRefreshNotifier::uiRefreshed, fillInUserName);
    }

private:
    void applicationReady(ApplicationEvent&) override { fillInUserName(); }
    void sessionReady(Ks::CloudFileStoreEvent&) override { fillInUserName(); }
    void onUsersUpdated(Ks::CloudBrowser::BrowserNotificationEvent&) override { fillInUserName(); }
    // Other messages don't change who is signed in, so they cause no update.
    void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override {
        if (event.messageType() == Ks::PulsaroEvent::signedIn ||
            event.messageType() == Ks::PulsaroEvent::signedOut)
            fillInUserName();
    }

    /// Returns an empty text when nobody is signed in or the user has no name, since `BaseAuth` finds no name
    /// then. So the text "No user logged in" below is never used.
    static IString getUserName() {
        IString name;
        if (!Ks::BaseAuth::globalInstance()->getUserName(name))
            return {};
        // Online, the display name from the cloud takes precedence. Offline, or if the browser has
        // no user or no display name yet, the name from `BaseAuth` is used.
        const auto user = Browser::get()->isOnline() ? Browser::get()->getCurrentUserAsync() : nullptr;
        if (user && !user->displayName().empty())
            return user->displayName();
        return name.empty() ? localizedString("DashBoardController_NoUser", "No user logged in") : name;
    }

    // An empty path means that there is no picture.
    static IString avatarPath() {
        const auto pictures =
            UserAvatarGenerator().generateAvatars(std::vector{Browser::get()->getCurrentUserAsync()});
        return pictures.empty() ? IString() : Ks::ToIString(pictures.front());
    }

    static void fillInUserName() {
        Toolbar* const toolbar = ToolbarManager::get()->QATRight();
        ToolbarItem* const item = toolbar ? toolbar->item(L"UserDisplayNameCommand") : nullptr;
        // An event may come before the toolbar or its item exists. Nothing is lost then, since a
        // later event fills in the item.
        if (!item || !item->definition())
            return;
        const IString name = getUserName(), initials = Ks::CloudBrowser::User::calc_initials(name);
        // The short form needs both the option and initials. If no initials can be formed, the
        // name is shown as it is, and the picture is removed, even offline.
        const bool isShort =
            UIInternalOptionGroup::get()->option<bool>("UserDisplayNameCmd_showAvatar", true)() &&
            !initials.empty();
        // The tooltip gives the full name only when the item shows initials; otherwise it would
        // repeat the text.
        item->info()->tooltip({isShort ? name : IString()});
        item->text(isShort ? initials : name);
        // Offline, the former picture stays.
        if (!isShort || Browser::get()->isOnline())
            toolbar->updateAvatarImage(isShort ? avatarPath() : IString());
    }
};

// Created during static initialization, so the constructor only subscribes and leaves the toolbar
// alone.
static UserName userName;

}  // namespace Ku::Commands
