#include "UI/Commands/Cloud/Teams/TeamPickerMgr.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Cloud/Teams/TeamPicker.h"

namespace Ku {

using Ks::appLog;
using Ks::LogType;

TeamPickerMgr* TeamPickerMgr::get() {
    static TeamPickerMgr instance;
    return &instance;
}

Ks::HString TeamPickerMgr::ask() {
    appLog(LogType::information, "TeamPicker: show team picker");
    const Ks::HString url = TeamPicker(Utility::UI::topLevelWidget()).ask();
    appLog(LogType::information, "TeamPicker: get new team url: " + url);
    return url;
}

bool TeamPickerMgr::getNewTeamUrl(Ks::HString& url) {
    url = ask();
    if (!url.empty())
        Ks::CloudBrowser::Browser::get()->getLatestTenants(nullptr);
    return true;
}

bool TeamPickerMgr::getNewTeamUrlForRetirement(Ks::HString& url) {
    if (!Ks::CloudBrowser::Browser::get()->getPersonalHub())
        return false;
    Ks::HString off;
    for (const char* flag : {"vt-retire-personal-hubs", "vt-retire-personal-hubs-enforce-on-login"}) {
        if (!Ks::FlagsManager::get()->isOn(flag, true))
            off += Ks::HString(" ") + flag + " OFF";
    }
    if (!off.empty()) {
        appLog(LogType::information, "TeamPicker:" + off);
        return false;
    }
    url = ask();
    return !url.empty();
}

namespace {

const Ks::TextCommandSubjectArea area("THO", "Team hub onboarding text commands");
const Ks::TextCommandFunction newUser("THO", "newUser", "Onboarding new user who has no personal or team hub",
                                      {}, [](const Ks::TextCommandParameters&) {
                                          Ks::HString team;
                                          TeamPickerMgr::get()->getNewTeamUrl(team);
                                          return Ks::TextCommandResult();
                                      });

}  // namespace
}  // namespace Ku
