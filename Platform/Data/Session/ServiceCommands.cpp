/*
 * Each command changes the state of one part of the program, or fires the event that a real
 * service would cause, so that the usual receivers react. Apart from the token command, they look
 * up a word with `choice` and use its position as a number, either added to an enum value,
 * compared with one, or to select a branch. The order of the words in these lists is therefore
 * part of the logic. A word that isn't listed ends the command before it has changed anything.
 */
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/CircuitBreakers.h"
#include "Platform/Data/Session/CloudNotifications.h"
#include "Platform/Data/Session/NetworkMonitor.h"
#include "Platform/Data/Session/ServicesHealthStatus.h"

#include <optional>

// Text commands that simulate a remote service: its failures, its messages and the states of hubs.

namespace Ks {

namespace {

/// The position of a word in a list; nothing if it isn't there.
std::optional<int> choice(const IString& word, std::initializer_list<const wchar_t*> words) {
    // Counts from 0 and ignores case: "OUT" in {in, out} gives 1. The first word gives 0, which is
    // a valid result, so callers must test the optional itself and not its value.
    int index = 0;
    for (const wchar_t* each : words) {
        if (Strings::equalIgnoringCase(word, each))
            return index;
        ++index;
    }
    return {};
}

TextCommandResult unknown(const TextCommandParameters& parameters) {
    return {1, L"Unknown word: \"" + parameters[0] + L"\""};
}

const TextCommandSubjectArea area("Service", "Trouble with the connection and the service");

const TextCommandFunction token("Service", "Token",
                                "The sign-in service announces that it has extended the user's token.", {},
                                [](const TextCommandParameters&) {
                                    // Only the announcement is made; no token is created or
                                    // changed here.
                                    PulsaroEvent renewed(PulsaroEvent::newToken);
                                    PulsaroEventSource::get()->firePulsaroNotificationEvent(renewed);
                                    return TextCommandResult();
                                });

const TextCommandFunction cable("Service", "Cable", "Cuts the connection to the service, or restores it.",
                                "Service.Cable in|out", [](const TextCommandParameters& parameters) {
                                    const auto position = choice(parameters[0], {L"in", L"out"});
                                    if (!position)
                                        return unknown(parameters);
                                    // "in" gives `connected` + 0 and "out" `connected` + 1, so the
                                    // monitor's value for a cut connection must directly follow
                                    // `connected`.
                                    OS::NetworkMonitor::get()->status(*position +
                                                                      OS::NetworkMonitor::connected);
                                    return TextCommandResult();
                                });

const TextCommandFunction health(
    "Service", "Health",
    "How the service is. A time announces maintenance; /wait asks starting programs to wait before they "
    "connect. With /start only the next start finds it so.",
    "Service.Health good|degraded|slow|outage|maintenance [time] [/wait] [/start]",
    [](const TextCommandParameters& parameters) {
        // Same order as in `EHealth`, starting at `good`. "slow" has position 2 and becomes 2 + 2
        // = 4, and "maintenance" becomes 2 + 4 = 6. `notAsked` and `noAnswer` can't be chosen. A
        // new state has to be inserted at the same place in both.
        const auto index = choice(parameters[0], {L"good", L"degraded", L"slow", L"outage", L"maintenance"});
        if (!index)
            return unknown(parameters);
        const ServicesHealthStatus::Condition condition{ServicesHealthStatus::good + *index,
                                                        ToHString(parameters[1]), parameters.hasFlag("wait")};
        // Returns before the running program's condition is touched. The result tells whether the
        // condition could be stored for the next start.
        if (parameters.hasFlag("start"))
            return TextCommandResult(ServicesHealthStatus::conditionAtStart(condition));
        // With /wait, objects that are already running don't begin to wait; only a query with
        // `atStart` does that. Without it, those that are waiting stop.
        ServicesHealthStatus::condition(condition);
        return TextCommandResult();
    });

const TextCommandFunction breaker(
    "Service", "Breaker", "Has a service fail until its circuit breaker opens, or answer again.",
    "Service.Breaker <name> open|closed", [](const TextCommandParameters& parameters) {
        // The position is compared with the store's state below, so "closed" and "open" must stay
        // in the order of the store's own values, 0 and 1.
        const auto state = choice(parameters[1], {L"closed", L"open"});
        if (!state || parameters[0].empty())
            return unknown(parameters);
        auto* store =
            CircuitBreakerStateStoreMgr::get()->getStateStore(UniqueString::find(ToHString(parameters[0])));
        // Records failures to open the breaker, or successes to close it, until the state is
        // reached. If it already has that state, nothing is recorded. The limit ends the loop even
        // if the state doesn't change.
        for (int i = 0; i < CircuitBreakerStateStore::failuresToOpen && store->state() != *state; ++i)
            store->record(*state == CircuitBreakerStateStore::closed);
        return TextCommandResult();
    });

const TextCommandFunction notice(
    "Service", "Notice",
    "A message of the services behind the projects: about a job, or one that has to be read; or only that "
    "the status icon has to be shown anew.",
    "Service.Notice job|modal <title> <text> | icon", [](const TextCommandParameters& parameters) {
        const auto kind = choice(parameters[0], {L"job", L"modal", L"icon"});
        if (!kind)
            return unknown(parameters);
        // 0 is "job", 2 is "icon", and the remaining 1 is "modal". Title and text aren't checked,
        // and "icon" ignores them.
        if (*kind == 0) {
            PIM::PIMNotificationMgr::get()->jobStatus(parameters[1], parameters[2]);
        } else if (*kind == 2) {
            OSSServiceEventSource::get()->fireServiceStatusChanged();
        } else {
            PIM::PIMModalNotificationEvent event(parameters[1], parameters[2], L"Service.Notice");
            PIM::PIMModalNotificationEventSource::get()->fireModalNotification(event);
        }
        return TextCommandResult();
    });

const TextCommandFunction hubs(
    "Service", "Hubs",
    "The state of all hubs of the signed-in user, as the service sets them up or "
    "loses them; or their edition; or whether their projects are migrated.",
    "Service.Hubs Active|Inactive|Setup|Failed|READ_ONLY|personal|business|migrating|migrated",
    [](const TextCommandParameters& parameters) {
        // The order forms three groups, which the loop tells apart by position: 0 to 4 are states,
        // 5 and 6 editions, 7 and 8 the migration. A word added to a group shifts the limits 5 and
        // 7 below.
        const std::initializer_list<const wchar_t*> words{L"Active",   L"Inactive",  L"Setup",
                                                          L"Failed",   L"READ_ONLY", L"personal",
                                                          L"business", L"migrating", L"migrated"};
        const auto index = choice(parameters[0], words);
        if (!index)
            return unknown(parameters);
        // Takes the spelling from the list and not from the user, as `choice` ignores case:
        // "read_only" is saved as "READ_ONLY".
        const HString word = ToHString(words.begin()[*index]);
        auto* service = LocalService::get();
        Status status;
        // `hub` is a copy, so a change takes effect only through `saveHub`. One field is set in
        // each run of the command, and the others are saved as they were.
        for (Store::Hub hub : service->hubs()) {
            if (*index < 5)
                hub.status = word;
            else if (*index < 7)
                hub.edition = word;
            else
                hub.migrated = word == "migrated";
            // Made anew for each hub, as owners can differ, and lasts until the hub is saved.
            const LocalServiceActor owner(hub.ownerId);
            // Collects the results, so a hub that can't be saved doesn't keep the later ones from
            // being tried.
            status += service->saveHub(hub);
        }
        return TextCommandResult(status);
    });

}  // namespace
}  // namespace Ks
