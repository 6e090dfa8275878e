/*
 * Serves web pages about the user's account, hubs, storage and team members, and the JSON requests
 * by which projects of a personal hub are moved to a team. `addPages` binds paths to handlers. The
 * account pages are put together here as HTML, while the team picker is read from a file. Nothing
 * is kept between requests: each one asks the service again. The address functions at the end
 * translate between the public form of an address and the path that these handlers are bound to.
 */
#include "Platform/Data/Service/TeamSite.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Service/HubDocuments.h"
#include "Platform/Data/Service/ProjectTransfers.h"
#include "Platform/Data/Service/Retirement.h"
#include "Platform/Data/Service/ServiceServer.h"

#include <QtCore/QDateTime>
#include <QtCore/QLocale>
#include <QtCore/QRegularExpression>

#include <httplib.h>

namespace Ks::TeamSite {

using namespace Store;
using httplib::Request;
using httplib::Response;

namespace {

constexpr char html[] = "text/html; charset=utf-8";
// Group 1 is the name of the site and group 2 the page: "/site/acme/profile" gives "acme" and
// "profile". `showAccountPage` reads both groups by number, so a new group before them would shift
// them. The route and `isAccountPage` share this pattern and so agree on what an account page is.
constexpr char accountPaths[] = "/site/([a-z0-9-]+)/(account|profile|cep/|g/admin/manage/hub)";

LocalService& service() {
    return *LocalService::get();
}

// ---- pages for the user's own browser

HString element(const HString& tag, const HString& content) {
    // The content is inserted as it is, so it must be HTML already. Plain text has to go through
    // `text`, which escapes it.
    return "<" + tag + ">" + content + "</" + tag + ">";
}

HString text(const HString& tag, const HString& plain) {
    return element(tag, toQString(plain).toHtmlEscaped().toStdString());
}

// The key is made from the English text, such as "Account Name" for "Name". Rewording the English
// text therefore also changes the key under which translations are found.
HString word(const HString& english) {
    return ToHString(StringTable::getLocalizedString("LocalService", "Account " + english, english));
}

using Rows = std::vector<std::vector<HString>>;

HString section(const HString& title, const Rows& rows) {
    HString table;
    for (const auto& cells : rows) {
        HString row;
        // The first cell becomes the row's heading, since `row` is still empty then. Even an empty
        // cell adds its tags, so the second one is always an ordinary cell.
        for (const HString& cell : cells)
            row += text(row.empty() ? "th" : "td", cell);
        table += element("tr", row);
    }
    return text("h2", title) + element("table", table);
}

// The role's number is the index, so the names must stay in the order of the `Role` enumeration,
// and a new role needs a name here.
HString nameOf(Role role) {
    static constexpr const char* names[] = {"None", "Reader", "Viewer", "Editor", "Administrator"};
    return word(names[int(role)]);
}

HString dateOf(Time time) {
    return QLocale::system()
        .toString(QDateTime::fromMSecsSinceEpoch(time).date(), QLocale::ShortFormat)
        .toStdString();
}

// Counts all versions of each item, not just the newest, through all subfolders. An item with
// versions of 2 MB and 3 MB adds 5 MB.
std::int64_t bytesIn(const HString& folderId) {
    std::int64_t bytes = 0;
    for (const Item& item : service().items(folderId)) {
        for (const Version& version : service().versions(item.id))
            bytes += version.size;
    }
    for (const Folder& folder : service().folders(folderId))
        bytes += bytesIn(folder.id);
    return bytes;
}

HString account(const User& user) {
    Rows hubs;
    for (const Hub& hub : service().hubs()) {
        const auto retirement = retirementOf(hub.id);
        hubs.push_back({hub.name, word(hub.isPersonal() ? "Personal hub" : "Team"),
                        nameOf(service().role(hub.id)),
                        retirement ? word("Retires on") + " " + dateOf(retirement->date) : HString()});
    }
    return section(word("Sign-in"), {{word("Name"), user.name()}, {word("E-mail"), user.email}}) +
           section(word("Teams"), hubs);
}

HString profile(const User& user) {
    Rows projects;
    for (const Hub& hub : service().hubs()) {
        for (const Project& project : service().projects(hub.id))
            projects.push_back({project.name, hub.name, nameOf(service().role(project.id))});
    }
    return section(user.name(), {{word("First name"), user.firstName},
                                 {word("Last name"), user.lastName},
                                 {word("E-mail"), user.email}}) +
           section(word("Projects"), projects);
}

HString usage() {
    HString sections;
    for (const Hub& hub : service().hubs()) {
        Rows projects;
        for (const Project& project : service().projects(hub.id))
            projects.push_back(
                {project.name, QLocale().formattedDataSize(bytesIn(project.rootFolderId)).toStdString()});
        sections += section(hub.name, projects);
    }
    return sections;
}

// The result is empty both for an unknown hub and for a user who doesn't administer it.
// `showAccountPage` answers 404 to either, so the two can't be told apart.
HString administration(const HString& hubId) {
    const auto hub = service().hub(hubId);
    if (!hub || service().role(hubId) != Role::administrator)
        return {};
    Rows members;
    for (const Member& member : service().members(hubId)) {
        // A member without a user record still gets a row, with an empty name and address but with
        // the role.
        const User user = service().user(member.userId).value_or(User());
        members.push_back({user.name(), user.email, nameOf(member.role)});
    }
    return section(hub->name, {{word("Status"), hub->status}, {word("Created"), dateOf(hub->created)}}) +
           section(word("Members"), members);
}

void showAccountPage(const Request& request, Response& response) {
    const auto user = service().user(service().currentUserId());
    const HString page = request.matches[2];
    using Page = std::pair<const char*, HString>;
    // Only the chosen page is built. The last case needs no test, since the route lets no other
    // page through. Without a user the body stays empty and leads to 404, as does the usage page
    // when there are no hubs.
    const auto [title, body] = !user               ? Page()
                               : page == "account" ? Page("Varnholt Account", account(*user))
                               : page == "profile" ? Page("My Profile", profile(*user))
                               : page == "cep/"
                                   ? Page("Cloud Usage", usage())
                                   : Page("Team Administration", administration(request.matches[1]));
    if (body.empty()) {
        response.status = 404;
        return;
    }
    response.set_content(
        "<!doctype html><meta charset=\"utf-8\"><meta name=\"color-scheme\" content=\"light dark\">" +
            text("title", word(title)) +
            element("style",
                    "body{font:14px/1.5 sans-serif;max-width:48em;margin:2em auto;padding:0 1em}"
                    "table{width:100%;border-collapse:collapse}th{width:35%}"
                    "th,td{padding:6px 8px;text-align:left;border-bottom:1px solid GrayText}") +
            text("h1", word(title)) + body,
        html);
}

// ---- the team picker

void showTeamPicker(const Request&, Response& response) {
    response.set_content(
        FileUtil::readTextFile(PathInfo::coreAddInDirectory() / "Korvane/Pages/team-picker/index.html")
            .value_or(""),
        html);
}

// Success is wrapped as "success" with a "body" and sent with 200. Every error gets 400, so only
// its message tells the client what went wrong.
void answer(Response& response, const Status& status, const JSONNode& body = JSONNode()) {
    const JSONNode document;
    if (status.isOk())
        document["success"]["body"] = body;
    else
        document["errors"]["error"]["message"] = status.toString();
    response.status = status.isOk() ? 200 : 400;
    response.set_content(document.stringify(), "application/json; charset=utf-8");
}

JSONNode entry(const HString& id, const HString& name) {
    const JSONNode json;
    json["id"] = id;
    json["name"] = name;
    return json;
}

/// The projects of the personal hub, the teams that they can be moved to, and the day when the hub ends.
void describeChoices(const Request&, Response& response) {
    const JSONNode body;
    body["teams"].makeEmptyArray();
    body["projects"].makeEmptyArray();
    for (const Hub& hub : service().hubs()) {
        // A team is offered only if it is active and the user is at least an editor there. The
        // comparison relies on `Role` rising from fewer rights to more.
        if (!hub.isPersonal()) {
            if (hub.status == "Active" && service().role(hub.id) >= Role::editor)
                body["teams"].push_back(entry(hub.id, hub.name));
            continue;
        }
        for (const Project& project : transferableProjects(hub.id))
            body["projects"].push_back(entry(
                project.id, project.archived ? project.name + " (" + word("archived") + ")" : project.name));
        // "retirementDate" is absent if no personal hub is due to end.
        if (const auto retirement = retirementOf(hub.id))
            body["retirementDate"] = retirement->date;
    }
    answer(response, {}, body);
}

// Transfers start one by one, and the first refusal ends the loop. If B is refused among A, B and
// C, then A has started, C isn't tried, and the answer is 400 with the message for B.
void startTransfers(const Request& request, Response& response) {
    const JSONNode wanted(request.body);
    for (const JSONRef& project : wanted["projects"].children()) {
        Job job;
        if (const Status status = startTransfer(project.asHString(), wanted["hubId"].asHString(), job);
            status.isError())
            return answer(response, status);
    }
    answer(response, {});
}

void postpone(const Request&, Response& response) {
    Status status;
    for (const Hub& hub : service().hubs()) {
        if (retirementOf(hub.id))
            status += postponeRetirement(hub.id);
    }
    answer(response, status);
}

/// While text commands let the service fail, these pages answer with the chosen HTTP code, or with 503 if
/// there is none.
httplib::Server::Handler unlessDown(const char* operation, httplib::Server::Handler handler) {
    // The lambda copies the pointer `operation`, not its characters, so the text must live as long
    // as the server; the literals in `addPages` do. The service is asked at each request, so a
    // changed setting applies at once. A chosen code of 404 is passed on, while 0 or 200 becomes
    // 503.
    return [=](const Request& request, Response& response) {
        if (service().answer(operation).isOk())
            return handler(request, response);
        const int code = service().answerCode(operation);
        response.status = code >= 400 ? code : 503;
    };
}

}  // namespace

// `domain` starts with a dot, so neither "varn.local" itself nor "myvarn.local" counts. User
// information and a port are refused, even the usual port if it is written out, since `localPath`
// would drop them silently.
bool isOwn(const HString& address) {
    const QUrl url(toQString(address));
    return url.scheme() == "https" && url.host().endsWith(domain) && url.userInfo().isEmpty() &&
           url.port() < 0;
}

// Call this only if `isOwn` holds, since the end of the host is cut off unchecked. The host
// "teams.varn.local" with "/teampicker?x=1#top" becomes "/site/teams/teampicker?x=1". The fragment
// is left out because browsers don't send it to servers.
HString localPath(const HString& address) {
    const QUrl url(toQString(address));
    const QString name = url.host().chopped(qsizetype(std::strlen(domain)));
    const auto rest = QUrl::FullyEncoded | QUrl::RemoveScheme | QUrl::RemoveAuthority | QUrl::RemoveFragment;
    return ("/site/" + name + url.toString(rest)).toStdString();
}

// Reverses `localPath`. Group 2 is everything from the first slash, question mark or hash sign
// after the name, and is empty if nothing follows. An address for which `ServiceServer` has no
// authorization belongs to another server and is returned as it came.
HString publicAddress(const HString& address) {
    static const QRegularExpression local("^http://[^/]+/site/([a-z0-9.-]+)([/?#].*)?$");
    const auto match = local.match(toQString(address));
    if (!match.hasMatch() || ServiceServer::get()->authorization(address).empty())
        return address;
    return ("https://" + match.captured(1) + domain + match.captured(2)).toStdString();
}

// The whole text must match, so a path that still has its query, such as "/site/acme/account?x=1",
// is no account page here.
bool isAccountPage(const HString& path) {
    static const QRegularExpression pages(QRegularExpression::anchoredPattern(QString(accountPaths)));
    return pages.match(toQString(path)).hasMatch();
}

// The account pages aren't wrapped in `unlessDown`, so they keep working while the other routes
// are made to fail. The choices and the postponement share the operation "hubs" and fail together.
void addPages(httplib::Server& server) {
    server.Get(accountPaths, showAccountPage);
    // The team picker is also at each hub's own address, where invitations lead, and at "/g/…" below it,
    // which the picker opens when the user has joined the team.
    server.Get("/site/teams/teampicker(/retirement)?|/site/[a-z0-9-]+(/g/(all_projects)?)?",
               unlessDown("teamPicker", showTeamPicker));
    server.Get("/login/v2/onboarding", unlessDown("hubs", describeChoices));
    server.Post("/login/v2/onboarding/transfers", unlessDown("moveProject", startTransfers));
    server.Post("/login/v2/onboarding/postpone", unlessDown("hubs", postpone));
}

}  // namespace Ks::TeamSite
