/*
 * Gives names to versions, changes or withdraws these names, and tells the user and running
 * scripts how it ended. Creating and renaming both end in store, which checks the name and the
 * version and then writes to the service. The MilestoneService functions get there through
 * storeAndWait, while createVersionAsync queues the work and reports the outcome later through
 * reportCreation. Changes that the service announces are passed on by a watcher as milestone
 * events. Nothing is cached here: each query asks the local service.
 */
#include "Platform/Data/Cloud/Milestones.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/VersionTexts.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"

#include <boost/format.hpp>

namespace Ks {

namespace {

constexpr const char* serviceName = "PIMGQLXS";

LocalService& service() {
    return *LocalService::get();
}

IString worded(const HString& key, const char* english, const char* rebranded = "") {
    return Ks::worded("KsData", key, english, rebranded);
}

/// Names a version. With `exists`, the version must be a milestone, which gets another name. Otherwise it
/// must be an ordinary version, which becomes a milestone.
Status store(const HString& versionUrn, const HString& name, const HString& description, bool exists) {
    // The trimmed name is checked and also stored, so " Draft " becomes "Draft", and a name of
    // blanks is refused before the service is touched.
    const IString plain = Strings::trimmed(ToIString(name));
    if (const Status named = checkMilestoneName(plain); named.isError())
        return named;
    // The check and the change are one atomic step. Otherwise another thread could name the
    // version in between, and that name would be overwritten.
    return service().atomically([&]() -> Status {
        // A version that the service doesn't know counts as no milestone, so an attempt to rename
        // it ends here as well.
        if (exists && !MilestoneDataCache::isMilestoneversionUrn(versionUrn))
            return StatusCode::makeError(
                worded("NoMilestone", "This version is no milestone.", "This change is no version."));
        const Status status = exists ? Status() : MilestoneDataCache::checkIsNoMilestone(versionUrn);
        return status.isError() ? status : service().setMilestone(versionUrn, ToHString(plain), description);
    });
}

IString shownName(const HString& lineageUrn) {
    // If the service doesn't know the design, its own name is empty here, and the text depends on
    // what DesignStates makes of that.
    const HString ownName = service().item(lineageUrn).value_or(Store::Item()).name;
    return DesignStates::get()->ask(lineageUrn).shownName(ToIString(ownName));
}

/// A script doesn't see the notice about a version that wasn't created.
void failScript(const HString& lineageUrn, const Status& outcome) {
    // The text is put together now, on the calling thread. Only the report to the command manager
    // waits in the task queue.
    Application::get()->tasks()->add([reason = shownName(lineageUrn) + L": " + outcome.toString()] {
        TextCommandMgr::get()->fail(reason);
    });
}

Status storeAndWait(const HString& versionUrn, const HString& name, const HString& description, bool exists) {
    Status status = CloudBrowser::requireOnline();
    if (status.isError())
        return status;
    LongWork::run(worded("SavingMilestone", "Saving the milestone", "Saving the version"),
                  [&](Progress& progress) {
                      // Cancelling has an effect only until the service has answered. Once store
                      // has begun, its result is returned, even if the user cancels meanwhile.
                      status = service().answer(serviceName);
                      if (status.isOk())
                          status = progress.isCancelled() ? LongWork::cancelled()
                                                          : store(versionUrn, name, description, exists);
                  });
    return status;
}

class MilestoneWatcher : private LocalServiceEventSite {
public:
    MilestoneWatcher() { LocalServiceEventSource::get()->subscribe(this); }

private:
    void serviceChanged(LocalServiceEvent& news) override {
        // The query for the milestone comes last, since it needs an open service and is wasted on
        // other kinds of events. The event then carries the id of the design, not that of the
        // version.
        if (news.kind != LocalServiceEvent::version || news.action != LocalServiceEvent::changed ||
            !service().isOpen() || !MilestoneDataCache::isMilestoneversionUrn(news.id))
            return;
        MilestoneEvent event(news.placeId);
        MilestoneEventSource::get()->fireMilestoneDataUpdated(event);
    }
};

// Created when the program starts, so that the subscription exists without a call from elsewhere.
// It is never deleted, and so stays subscribed until the program ends.
[[maybe_unused]] const auto* const watcher = new MilestoneWatcher;

}  // namespace

// Example: version 3 is released, so its "revision" is 3 and the result is "revision". Version 4
// inherits the 3, which differs from its own number, and is "standard".
HString milestoneCategory(const Store::Version& version) {
    // Later versions may inherit the properties without being revisions. So "revision" contains the number
    // of the version for which it was set.
    return JSONNode(version.properties)["revision"].asInt() == version.number ? "revision" : "standard";
}

// The rule for configured designs comes first and applies even if the design can be edited. After
// that, only a read-only state prevents a milestone, and its own reason is returned.
IString whyNoMilestone(const HString& subType, const DesignState& state) {
    if (subType == CloudFileUtility::ConfiguredDesignSubType && Utility::isBrightwaterOptInEnabledHub())
        return worded("ConfiguredDesignHasNoVersions",
                      "It is a configured design. Only its configurations can have versions.");
    // A configuration is read-only, but its versions can have names.
    return state.isReadOnly() && state.main() != DesignState::configuration ? state.reason() : IString();
}

Status checkMilestoneName(const IString& name) {
    return Strings::trimmed(name).empty()
               ? StatusCode::makeError(worded("NoName", "Enter a name."), "INVALID_NAME")
               : Status();
}

bool takesMilestone(const Document& document) {
    return !document.isConfiguredDesign() || !Utility::isConfigVersionsOnDemandEnabled();
}

// Searches the component and all designs that use it, directly or through other designs, because a
// milestone at any level may show the cancelled state.
void withdrawMilestones(const HString& componentUrn, const HString& cancelledSave) {
    // Each design is entered when it is first found. So one that is reached on several paths is
    // handled once, and the search ends even if references form a circle.
    std::set<HString> seen{componentUrn};
    for (std::vector<HString> next{componentUrn}; !next.empty();) {
        const HString item = next.back();
        next.pop_back();
        for (const Store::Reference& reference : service().usedBy(item)) {
            const HString user = Store::lineageOfVersion(reference.fromVersionId);
            if (seen.insert(user).second)
                next.push_back(user);
        }
        for (const Store::Version& version : service().milestones(item)) {
            const JSONNode properties(version.properties);
            // The property "shown" of a milestone maps components to saves. Only milestones that
            // were made with exactly this save lose their name; those with another save of the
            // component keep it.
            if (properties["shown"][componentUrn].asHString() != cancelledSave)
                continue;
            Status outcome = service().setMilestone(version.id, {}, {});
            // The removal worked, but the user has lost a name. The added error makes
            // reportCreation show a sticky error notice instead of a success. If the removal
            // failed, its own error is shown.
            if (outcome.isOk())
                outcome.addError((boost::wformat(worded("NameWithdrawn",
                                                        "The name \"%1%\" was removed, since the changes to "
                                                        "%2% were not uploaded. Save the design, and name it "
                                                        "again.")) %
                                  ToIString(version.milestone) % DesignStates::get()->ask(componentUrn).name)
                                     .str());
            VersionPluginsService::reportCreation(item, version.milestone, outcome);
        }
    }
}

std::vector<Store::Version> MilestoneDataCache::getAllMilestoneVersions(const HString& lineageUrn) {
    return service().milestones(lineageUrn);
}

bool MilestoneDataCache::isMilestoneversionUrn(const HString& versionUrn) {
    // An unknown version is replaced by an empty record, which has no name, so the result is false
    // rather than an error.
    return !service().version(versionUrn).value_or(Store::Version()).milestone.empty();
}

Status MilestoneDataCache::checkIsNoMilestone(const HString& versionUrn) {
    if (!isMilestoneversionUrn(versionUrn))
        return {};
    return StatusCode::makeError(
        worded("MilestoneExists", "This version is a milestone already. You can rename it in the history.",
               "This change is a version already. You can rename it in the history."));
}

Status MilestoneService::createMilestone(const HString& name, const HString& description,
                                         const HString& versionUrn) {
    return storeAndWait(versionUrn, name, description, false);
}

Status MilestoneService::updateMilestoneByPIM(const HString& name, const HString& description,
                                              const HString& versionUrn) {
    return storeAndWait(versionUrn, name, description, true);
}

bool VersionPluginsService::isServiceAvailable() {
    return service().answerCode(serviceName) == 200;
}

void VersionPluginsService::createVersionAsync(const HString& lineageUrn, const HString& name) {
    // Somebody may save another version before the service answers.
    const HString newest = service().item(lineageUrn).value_or(Store::Item()).tipVersionId();
    // Both functions run after this one has returned, so they copy the ids and the name. The
    // version stays the one that was newest at the call, even if the design gets another before
    // the service answers.
    CloudBrowser::Browser::get()->laterOnline(
        serviceName,
        [=]() -> Status {
            // Checked when the work runs, not at the call, so references that were lost or found
            // meanwhile are taken into account.
            if (const auto missing = MissingXRefUtil::whyMissing(lineageUrn))
                return StatusCode::makeError(MissingXRefUtil::missingReasonAndActionUIString(*missing));
            return store(newest, name, {}, false);
        },
        [=](const Status& outcome) {
            reportCreation(lineageUrn, name, outcome);
            // Success needs only the notice. A script has to be told of a failure separately.
            if (outcome.isError())
                failScript(lineageUrn, outcome);
        });
}

void VersionPluginsService::reportOvertaken(const HString& lineageUrn, const HString& name) {
    const Status outcome = StatusCode::makeError(
        (boost::wformat(worded("NameOvertaken",
                               "The name \"%1%\" was not given, since the design was changed or deleted "
                               "elsewhere meanwhile. Your changes to components are saved. Look at the "
                               "newest work, and name that.")) %
         ToIString(name))
            .str());
    // No version is touched here. The notice is for the user, and the second call makes a running
    // script fail.
    reportCreation(lineageUrn, name, outcome);
    failScript(lineageUrn, outcome);
}

void VersionPluginsService::reportCreation(const HString& lineageUrn, const HString& name,
                                           const Status& outcome) {
    const bool failed = outcome.isError();
    NotificationInfo notice;
    // The id contains the design but not the name, so all notices about naming versions of one
    // design share it.
    notice.id = L"createVersion" + ToIString(lineageUrn);
    notice.type = failed ? NotificationInfo::error : NotificationInfo::success;
    // A failure stays on the screen, since the user has to act on it. A success may disappear by
    // itself.
    notice.presentation = failed ? NotificationInfo::stickyToast : NotificationInfo::unstickyToast;
    notice.heading = failed ? worded("VersionNotCreated", "The version was not created")
                            : worded("VersionCreated", "Version created");
    // For a design shown as "Gear" and the name "First", the text is "Gear: First" before it is
    // sanitized. After a failure, the error follows the colon instead.
    notice.message = Strings::sanitizeName(shownName(lineageUrn) + L": " +
                                           (failed ? outcome.toString() : ToIString(name)));
    // The notice is handed to the store at once, on the calling thread, while showing it is left
    // to a task. The task has its own copy, as the local one is gone by then.
    NotificationStore::get()->keepIfUnread(notice);
    Application::get()->tasks()->add([notice] { NotificationStore::get()->createNotification(notice); });
}

MilestoneEventSource* MilestoneEventSource::get() {
    static auto* instance = new MilestoneEventSource;
    return instance;
}

}  // namespace Ks
