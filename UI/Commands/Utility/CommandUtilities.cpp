/*
 * Finds the name of the next transaction to undo or redo, decides at most once per run whether a
 * survey is due, and turns times into text. The functions are independent, except that
 * formatCurrentTime converts the system clock to ticks of 100 nanoseconds and leaves the rest to
 * formatTimePoint.
 */
#include "UI/Commands/Utility/CommandUtilities.h"

#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"

#include <iomanip>

namespace Ku::Commands {

Ks::IString CommandUtilities::makeText(bool undo) {
    const Ks::Asset* const asset = ActiveAssetUtils::asset();
    const Ks::TransactionMgr* const history = asset ? asset->transactionMgr() : nullptr;
    if (!history || !(undo ? history->canUndo() : history->canRedo()))
        return {};
    const auto& done = history->sessionTransaction()->doneChanges();
    const auto& undone = history->sessionTransaction()->undoneChanges();
    // Undo takes the last done change, redo the first undone one. back() and front() need a filled
    // list, for which this relies on the canUndo or canRedo check above.
    const auto& next = undo ? done.back() : undone.front();
    return next->transaction()->userName();
}

bool shouldShowNPSSurveyOnExit() {
    using namespace std::chrono;
    // The first call in a process uses up the only chance, whatever its answer.
    static bool asked = false;
    if (std::exchange(asked, true))
        return false;
    // TODO(surveys): the estimated start of use also counts other machines.
    auto& firstUse = UIInternalOptionGroup::get()->option<Ks::IString>("FirstUse", L"");
    const auto seconds = [](const Ks::IString& text) { return sys_seconds(std::chrono::seconds(std::wcstoll(text.c_str(), nullptr, 10))); };
    const auto now = floor<std::chrono::seconds>(system_clock::now());
    if (firstUse().empty())
        firstUse(std::to_wstring(now.time_since_epoch().count()));
    // A first use recorded just now gives a difference of 0, so the survey waits until more than
    // 60 days have passed.
    if (now - seconds(firstUse()) <= days(60))
        return false;
    const Ks::IString last = UIBaseOptionGroup::get()->lastSurveyTime();
    return last.empty() || now - seconds(last) > days(365);
}

Ks::HString formatTimePoint(std::int64_t ticks, const Ks::HString& format, bool withMilliseconds) {
    constexpr std::int64_t ticksPerSecond = 10000000;
    const std::time_t seconds = ticks / ticksPerSecond;
    std::tm local{};
    ::localtime_r(&seconds, &local);
    std::ostringstream text;
    text << std::put_time(&local, format.c_str());
    // 12345678 ticks are 1 second and 234 milliseconds: 12345678 / 10000 = 1234, and % 1000 leaves
    // 234. The fill keeps three digits, so 5 becomes "-005".
    if (withMilliseconds)
        text << '-' << std::setw(3) << std::setfill('0') << ticks / 10000 % 1000;
    return text.str();
}

Ks::HString formatCurrentTime(const Ks::HString& format, bool withMilliseconds) {
    using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, 10000000>>;
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return formatTimePoint(std::chrono::duration_cast<Ticks>(now).count(), format, withMilliseconds);
}

}  // namespace Ku::Commands
