#include "Platform/Data/Service/ServiceServer.h"

#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/VDPWrapper.h"
#include "Platform/Data/Service/DetailsPage.h"
#include "Platform/Data/Service/GuardedServer.h"
#include "Platform/Data/Service/HubDocuments.h"
#include "Platform/Data/Service/PublicLinks.h"
#include "Platform/Data/Service/ServiceRoute.h"
#include "Platform/Data/Service/TeamSite.h"
#include "Platform/Data/Service/Trash.h"

#include <QtCore/QRandomGenerator>
#include <QtCore/QRegularExpression>

namespace Ks {

using namespace Store;

namespace {

HString newKey() {
    std::array<quint32, 8> words{};
    QRandomGenerator::system()->fillRange(words.data(), qsizetype(words.size()));
    return QByteArray(reinterpret_cast<const char*>(words.data()), sizeof(words)).toHex().toStdString();
}

constexpr const char* cookieName = "veltra-key";
/// Pages may only run scripts of this server and only send requests to it.
constexpr const char* contentPolicy =
    "default-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; object-src 'none'; "
    "base-uri 'none'; form-action 'self'; frame-ancestors 'none'";

void answerJson(httplib::Response& response, const HString& json, int status = 200) {
    response.status = status;
    response.set_content(json, "application/json; charset=utf-8");
}

/// The answer has the reason as text for users.
void refuse(httplib::Response& response, const Status& status) {
    JSONNode reason;
    reason["errors"]["error"]["message"] = status.toString();
    answerJson(response, reason.stringify(), 400);
}

/// Answers with a page for the user's own browser. All its links get the pass, the key for such pages, so
/// that they can be opened too.
void answerWithDetails(const HString& pass, const httplib::Request& request, httplib::Response& response) {
    QString page = toQString(detailsPage(request.matches[1]));
    page.replace(QRegularExpression("(<a href=\"[^\"]*)"), "\\1?pass=" + toQString(pass));
    response.status = page.isEmpty() ? 404 : 200;
    if (page.isEmpty())
        page = toQString(missingDetailsPage(request.matches[1]));
    // With the usual "no-referrer", browsers send a form with the origin "null", which is refused.
    response.headers.erase("Referrer-Policy");
    response.set_header("Referrer-Policy", "same-origin");
    response.set_content(page.toStdString(), "text/html; charset=utf-8");
}

void restoreForPage(const httplib::Request& request, httplib::Response& response) {
    const Status status = restore(request.get_param_value("restore"));
    if (status.isError()) {
        response.status = 400;
        response.set_content(refusedDetailsPage(status.toString()), "text/html; charset=utf-8");
    } else {
        response.set_redirect(request.target, 303);
    }
}

/// Answers with the picture of a version. The last part of the address is the version's encoded URN.
void answerWithThumbnail(const httplib::Request& request, httplib::Response& response) {
    const LocalService& service = *LocalService::get();
    const HString version = Base64::decodeURLSafeBase64(request.matches[1].str());
    const auto item = service.item(lineageOfVersion(version));
    const bool maySee = item && service.role(item->folderId) != Role::none;
    const auto picture = maySee ? FileUtil::readTextFile(service.thumbnail(version)) : std::nullopt;
    response.status = picture ? 200 : 404;
    response.set_content(picture.value_or(""), "image/png");
}

/// The guide's panel requests this only to find out whether its page can be loaded. It ignores the version.
void answerGuideVersion(const httplib::Request&, httplib::Response& response) {
    const bool answers = LocalService::get()->answer("guide").isOk();
    answerJson(response, answers ? R"({"version":"2.0.0"})" : "{}", answers ? 200 : 503);
}

/// Finds or deletes the data that the guide stores about a user.
void answerWithProfile(const httplib::Request& request, httplib::Response& response) {
    if (LocalService::get()->answer("profile").isError())
        return answerJson(response, "{}", 503);
    const auto file = VDPWrapper::profileFile(JSONNode(request.body)["filter"]["user_id"].asIString());
    JSONNode answer;
    std::error_code error;
    if (request.matches[1] == "deleteMany")
        answer["deletedCount"] = int(std::filesystem::remove(file, error));
    else
        answer["documents"] = JSONNode("[" + FileUtil::readTextFile(file).value_or("") + "]");
    answerJson(response, answer.stringify(), error ? 500 : 200);
}

/// Whether a page is shown in the user's own browser. Its address then has the pass, and no cookie is used.
bool isForOwnBrowser(const HString& path) {
    return path.starts_with(detailsPath) || TeamSite::isAccountPage(path);
}

void addRoute(httplib::Server& server, const ServiceRoute& route) {
    const auto serve = [&route](const httplib::Request& request, httplib::Response& response) {
        const HTTPResponse answer =
            route.handler(request.matches.size() > 1 ? request.matches[1] : HString(), request.body);
        answerJson(response, answer.getData(), answer.getCode());
    };
    if (route.method == HTTPRequest::Method::get)
        server.Get(route.pattern, serve);
    else if (route.method == HTTPRequest::Method::put)
        server.Put(route.pattern, serve);
    else
        server.Post(route.pattern, serve);
}

bool carriesOwnKey(const HString& path) {
    return std::ranges::any_of(ServiceRoute::all(),
                               [&](const ServiceRoute* route) { return route->pass && route->pass(path); });
}

}  // namespace

std::vector<const ServiceRoute*>& ServiceRoute::all() {
    static auto& routes = *new std::vector<const ServiceRoute*>;
    return routes;
}

struct ServiceServer::Data {
    void start();
    void addHubs();
    bool admit(const httplib::Request& request, httplib::Response& response);
    bool hasKey(const httplib::Request& request) const;

    mutable std::mutex mutex;
    std::unique_ptr<GuardedServer> server;
    HString address;
    const HString key = newKey();
    /// Opens only the pages for details and accounts. They are shown in the user's own browser, which would
    /// send a cookie to every port of this machine, so their addresses have the pass.
    const HString pass = newKey();
    /// Keys of signed addresses that were not used yet, each with whether it is for the user's own browser.
    std::set<std::pair<HString, bool>> oneTimeKeys;
};

ServiceServer::ServiceServer() : data_(new Data) {
    HTTPClient::authorizer([this](const HString& url) { return authorization(url); });
}

ServiceServer* ServiceServer::get() {
    static auto* instance = new ServiceServer;
    return instance;
}

HString ServiceServer::address() {
    const std::lock_guard lock(data_->mutex);
    if (!data_->server)
        data_->start();
    return data_->address;
}

HString ServiceServer::authorization(const HString& url) const {
    const std::lock_guard lock(data_->mutex);
    return !data_->address.empty() && url.starts_with(data_->address + "/") ? "Bearer " + data_->key
                                                                            : HString();
}

HString ServiceServer::signedAddress(const HString& wanted) {
    // This server has the pages for details and accounts of all hubs, so their public addresses are replaced
    // by local ones.
    const QUrl url(toQString(wanted));
    const bool isOnHub = url.host().endsWith(".varn.local") && url.path().startsWith(detailsPath);
    const HString onSite = TeamSite::isOwn(wanted) ? TeamSite::localPath(wanted) : HString();
    const HString address = isOnHub ? this->address() + url.path(QUrl::FullyEncoded).toStdString()
                            : TeamSite::isAccountPage(onSite) ? this->address() + onSite
                                                              : wanted;
    if (authorization(address).empty())
        return address;
    const std::lock_guard lock(data_->mutex);
    const HString key = newKey();
    data_->oneTimeKeys.emplace(key, isForOwnBrowser(QUrl(toQString(address)).path().toStdString()));
    return address + (address.find('?') == HString::npos ? "?" : "&") + "key=" + key;
}

void ServiceServer::stop() {
    std::unique_lock lock(data_->mutex);
    auto server = std::move(data_->server);
    data_->address.clear();
    // Unlocked, since the server waits for running requests, which need the lock.
    lock.unlock();
    server.reset();
    PublicLinks::stop();
}

void ServiceServer::Data::start() {
    server = std::make_unique<GuardedServer>(std::bind_front(&Data::admit, this));
    server->set_default_headers({{"Referrer-Policy", "no-referrer"},
                                 {"X-Content-Type-Options", "nosniff"},
                                 {"Content-Security-Policy", contentPolicy}});
    server->set_mount_point("/pages", (PathInfo::coreAddInDirectory() / "Korvane" / "Pages").string());
    server->set_file_extension_and_mimetype_mapping("mjs", "text/javascript");
    addHubs();
    for (const ServiceRoute* route : ServiceRoute::all())
        addRoute(*server, *route);
    server->Get("/viewingservice/v1/thumbnails/([-_0-9A-Za-z]+)", answerWithThumbnail);
    server->Get("/pages/guide/version", answerGuideVersion);
    server->Post("/endpoint/data/v1/action/(find|deleteMany)", answerWithProfile);
    TeamSite::addPages(*server);
    PublicLinks::start(*server);
    server->Get(detailsPath + HString("(.+)"), std::bind_front(answerWithDetails, pass));
    server->Post(detailsPath + HString("(.+)"), restoreForPage);
    const int port = server->start();
    if (port <= 0) {
        appLog(LogType::error, L"ServiceServer: no port is free");
        server.reset();
        return;
    }
    address = "http://127.0.0.1:" + std::to_string(port);
    CloudOptionGroup::get()->homePageURL(ToIString(address));
}

bool ServiceServer::Data::hasKey(const httplib::Request& request) const {
    if (request.get_header_value("Authorization") == "Bearer " + key)
        return true;
    for (const QByteArray& cookie :
         QByteArray::fromStdString(request.get_header_value("Cookie")).split(';')) {
        if (cookie.trimmed().toStdString() == cookieName + HString("=") + key)
            return true;
    }
    return false;
}

/// Returns whether a request is admitted. Otherwise it is answered with a refusal or, for a signed address,
/// with a redirection.
bool ServiceServer::Data::admit(const httplib::Request& request, httplib::Response& response) {
    const std::lock_guard lock(mutex);
    const HString origin = request.get_header_value("Origin");
    if ("http://" + request.get_header_value("Host") != address || (!origin.empty() && origin != address)) {
        response.status = 403;
        return false;
    }
    const bool forDetails = isForOwnBrowser(request.path);
    if (hasKey(request) || carriesOwnKey(request.path) ||
        (forDetails && request.get_param_value("pass") == pass))
        return true;
    if (oneTimeKeys.erase({request.get_param_value("key"), forDetails}) == 0) {
        response.status = 401;
        return false;
    }
    // From now on the browser uses the pass or a cookie, and the address no longer has the key.
    QUrl clean(QString::fromStdString(address + request.target), QUrl::TolerantMode);
    QUrlQuery query(clean);
    query.removeQueryItem("key");
    if (forDetails)
        query.addQueryItem("pass", toQString(pass));
    else
        response.set_header("Set-Cookie",
                            cookieName + HString("=") + key + "; Path=/; HttpOnly; SameSite=Strict");
    clean.setQuery(query.isEmpty() ? QString() : query.toString(QUrl::FullyEncoded));
    response.set_redirect(clean.toEncoded().toStdString());
    return false;
}

void ServiceServer::Data::addHubs() {
    const auto answer = [](auto&& work) {
        return [work](const httplib::Request& request, httplib::Response& response) {
            // Text commands can let these requests fail too.
            const Status status = LocalService::get()->answer("hubs");
            if (status.matchingError("CB_NONSENSE"))
                return answerJson(response, "<html>");
            if (status.isError())
                return answerJson(response, "{}", 503);
            work(request, response);
        };
    };
    const LocalService& service = *LocalService::get();
    // The same requests can be sent to the service itself, below "/api", and through its gateway, below
    // "/login/v2". The address of the gateway is a setting; see `VeltraTeamManager::gatewayAddress`.
    for (const auto& [prefix, gateway] : {std::pair<HString, bool>{"/api", false}, {"/login/v2", true}}) {
        const auto hubs = answer([&service, gateway = gateway](const auto&, auto& response) {
            answerJson(response, hubsDocument(service, gateway));
        });
        for (const char* list : {"/hubs", "/sites"}) {
            server->Get(prefix + list, hubs);
            server->Post(prefix + list, answer([](const auto& request, auto& response) {
                             Hub hub;
                             const Status status = createHub(JSONNode(request.body), hub);
                             status.isError() ? refuse(response, status)
                                              : answerJson(response, createdHubDocument(hub), 201);
                         }));
        }
        server->Post(prefix + "/invitations/([0-9a-f]+)", answer([](const auto& request, auto& response) {
                         auto* service = LocalService::get();
                         const HString id = request.matches[1];
                         const auto all = service->invitations();
                         const auto invitation = std::find_if(
                             all.begin(), all.end(), [&id](const Invitation& each) { return each.id == id; });
                         const Status status = service->answerInvitation(id, true);
                         const auto hub =
                             invitation != all.end() ? service->hub(invitation->hubId) : std::nullopt;
                         status.isError() || !hub ? refuse(response, status)
                                                  : answerJson(response, createdHubDocument(*hub));
                     }));
        server->Get(prefix + "/hubs/recommendations",
                    answer([&service, gateway = gateway](const auto&, auto& response) {
                        answerJson(response, invitationsDocument(service, gateway));
                    }));
    }
}

}  // namespace Ks
