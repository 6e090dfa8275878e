/*
 * Shows the service's team page in a dialog and learns the user's choice from the addresses that
 * the page goes to. The constructor subscribes to the browser and loads the signed page, and `ask`
 * runs the dialog until an address with an action arrives or the user closes it. The chosen team
 * is stored before the dialog is accepted, so `ask` only has to return it.
 */
#include "UI/Commands/Cloud/Teams/TeamPicker.h"

#include "Platform/Base/Json.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QUrlQuery>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

namespace {

// The address must be complete before it is returned, because the constructor signs it as a whole.
Ks::HString pageAddress() {
    const auto language = Ks::BootstrapOptionGroup::get()->userLanguageToServiceLocale("VeltraTeam");
    QUrl page(QString::fromStdString(Ks::ServiceServer::get()->pageAddress("team-picker/index.html")));
    page.setQuery(
        QUrlQuery{{"workflow", "new_user_to_team"},
                  {"source", "desktop"},
                  {"appVersion", QString::fromStdString(Ks::SoftwareVersion::currentSoftwareVersion())},
                  {"locale", Ks::toQString(language)}});
    return page.toEncoded().toStdString();
}

}  // namespace

TeamPicker::TeamPicker(QWidget* parent) : QDialog(parent) {
    setObjectName("TeamPicker");
    setWindowTitle(Commands::localizedQString("TeamPicker_Title", "Choose Your Team"));
    setFixedSize(640, 630);
    WebBrowserSettings settings;
    settings.privateCookieStorage = true;
    browser_ = std::make_unique<SingleTabBrowser>(&settings, this);
    // Subscribed before the page is loaded, so that no change of address is missed.
    browser_->subscribe(this);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(browser_->getQWidget());
    browser_->load(Ks::ToIString(Ks::ServiceServer::get()->signedAddress(pageAddress())));
}

TeamPicker::~TeamPicker() {
    // The browser is a member and still exists here, since members are destroyed after the
    // destructor's body has run.
    browser_->unsubscribe(this);
}

Ks::HString TeamPicker::ask() {
    DialogScript::get()->run(*this);
    // How the dialog ended doesn't matter. If the user closes the window, no team has been stored,
    // and the empty address means that none is wanted.
    return newTeamUrl_;
}

// Called for each new address. Those without `vt.action` are ordinary steps within the page and
// leave the dialog open. The slash after the service's address keeps a longer host name that
// merely begins with the same text from matching.
void TeamPicker::urlChanged(const Ks::IString& address) {
    const QUrl url(Ks::toQString(address));
    const QUrlQuery query(url);
    // Only the service's own pages have a say.
    if (!url.toString().startsWith(QString::fromStdString(Ks::ServiceServer::get()->address()) + '/') ||
        !query.hasQueryItem("vt.action"))
        return;
    const QString action = query.queryItemValue("vt.action", QUrl::FullyDecoded).toLower();
    if (action == "createteam" || action == "jointeam") {
        // URLSearchParams writes blanks as "+".
        const QString data = query.queryItemValue("vt.action.data").replace('+', "%20");
        const Ks::JSONNode outcome(QUrl::fromPercentEncoding(data.toUtf8()).toStdString());
        const Ks::HString team = outcome["targeturl"].asHString();
        // A team is stored only if the browser knows it. Otherwise the result stays empty, and the
        // dialog closes all the same, as it does for any other action.
        if (Ks::CloudBrowser::Browser::get()->getTenantByHubUrl(team))
            newTeamUrl_ = team;
    }
    // Queued, so that the dialog ends after the browser has returned from this callback. The owner
    // may destroy the dialog, and the browser with it, as soon as `ask` returns.
    QMetaObject::invokeMethod(this, &QDialog::accept, Qt::QueuedConnection);
}

}  // namespace Ku
