#include "Platform/Data/Service/Retirement.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/ProjectTransfers.h"
#include "Platform/Data/Session/Notifications.h"

namespace Ks {

using namespace Store;

namespace {

constexpr Time day = 24 * 60 * 60 * 1000;
constexpr int daysOfNotice = 28;

LocalService& service() {
    return *LocalService::get();
}

/// The file with the `Retirement` of each personal hub that is to end, and the notices that users haven't
/// seen yet: {"retirements": {hub: {"date", "skipUntil"}}, "notices": {user: [{"title", "text"}]}}
std::filesystem::path plansFile() {
    return PathInfo::userDataDirectory() / "service" / "migrations.json";
}

JSONNode plans() {
    const JSONNode stored = readJSONFile(plansFile());
    return stored.isObject() ? stored : JSONNode();
}

Status changePlans(const std::function<void(const JSONNode&)>& change) {
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    const JSONNode all = plans();
    change(all);
    FileUtil::makePrivateFolder(plansFile().parent_path());
    return FileUtil::writeFile(plansFile(), all.stringify());
}

Status addProjectWithNotes(const HString& hubId, const HString& name) {
    const auto notes = plansFile().parent_path() / "notes.txt";
    Project project;
    Version version;
    Status status = service().createProject(hubId, name, project);
    if (status.isOk())
        status += FileUtil::writeFile(notes, "Notes on " + name + "\n");
    if (status.isOk())
        status += service().addVersion(
            {.folderId = project.rootFolderId, .name = "Notes", .extension = "txt", .file = notes}, version);
    std::error_code ignored;
    std::filesystem::remove(notes, ignored);
    return status;
}

TextCommandResult givePersonalHub(const TextCommandParameters& parameters) {
    const int count = parameters[0].empty() ? 3 : parameters.parameterAsInt(0);
    const int days = parameters[1].empty() ? daysOfNotice : parameters.parameterAsInt(1);
    const auto hubs = service().hubs();
    const auto known = std::ranges::find_if(hubs, &Hub::isPersonal);
    Hub hub = known == hubs.end() ? Hub() : *known;
    hub.status = "Active";
    Status status =
        hub.id.empty() ? service().createHub("Personal", "personal", hub) : service().saveHub(hub);
    if (status.isOk())
        status += changePlans([&](const JSONNode& all) {
            all["retirements"][hub.id].makeEmptyObject()["date"] = now() + days * day;
        });
    for (int number = 1, made = 0; made < count && status.isOk(); ++number) {
        const Status added = addProjectWithNotes(hub.id, "Project " + std::to_string(number));
        if (added.matchingError("NAME_TAKEN"))
            continue;
        status += added;
        ++made;
    }
    return status.isOk() ? TextCommandResult(0, ToIString(hub.url())) : TextCommandResult(status);
}

TextCommandResult postMigrationNotice(const TextCommandParameters& parameters) {
    const JSONNode notice;
    notice["title"] = parameters[0];
    notice["text"] = parameters[1];
    const Status status = changePlans(
        [&](const JSONNode& all) { all["notices"][service().currentUserId()].push_back(notice); });
    Utility::showCeMigrationExperience.set(true);
    FeatureFlagsDownloadEvent event;
    FlagsManagerEventSource::get()->fireFeatureFlagsChanged(event);
    return TextCommandResult(status);
}

const TextCommandFunction personalHubCommand(
    "Store", "PersonalHub",
    "Gives you a personal hub with so many more projects, which retires in so many days.",
    "Store.PersonalHub [projects] [days]", givePersonalHub);
const TextCommandFunction noticeCommand(
    "Service", "MigrationNotice", "Switches the migration experience on and leaves a notice for its poller.",
    "Service.MigrationNotice <title> <text>", postMigrationNotice);

}  // namespace

std::optional<Retirement> Store::retirementOf(const HString& hubId) {
    const JSONNode all = plans();
    const JSONRef plan = all["retirements"][hubId];
    const Time date = plan["date"].asInt64();
    if (date == 0)
        return {};
    return Retirement{date - daysOfNotice * day, date, plan["skipUntil"].asInt64()};
}

Status Store::postponeRetirement(const HString& hubId) {
    return changePlans([&](const JSONNode& all) { all["retirements"][hubId]["skipUntil"] = now() + day; });
}

Status Store::closeIfRetiredAndEmpty(const HString& hubId) {
    auto hub = service().hub(hubId);
    if (!hub || hub->ownerId != service().currentUserId() || !retirementOf(hubId) ||
        !transferableProjects(hubId).empty())
        return {};
    hub->status = "READ_ONLY";
    return service().saveHub(*hub);
}

CloudBrowser::CeNotificationResult CloudBrowser::Utilities::pollForCeNotification() {
    if (service().answer("migration").isError())
        return {.minutesToNextPoll = 5};
    const HString user = service().currentUserId();
    const auto show = [&](const JSONNode& all) {
        for (const JSONRef& each : all["notices"][user].children())
            NotificationStore::get()->createNotification(
                {.presentation = NotificationInfo::stickyToast,
                 .heading = Strings::sanitizeName(each["title"].asIString()),
                 .message = Strings::sanitizeName(each["text"].asIString())});
        all["notices"].remove(user);
    };
    if (plans()["notices"].exists(user))
        changePlans(show);
    const auto hub = Browser::get()->currentTenant();
    return {.minutesToNextPoll = 1, .ended = !hub || hub->isMigrated()};
}

}  // namespace Ks
