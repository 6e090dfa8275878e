/*
 * Plays releases and update events on the local machine, so that the real update service can be
 * tried without a server. Most plays go through `publish`, which writes a package and its
 * description into a folder, makes that folder the update source and asks for a check; the others
 * fire an event directly. The overridden options and the simulated proxy outlast the command, so
 * an earlier play can affect a later one. `whenSettled` lets a script wait until the service is
 * idle again.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Updates/LiveUpdate.h"

#include <QtCore/QCryptographicHash>

// Text commands that simulate an update server.

namespace Ks {

namespace {

using Site = LiveUpdateEventSite;

LiveUpdateEventSource& events() {
    return *LiveUpdateEventSource::get();
}

// `override` takes a node, so the text is first stored as a member of a temporary one.
void setOption(const char* name, const HString& value) {
    const JSONNode holder;
    holder["value"] = value;
    Settings::get()->override("options", name, holder["value"]);
}

// From 2.4.1 this gives 3.0.0 for a major release and 2.5.0 for a minor one.
HString nextVersion(bool major) {
    const auto now = SoftwareVersion::versionInfo();
    return major ? std::to_string(now.majorNumber + 1) + ".0.0"
                 : std::to_string(now.majorNumber) + "." + std::to_string(now.minorNumber + 1) + ".0";
}

/// Writes a release into a folder, sets that as the source and asks for a check. `extra` contains further
/// members of the description.
Status publish(const HString& version, const char* extra = "{}") {
    const auto folder = FileUtil::makePrivateFolder(PathInfo::userDataDirectoryLocal() / "played-release");
    const HString package = "This stands for version " + version + ". There is nothing to install.\n";
    const JSONNode release(extra);
    release["version"] = version;
    release["package"] = "veltra-" + version + ".txt";
    // A checksum in `extra` is kept. The play "damaged" uses this: its description is accepted,
    // but once the user agrees to the major update, `fetchPackage` finds that the package does not
    // match.
    if (!release.exists("sha256"))
        release["sha256"] =
            QCryptographicHash::hash(package.c_str(), QCryptographicHash::Sha256).toHex().toStdString();
    Status status = FileUtil::writeFile(folder / release["package"].asHString(), package);
    status += FileUtil::writeFile(folder / "update.json", release.stringify(true));
    setOption("updateSource", folder.string());
    // The check is requested only when both files are written, so it can't meet half a release.
    if (status.isOk())
        events().fire(&Site::triggerUpdate);
    return status;
}

// "none" publishes the current version, which `decide` reports as up to date. "forced" and
// "oldSystem" demand a minimum of 9999 and so end in a block before the new version is considered.
const std::pair<const wchar_t*, Status (*)()> plays[] = {
    {L"none", [] { return publish(SoftwareVersion::versionString()); }},
    {L"minor", [] { return publish(nextVersion(false)); }},
    {L"major", [] { return publish(nextVersion(true)); }},
    {L"damaged",
     [] { return publish(nextVersion(true), (R"({"sha256":")" + HString(64, '0') + "\"}").c_str()); }},
    {L"forced", [] { return publish(nextVersion(true), R"({"minimumVersion":"9999"})"); }},
    {L"oldSystem", [] { return publish(nextVersion(true), R"({"minimumSystem":"9999"})"); }},
    {L"withdrawn",
     [] {
         // Naming the running version makes `decide` block it, although a newer release is on
         // offer.
         const JSONNode extra;
         extra["withdrawn"] = SoftwareVersion::currentSoftwareVersion();
         return publish(nextVersion(false), extra.stringify().c_str());
     }},
    {L"admin",
     [] {
         // Set before `publish`, since the check it triggers reads this option. No other play sets
         // it back.
         setOption("GlobalInstall", "1");
         return publish(nextVersion(false));
     }},
    {L"proxy",
     [] {
         // Stays in force until `LiveUpdateBase::stop`. The check asks for a login and succeeds
         // once a user name is entered.
         LiveUpdateBase::get()->playProxy();
         return publish(SoftwareVersion::versionString());
     }},
    {L"delayOver",
     [] {
         // The default of 0 days makes the delay end now, so the event passes the test in
         // `LiveUpdateBase::snoozeCheckExpiration`. The choice is stored for the version found
         // last, so play "minor" first.
         LiveUpdateMgr::writeSnoozeStatus(LiveUpdateMgr::snoozed);
         events().fire(&Site::snoozeCheckExpiration);
         return Status();
     }},
    {L"uninstallError", [] {
         events().fire(&Site::updateUninstallError, LiveUpdateEvent(L"Permission denied"));
         return Status();
     }}};

/// In a script, waits for the result, so that the next line can use it.
TextCommandResult whenSettled(const TextCommandParameters& parameters, const Status& status) {
    // `isWorking` turns false when the task queued by `run` joins the worker. The returned status
    // tells whether the play could be set up, not how the check ended.
    if (!parameters.viaUI())
        waitFor([] { return !LiveUpdateBase::get()->isWorking(); }, 60000);
    return TextCommandResult(status);
}

const TextCommandFunction update(
    "Service", "Update", "Plays the update server: a release of this kind appears, or this happens.",
    "Service.Update none|minor|major|damaged|forced|oldSystem|withdrawn|admin|proxy|delayOver|uninstallError",
    [](const TextCommandParameters& parameters) -> TextCommandResult {
        for (const auto& [word, play] : plays) {
            if (Strings::equalIgnoringCase(parameters[0], word))
                return whenSettled(parameters, play());
        }
        return {1, L"Unknown word: \"" + parameters[0] + L"\""};
    });

const TextCommandFunction source(
    "Service", "UpdateSource",
    "Looks for updates at this folder or address, now and for the rest of the run.",
    "Service.UpdateSource <folder or address>", [](const TextCommandParameters& parameters) {
        // The option has to change before the event, because the check reads its source when it
        // starts.
        setOption("updateSource", ToHString(parameters[0]));
        events().fire(&Site::triggerUpdate);
        return whenSettled(parameters, {});
    });

const TextCommandFunction hubVersion(
    "Service", "HubVersion", "The designs of a hub, or of all hubs, need this version of the program.",
    "Service.HubVersion <version> [hub]", [](const TextCommandParameters& parameters) -> TextCommandResult {
        const HString name = ToHString(parameters[1]);
        bool found = false;
        for (const Store::Hub& hub : LocalService::get()->hubs()) {
            // A hub can be given by name or id; without a name, all hubs match.
            if (!name.empty() && name != hub.name && name != hub.id)
                continue;
            // Only records the version. The question to the user comes later, when
            // `triggerUpdateBuildIfNeed` is called for the hub.
            HubCompatibilityMgr::get()->dataVersion(hub.id, ToHString(parameters[0]));
            found = true;
        }
        return found ? TextCommandResult() : TextCommandResult(1, L"There is no such hub.");
    });

}  // namespace
}  // namespace Ks
