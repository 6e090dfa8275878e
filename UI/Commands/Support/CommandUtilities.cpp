/*
 * Holds small helpers for commands: the name of the next undo step, the removal of an asset, the
 * decision about the survey on exit, and the formatting of local times. The survey depends on two
 * stored times, the first use and the last survey, both kept as texts with seconds since 1970.
 */
#include "UI/Commands/Support/CommandUtilities.h"

#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Commands/UndoRedoCommands.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"

#include <iomanip>

namespace Ku::Commands {

Ks::IString CommandUtilities::makeText(bool undo) {
    const auto steps = UndoRedoCmdDef::steps(ActiveAssetUtils::assetSession(), undo);
    return steps.empty() ? Ks::IString() : steps.front()->userName();
}

void CommandUtilities::removeVeltraAsset(Ks::Asset* asset) {
    Ks::Status eraseStatus;
    if (asset)
        asset->erase(eraseStatus);
    if (!eraseStatus.isOk())
        KS_BUG("eraseStatus.isOk()");
}

namespace {

using Seconds = std::chrono::sys_seconds;

Seconds read(const Ks::IString& secondsSince1970) {
    return Seconds(std::chrono::seconds(std::wcstoll(secondsSince1970.c_str(), nullptr, 10)));
}

/// When the user has started to use the program, on this computer or another one.
Seconds startOfUse(Seconds now) {
    auto& firstUse = UIInternalOptionGroup::get()->option<Ks::IString>("FirstUse", L"");
    // The first call stores the current time as the start. Unless the cloud knows an earlier one,
    // the time of use is then 0 and the survey has to wait.
    if (firstUse().empty())
        firstUse(std::to_wstring(now.time_since_epoch().count()));
    const Ks::HString milliseconds = Ks::CloudBrowser::Browser::get()->startDateEstimate();
    const Seconds elsewhere(std::chrono::seconds(std::atoll(milliseconds.c_str()) / 1000));
    // An empty estimate must not take part in the minimum: atoll turns it into 0, which is 1970
    // and would win over any real start.
    return milliseconds.empty() ? read(firstUse()) : std::min(read(firstUse()), elsewhere);
}

}  // namespace

bool shouldShowNPSSurveyOnExit() {
    using namespace std::chrono;
    // The flag is set before the other checks, so a first call that returns false also uses up the
    // only chance in this run.
    static bool asked = false;
    if (std::exchange(asked, true))
        return false;
    const auto now = floor<std::chrono::seconds>(system_clock::now());
    // Exactly 60 days aren't enough yet, and neither are exactly 365 days since the last survey
    // below.
    if (now - startOfUse(now) <= days(60))
        return false;
    const Ks::IString last = UIBaseOptionGroup::get()->lastSurveyTime();
    return last.empty() || now - read(last) > days(365);
}

Ks::HString formatTimePoint(std::int64_t ticks, const Ks::HString& format, bool withMilliseconds) {
    constexpr std::int64_t ticksPerSecond = 10000000;
    // Whole seconds go into the format, and the milliseconds are taken from the ticks separately.
    // For 12345678 ticks this gives 1 second, and 12345678 / 10000 % 1000 = 234. Zeros fill up
    // shorter numbers, so 5 becomes 005.
    const std::time_t seconds = ticks / ticksPerSecond;
    std::tm local{};
    ::localtime_r(&seconds, &local);
    std::ostringstream text;
    text << std::put_time(&local, format.c_str());
    if (withMilliseconds)
        text << '-' << std::setw(3) << std::setfill('0') << ticks / 10000 % 1000;
    return text.str();
}

Ks::HString formatCurrentTime(const Ks::HString& format, bool withMilliseconds) {
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, 10000000>>;
    // The unit of system_clock differs between standard libraries, so the time is converted to
    // ticks of 100 nanoseconds explicitly.
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return formatTimePoint(std::chrono::duration_cast<Ticks>(now).count(), format, withMilliseconds);
}

}  // namespace Ku::Commands
