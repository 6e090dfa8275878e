#include "Platform/Data/Service/PublicLinks.h"

#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Uri.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Archives/ExportedDistributedDesignFile.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/GuardedServer.h"
#include "Platform/Data/Service/LocalServiceData.h"

#include <QtCore/QRandomGenerator>

#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <set>

namespace Ks::PublicLinks {

namespace fs = std::filesystem;
using httplib::Request;
using httplib::Response;
using namespace Store;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

LocalService& service() {
    return *LocalService::get();
}

/// All versions of a file share one link, which is stored with the first version.
HString keyOf(const Item& item) {
    return versionId(item.id, 1);
}

bool isSwitchedOff(const Item& item) {
    const auto hub = service().hub(service().project(item.projectId).value_or(Project()).hubId);
    return !hub || hub->status == "READ_ONLY";
}

bool mayShare(const Item& item) {
    return !item.trashed && service().role(item.folderId) >= Role::editor;
}

/// Whether the user may share a component with its assembly, whose link also gives visitors the component.
/// Everybody has the samples.
bool isShareable(const Item& item) {
    // Nobody can edit a configuration itself, so the rights on its configured design count.
    if (const auto design = service().item(configuredDesignOf(item.folderId)))
        return isShareable(*design);
    const bool isSample = service().project(item.projectId).value_or(Project()).isSample();
    return service().role(item.folderId) >= (isSample ? Role::reader : Role::editor);
}

/// Adds the designs that a file shows, at any depth, with the names that are stored in the references to
/// them. Returns whether the user may share them all.
bool addReferences(const Item& item, std::map<HString, Item>& all) {
    bool sharesAll = true;
    for (const Reference& reference : service().references(item.tipVersionId())) {
        auto used = service().item(reference.toItemId);
        if (!used)
            continue;
        used->name = reference.name;
        if (all.try_emplace(used->id, *used).second)
            sharesAll &= isShareable(*used) && addReferences(*used, all);
    }
    return sharesAll;
}

// ---- what the user has decided

/// The file with the last decision about each link, with the links whose designs are deleted, and with the
/// roles that the user has given people in teams and projects. It isn't in the folder of the service. So it
/// stays when a backup is put back, in which links can be active that the user has switched off since, and
/// people can have access that he has taken away.
fs::path decisionsFile() {
    return PathInfo::userDataDirectoryLocal() / "links.json";
}

void changeDecisions(const std::function<void(const JSONRef&)>& change) {
    // The user's requests about links come on the server's threads.
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    const JSONNode decisions = readJSONFile(decisionsFile());
    change(decisions);
    if (const Status status = FileUtil::writeFile(decisionsFile(), decisions.stringify()); status.isError())
        appLog(LogType::warning, status.toString());
}

HString decisionOf(const std::optional<PublicLink>& link) {
    return !link ? "off"
                 : (link->passwordProtected ? "password " + std::to_string(link->created) : "open") +
                       (link->downloadEnabled ? " download" : "");
}

void remember(const HString& linkId, const std::optional<PublicLink>& link) {
    changeDecisions([&](const JSONRef& decisions) { decisions[linkId] = decisionOf(link); });
}

/// The version with which a link is stored, without checking the password. Empty if there is no such link.
HString versionOf(const HString& linkId) {
    HString version;
    service().opensPublicLink(linkId, {}, version);
    return version;
}

bool isDeleted(const Item& item) {
    return item.trashed || !service().project(item.projectId);
}

/// The ids of links, each with whether its design is deleted.
constexpr const char* linksOfDeleted = "links of deleted designs";

/// Called when designs were deleted or restored.
void noteDeletions() {
    const JSONNode decisions = readJSONFile(decisionsFile());
    for (const JSONRef& decision : decisions.children()) {
        const HString linkId = decision.name();
        const auto item = service().item(lineageOfVersion(versionOf(linkId)));
        if (item && isDeleted(*item) != decisions[linksOfDeleted][linkId].asBool())
            changeDecisions(
                [&](const JSONRef& changed) { changed[linksOfDeleted][linkId] = isDeleted(*item); });
    }
}

IString text(const char* key, const char* english) {
    return StringTable::getLocalizedString("LocalService", key, english);
}

void tellOfConverted(const Item& item) {
    CloudService::tellOfCopies(
        {.type = NotificationInfo::warning,
         .presentation = NotificationInfo::stickyToast,
         .id = L"ConvertedLink" + ToIString(item.id),
         .heading = text("LinkConvertedTitle", "Public link without download"),
         .message = Strings::sanitizeName(ToIString(item.name)) + L": " +
                    text("LinkConverted",
                         "Visitors can't download this design any more, since they would get all its "
                         "configurations. To allow that, open Share File Link and tick Allow item to be "
                         "downloaded.")});
}

/// A link that isn't as the user has decided last.
struct ChangedLink {
    HString decision;
    PublicLink link;
    Item item;
};

/// Tells the user about designs that nobody can download any more, since they were converted into configured
/// ones. Returns the other changed links.
std::vector<ChangedLink> tellOfConverted() {
    std::vector<ChangedLink> others;
    const JSONNode decisions = readJSONFile(decisionsFile());
    for (const JSONRef& decision : decisions.children()) {
        const HString version = versionOf(decision.name());
        const auto link = service().publicLink(version);
        const auto item = service().item(lineageOfVersion(version));
        if (!link || !item)
            continue;
        // Whoever deletes a design also switches its link off.
        const bool isBack = decisions[linksOfDeleted][link->id].asBool() && !isDeleted(*item);
        const HString wanted = isBack ? decisionOf({}) : decision.asHString();
        if (decisionOf(link) == wanted)
            continue;
        if (item->subType == CloudFileUtility::ConfiguredDesignSubType &&
            decisionOf(link) + " download" == wanted) {
            tellOfConverted(*item);
            remember(link->id, link);
        } else {
            others.push_back({wanted, *link, *item});
        }
    }
    return others;
}

/// Gives a link the settings that the user has chosen last, as far as they keep visitors out. The service no
/// longer has a password that he has set after the backup, so the link needs a new one.
Status restrict(PublicLink& link, const HString& decision) {
    const HString withPassword = "password ";
    const bool isOff = decision == decisionOf({});
    // A later password was set on another computer.
    const bool lacksPassword =
        decision.starts_with(withPassword) &&
        (!link.passwordProtected ||
         link.created < std::strtoll(decision.c_str() + withPassword.size(), nullptr, 10));
    return makeChange([&](Store::Change& change) {
        if (isOff || lacksPassword)
            change.db.run("DELETE FROM linkPasswords WHERE version = ?", link.versionId);
        if (isOff)
            return change.db.run("DELETE FROM publicLinks WHERE version = ?", link.versionId);
        if (lacksPassword) {
            link.passwordProtected = true;
            link.created = change.time;
        }
        link.downloadEnabled = link.downloadEnabled && decision.ends_with(" download");
        change.db.save(link);
    });
}

/// Called before visitors can come. A backup can have brought back links that the user has switched off or
/// protected since.
void applyDecisions() {
    IString names;
    for (auto& [decision, link, item] : tellOfConverted()) {
        const Status status = restrict(link, decision);
        names += (names.empty() ? L"" : L", ") + Strings::sanitizeName(ToIString(item.name));
        // The next start tries it again.
        if (status.isError())
            names += L" (" + text("LinkStillActive", "still active") + L": " + status.toString() + L")";
        else if (decision != decisionOf({}))
            remember(link.id, link);
    }
    if (names.empty())
        return;
    CloudService::tellOfCopies(
        {.type = NotificationInfo::warning,
         .presentation = NotificationInfo::stickyToast,
         .id = L"RevivedLinks",
         .heading = text("LinksRevivedTitle", "Public links from a backup"),
         .message =
             text("LinksRevived", "A backup has brought back older settings of public links:") + L" " +
             names + L". " +
             text("LinksRevivedAdvice",
                  "Links that you had switched off since, or whose designs were deleted, are off again, and "
                  "those whose password you had changed need a new one. Check them with Share File Link.")});
}

/// The roles that the user has given others last, by place and person. Earlier versions have stored only who
/// was removed, as `true`, which reads as no role.
constexpr const char* memberRoles = "removed members";

/// A project keeps the roles of people who aren't in its team, but these have no effect.
bool hasAccess(const Member& member, const HString& placeId) {
    const LocalServiceActor person(member.userId);
    return service().role(placeId, true) != Role::none;
}

/// Called when the user has moved a project to another team. Notes who has lost it.
void noteLeftBehind(const HString& projectId) {
    changeDecisions([&](const JSONRef& decisions) {
        for (const Member& member : service().members(projectId)) {
            if (!hasAccess(member, projectId))
                decisions[memberRoles][projectId][member.userId] = int(Role::none);
        }
    });
}

/// Returns the people who have a higher role than the user has given them last, each with the place. From now
/// on, that role counts as given.
IString takeRaisedMembers() {
    IString names;
    for (const JSONRef& place : readJSONFile(decisionsFile())[memberRoles].children()) {
        for (const Member& member : service().members(place.name())) {
            if (!place.exists(member.userId) || int(member.role) <= place[member.userId].asInt() ||
                member.status != "ACTIVE" || !hasAccess(member, place.name()))
                continue;
            const auto project = service().project(place.name());
            const HString name =
                service().user(member.userId).value_or(User()).name() + " (" +
                (project ? project->name : service().hub(place.name()).value_or(Hub()).name) + ")";
            names += (names.empty() ? L"" : L", ") + Strings::sanitizeName(ToIString(name));
            changeDecisions([&](const JSONRef& decisions) {
                decisions[memberRoles][place.name()][member.userId] = int(member.role);
            });
        }
    }
    return names;
}

void tellOfRaisedMembers() {
    const IString names = takeRaisedMembers();
    if (names.empty())
        return;
    CloudService::tellOfCopies(
        {.type = NotificationInfo::warning,
         .presentation = NotificationInfo::stickyToast,
         .id = L"ReturnedMembers",
         .heading = text("MembersReturnedTitle", "Members have earlier permissions again"),
         .message =
             text("MembersReturned", "A backup has brought back permissions that you had taken away since:") +
             L" " + names + L". " +
             text("MembersReturnedAdvice",
                  "Take them away again in the list of members. If you had transferred a project since, "
                  "transfer it again.")});
}

class Decisions : LocalServiceEventSite {
public:
    Decisions() { LocalServiceEventSource::get()->subscribe(this); }

private:
    void serviceChanged(LocalServiceEvent& event) override {
        // A design that is converted into a configured one passes its link on. The user has to know at once
        // that this ends its downloads.
        if (event.kind == LocalServiceEvent::publicLink && event.action == LocalServiceEvent::added)
            tellOfConverted();
        if (concernsLinks(event))
            noteDeletions();
        const bool isOwn = event.userId == service().currentUserId();
        if (event.kind == LocalServiceEvent::project && event.action == LocalServiceEvent::removed && isOwn)
            noteLeftBehind(event.id);
        if (event.kind != LocalServiceEvent::member)
            return;
        if (event.action != LocalServiceEvent::removed)
            takeRaisedMembers();
        if (!isOwn || event.id == event.userId)
            return;
        const auto members = service().members(event.placeId);
        const auto member = std::ranges::find(members, event.id, &Member::userId);
        std::map<HString, Role> roles{{event.placeId, member == members.end() ? Role::none : member->role}};
        // Whoever is removed from a team also loses his roles in its projects.
        if (event.action == LocalServiceEvent::removed) {
            for (const Project& project : service().projects(event.placeId))
                roles[project.id] = Role::none;
        }
        changeDecisions([&](const JSONRef& decisions) {
            for (const auto& [placeId, role] : roles)
                decisions[memberRoles][placeId][event.id] = int(role);
        });
    }

    /// Whether designs with links can have been deleted or restored.
    static bool concernsLinks(const LocalServiceEvent& event) {
        return event.kind == LocalServiceEvent::item
                   ? service().publicLink(versionId(event.id, 1)).has_value()
                   : event.kind == LocalServiceEvent::folder || event.kind == LocalServiceEvent::project;
    }
};

const Initializer listen("Decisions", [] { static Decisions decisions; });

// ---- what visitors see

HString escaped(const HString& text) {
    return toQString(text).toHtmlEscaped().toStdString();
}

HString word(const char* english) {
    return escaped(
        ToHString(StringTable::getLocalizedString("LocalService", "Link " + HString(english), english)));
}

void answerWithPage(Response& response, int status, const HString& title, const HString& body = {}) {
    response.status = status;
    response.set_content(
        "<!doctype html><meta charset=\"utf-8\"><meta name=\"color-scheme\" content=\"light dark\">"
        "<meta name=\"viewport\" content=\"width=device-width\"><title>" +
            title +
            "</title><style>body{font:15px/1.5 sans-serif;max-width:36em;margin:4em auto;padding:0 1em;"
            "text-align:center;overflow-wrap:anywhere}h1{font-size:22px}img{max-width:100%}"
            "input,button{font:inherit;padding:4px 12px;margin:4px}</style><h1>" +
            title + "</h1>" + body,
        "text/html; charset=utf-8");
}

void askForPassword(Response& response, bool wasWrong) {
    answerWithPage(response, wasWrong ? 403 : 401, word("This link needs a password"),
                   "<form method=\"post\"><input type=\"password\" name=\"password\" required autofocus "
                   "aria-label=\"" +
                       word("Password") + "\"><button>" + word("Open") + "</button></form>" +
                       (wasWrong ? "<p role=\"alert\">" + word("That is not the password.") + "</p>" : ""));
}

void showFile(Response& response, const Item& item, const PublicLink& link, const HString& pass) {
    HString body;
    if (const auto picture = FileUtil::readTextFile(service().thumbnail(item.tipVersionId())))
        body += "<img alt=\"\" src=\"data:image/png;base64," + Base64::toBase64(*picture) + "\">";
    if (link.downloadEnabled)
        body += "<p><a href=\"/s/" + link.id + "/download" + (pass.empty() ? "" : "?pass=" + pass) + "\">" +
                word("Download") + "</a></p>";
    answerWithPage(response, 200, escaped(item.name), body);
}

/// Sends a file. A design with references is useless alone, so it is sent as an archive.
void sendFile(Response& response, const Item& item) {
    const bool isArchive =
        CloudFileUtility::isNativeFile(item.mimeType) && !service().references(item.tipVersionId()).empty();
    const TemporaryFile archive("v3z");
    const fs::path path = isArchive ? archive.path() : service().content(item.tipVersionId());
    std::map<HString, Item> shown;
    const bool isWhole = addReferences(item, shown) &&
                         (!isArchive || ExportedDistributedDesignFile(path).writeStored(item.id).isOk());
    // The temporary archive is deleted when this function returns, but the open file can still be read.
    const auto file = std::make_shared<std::ifstream>(path, std::ios::binary | std::ios::ate);
    // Visitors don't learn which component is missing, and why.
    if (!isWhole || !*file)
        return answerWithPage(response, 409, word("This file can't be downloaded now"));
    const HString name = item.name + "." + (isArchive ? "v3z" : item.extension);
    response.set_header("Content-Disposition", "attachment; filename*=UTF-8''" + Uri::urlencode(name));
    const auto size = std::size_t(file->tellg());
    if (size == 0)
        return response.set_content("", "application/octet-stream");
    response.set_content_provider(
        size, "application/octet-stream",
        [file](std::size_t offset, std::size_t length, httplib::DataSink& sink) {
            HString piece(std::min<std::size_t>(length, 1 << 20), 0);
            return file->seekg(std::streamoff(offset)).read(piece.data(), std::streamsize(piece.size())) &&
                   sink.write(piece.data(), piece.size());
        });
}

/// The servers for visitors: one for each port in the addresses of links. There are several if new links
/// needed another port because a different program used the first one.
class Site {
public:
    static Site& get() {
        static auto* site = new Site;
        return *site;
    }

    /// Starts the servers for the addresses of existing links.
    void resume() {
        const std::lock_guard lock(serversMutex_);
        std::istringstream ports(FileUtil::readTextFile(portsFile()).value_or(""));
        for (int port = 0; ports >> port;) {
            if (!listen(port))
                appLog(LogType::warning, "The public links at port " + std::to_string(port) +
                                             " don't work, since another program uses it");
        }
    }
    void stop() {
        const std::lock_guard lock(serversMutex_);
        servers_.clear();
    }

    /// Empty when no port could be opened and stored.
    HString addressOf(const PublicLink& link) {
        const std::lock_guard lock(serversMutex_);
        for (int tries = 0; servers_.empty() && tries < 20; ++tries) {
            // Lower than the ports that the system assigns automatically.
            const int port = QRandomGenerator::global()->bounded(20000, 32000);
            const HString known = FileUtil::readTextFile(portsFile()).value_or("");
            if (listen(port) &&
                FileUtil::writeFile(portsFile(), known + std::to_string(port) + "\n").isError())
                servers_.clear();
        }
        return servers_.empty()
                   ? HString()
                   : "http://127.0.0.1:" + std::to_string(servers_.front().first) + "/s/" + link.id;
    }

    /// Makes the present `Door::pass` invalid, so that everybody has to enter the password again.
    void forgetPass(const PublicLink& link) {
        const std::lock_guard lock(doorsMutex_);
        doors_.erase(link.id);
    }

private:
    static fs::path portsFile() { return PathInfo::userDataDirectory() / "service" / "link ports"; }

    bool listen(int port) {
        auto server = std::make_unique<GuardedServer>([](const Request& request, Response& response) {
            const bool isLink =
                request.path.starts_with("/s/") && !versionOf(request.path.substr(3, 32)).empty();
            if (!isLink)
                answerAsEnded(response);
            return isLink;
        });
        server->set_payload_max_length(4096);
        server->set_default_headers({{"Referrer-Policy", "no-referrer"},
                                     {"Cache-Control", "no-store"},
                                     {"X-Content-Type-Options", "nosniff"},
                                     {"Content-Security-Policy",
                                      "default-src 'none'; style-src 'unsafe-inline'; img-src data:; "
                                      "form-action 'self'; frame-ancestors 'none'"}});
        const auto serve = std::bind_front(&Site::visit, this);
        server->Get("/s/([0-9a-f]{32})(/download)?", serve).Post("/s/([0-9a-f]{32})(/download)?", serve);
        if (server->start(port) == 0)
            return false;
        servers_.emplace_back(port, std::move(server));
        return true;
    }

    static void answerAsEnded(Response& response) {
        answerWithPage(response, 404, word("This link does not work any more"));
    }

    /// The state of a link with a password.
    struct Door {
        /// Stands in the address of the download instead of the password.
        HString pass = newId();
        int wrongPasswords = 0;
        Clock::time_point closedUntil;
    };

    /// Returns the pass for a visitor who has it or enters the right password. After a few wrong passwords in
    /// a row, visitors without the pass have to wait, each time twice as long, up to about an hour.
    HString passFor(const PublicLink& link, const Request& request) {
        // Locked, so that only one password can be tried at a time.
        const std::lock_guard lock(doorsMutex_);
        Door& door = doors_[link.id];
        if (request.get_param_value("pass") == door.pass)
            return door.pass;
        if (request.method != "POST" || Clock::now() < door.closedUntil)
            return {};
        HString version;
        if (service().opensPublicLink(link.id, request.get_param_value("password"), version)) {
            door.wrongPasswords = 0;
            return door.pass;
        }
        constexpr int harmless = 5, mostDoublings = 6;
        if (const int more = ++door.wrongPasswords - harmless; more >= 0)
            door.closedUntil = Clock::now() + 1min * (1 << std::min(more, mostDoublings));
        return {};
    }

    bool isClosed(const PublicLink& link) {
        const std::lock_guard lock(doorsMutex_);
        return Clock::now() < doors_[link.id].closedUntil;
    }

    void visit(const Request& request, Response& response) {
        const LocalServiceActor owner(service().localUserId());
        const HString version = versionOf(request.matches[1]);
        const auto item = service().item(lineageOfVersion(version));
        const auto link = service().publicLink(version);
        if (!link || !item || !mayShare(*item) || isSwitchedOff(*item))
            return answerAsEnded(response);
        const HString pass = link->passwordProtected ? passFor(*link, request) : HString();
        if (link->passwordProtected && pass.empty() && isClosed(*link))
            answerWithPage(response, 429, word("Too many wrong passwords"),
                           "<p>" + word("Try again in a few minutes.") + "</p>");
        else if (link->passwordProtected && pass.empty())
            askForPassword(response, request.method == "POST");
        else if (!request.matches[2].matched)
            showFile(response, *item, *link, pass);
        else if (link->downloadEnabled)
            sendFile(response, *item);
        else
            answerWithPage(response, 403, word("Downloading is not allowed"));
    }

    std::mutex serversMutex_, doorsMutex_;
    std::vector<std::pair<int, std::unique_ptr<GuardedServer>>> servers_;
    /// By the ids of their links.
    std::map<HString, Door> doors_;
};

// ---- what the application asks

/// Refuses a request. Without `message`, pages show a text of their own for the code.
void refuse(Response& response, int status, const HString& code, const IString& message = {}) {
    const JSONNode json;
    json["code"] = code;
    json["message"] = message;
    response.status = status;
    response.set_content(json.stringify(), "application/json");
}

/// Whether the user can't share the design now, although he needs no further rights for that.
bool isGone(const DesignState& state) {
    return state.isMissing() && !state.isHelpedBy(DesignState::Remedy::requestAccess);
}

void refuseAsGone(Response& response, const IString& reasons) {
    refuse(response, 403, "MISSING",
           StringTable::getLocalizedString("LocalService", "ShareMissing", "This file can't be shared now.") +
               L" " + reasons);
}

/// Refuses to share a file, since the user can't reach some of the designs that it shows.
void refuseReferences(Response& response, const std::map<HString, Item>& all) {
    std::vector<DesignState> states;
    std::vector<IString> names;
    for (const auto& [id, item] : all) {
        states.push_back(DesignStates::inService(id));
        // The state has no name if the user may not see the design.
        names.push_back(states.back().name.empty() ? ToIString(item.name) : states.back().name);
    }
    names = distinctNames(states, names);
    IString reasons;
    for (std::size_t i = 0; const auto& [id, item] : all) {
        if (!isShareable(item) && isGone(states[i]))
            reasons += (reasons.empty() ? L"" : L" ") + names[i] + L": " + states[i].reason();
        ++i;
    }
    if (reasons.empty())
        return refuse(response, 403, "ERROR_NO_FULLACCESS");
    refuseAsGone(response, reasons);
}

/// Lists the components that are missing, with the reasons.
IString missingIn(const Item& item, std::set<HString>& seen) {
    IString list;
    for (const Reference& reference : service().references(item.tipVersionId())) {
        if (reference.kind == "DERIVED" || !seen.insert(reference.toItemId).second)
            continue;
        if (const DesignState state = DesignStates::inService(reference.toItemId); state.isMissing())
            list += L" " + ToIString(reference.name) + L": " + state.reason();
        else if (const auto component = service().item(reference.toItemId))
            list += missingIn(*component, seen);
    }
    return list;
}

/// Says why visitors can't download a file although its link allows that. Only the owner of the link learns
/// this. Empty if they can.
IString obstacleOf(const Item& item) {
    std::set seen{item.id};
    std::map<HString, Item> shown;
    const IString missing = Strings::trimmed(missingIn(item, seen));
    return !missing.empty() || addReferences(item, shown) ? missing : L"ERROR_NO_FULLACCESS";
}

/// Settings that are missing in the request stay unchanged.
Status save(PublicLink& link, const JSONNode& wanted) {
    if (Site::get().addressOf(link).empty())
        return StatusCode::makeError(StringTable::getLocalizedString(
            "LocalService", "NoPortForLinks", "This computer can't take visitors now. Try again later."));
    wanted["downloadEnabled"].get(link.downloadEnabled);
    wanted["passwordProtected"].get(link.passwordProtected);
    return service().savePublicLink(link, wanted["password"].asHString());
}

/// Answers with the file's link after the change: {"shared", "url", "downloadEnabled", "passwordProtected",
/// "obstacle"}.
void manage(const Request& request, Response& response) {
    if (const Status status = service().answer("shares"); status.isError())
        return refuse(response, 503, "UNAVAILABLE", status.toString());
    const JSONNode wanted(request.body);
    const HString lineage = lineageOfVersion(
        wanted["versionUrn"].asHString(Base64::decodeURLSafeBase64(request.get_param_value("versionUrn"))));
    const auto item = service().item(lineage);
    if (const DesignState state = DesignStates::inService(lineage); isGone(state))
        return refuseAsGone(response, state.reason());
    if (!item || !mayShare(*item))
        return refuse(response, 403, "MESSAGE_SHARING_NOT_AUTHORISED");
    if (isSwitchedOff(*item))
        return refuse(response, 403, "SHARING_DISABLED");

    auto link = service().publicLink(keyOf(*item));
    if (request.method == "POST" || wanted["downloadEnabled"].asBool()) {
        if (std::map<HString, Item> shown; !addReferences(*item, shown))
            return refuseReferences(response, shown);
        // The user has to agree that visitors get all configurations, since a download always contains them.
        if (item->subType == CloudFileUtility::ConfiguredDesignSubType &&
            !wanted["pimOptions"]["includePIM"].asBool())
            return refuse(response, 400, "PIM_REQUIRED");
        if (request.method == "POST")
            link = link.value_or(PublicLink{.versionId = keyOf(*item)});
    }
    if (link && request.method != "GET") {
        const Status status =
            request.method == "DELETE" ? service().removePublicLink(link->versionId) : save(*link, wanted);
        if (status.isError())
            return refuse(response, 400, "REFUSED", status.toString());
        Site::get().forgetPass(*link);
        const HString id = link->id;
        link = service().publicLink(keyOf(*item));
        remember(id, link);
    }
    const JSONNode json;
    json["shared"] = link.has_value();
    if (link) {
        json["url"] = Site::get().addressOf(*link);
        json["downloadEnabled"] = link->downloadEnabled;
        json["passwordProtected"] = link->passwordProtected;
        json["obstacle"] = link->downloadEnabled ? obstacleOf(*item) : IString();
    }
    response.set_content(json.stringify(), "application/json");
}

}  // namespace

void start(httplib::Server& service) {
    const HString path = "/shares/(?:api|v2/hubs/[-0-9a-z]*)/shares";
    service.Get(path, manage).Post(path, manage).Patch(path, manage).Delete(path, manage);
    applyDecisions();
    Site::get().resume();
    tellOfRaisedMembers();
}

void stop() {
    Site::get().stop();
}

}  // namespace Ks::PublicLinks
