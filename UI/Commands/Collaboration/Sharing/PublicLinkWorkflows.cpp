/*
 * Lets a web page read, create, change and expire public links through the share service.
 * RegisterWorkFlows registers one workflow for each entry of the operations table, and each call
 * from the page creates a PublicLinkWorkflow for its entry. That object checks the address, adds
 * options for configured designs, queues the HTTP request and reports the call to analytics. The
 * answer arrives later in finish, which ends the workflow with either the JSON or an error text.
 */
#include "UI/Commands/Collaboration/Sharing/PublicLinkWorkflows.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Http.h"
#include "Platform/Base/Uri.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/VeltraTeamManager.h"
#include "Platform/Data/Service/ServiceServer.h"

#include <QtCore/QUrlQuery>

namespace Ku {

using Ks::HString;
using Ks::JSONNode;
using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::File;
using Ks::CloudBrowser::Workflow;
using Method = Ks::HTTPRequest::Method;

namespace {

// Ties the workflow name that the page uses to the operation name given with the request and to
// the HTTP method. The method also decides whether a body is sent: post and patch have one, get
// and remove don't.
struct Operation {
    const char* workflow;
    const char* name;
    Method method;
};

// Must keep static storage, since the registered factories and the running workflows hold
// references to these entries.
constexpr Operation operations[] = {{"getPublicLinkStatus", "GetPublicLinkStatus", Method::get},
                                    {"createPublicLink", "CreatePublicLink", Method::post},
                                    {"expirePublicLink", "ExpirePublicLink", Method::remove},
                                    {"updatePublicLink", "UpdatePublicLink", Method::patch}};

// True if the file refers to at least one configuration. References whose file can't be found
// count as no.
bool hasConfigurationLink(const File& file) {
    return std::ranges::any_of(file.relationships(), [](const Ks::Store::Reference& reference) {
        const auto used = Browser::get()->getFileById(reference.toItemId);
        return used && used->subType() == Ks::CloudFileUtility::ConfigurationSubType;
    });
}

/// Returns the options that a request to the share service must contain for a design that is configured or
/// uses a configuration; nothing for other designs.
std::optional<JSONNode> pimOptions(const File* file) {
    // An unknown file is treated like a plain design, so its request goes out without these
    // options.
    if (!file ||
        (file->subType() != Ks::CloudFileUtility::ConfiguredDesignSubType && !hasConfigurationLink(*file)))
        return {};
    const JSONNode options;
    options["includePIM"] = true;
    options["collectionId"] = Browser::get()->currentHubId();
    // Sets both options to true in one chained assignment; without the flag neither is present.
    if (Ks::Utility::isConfigurationsExportConfigurableAssemblyEnabled())
        options["delegateDesignDec"] = options["includeNestedPIM"] = true;
    return options;
}

/// Sends one request to the share service. The page gets the answer or the reason of the refusal.
class PublicLinkWorkflow : public Workflow {
public:
    PublicLinkWorkflow(const Operation& operation, const Arguments& arguments)
        : Workflow(operation.workflow, arguments), operation_(operation) {}

    // Returns false without sending anything if the address or the body isn't acceptable. After a
    // true result, the page hears from finish.
    bool onExecute(bool& asynchronous) override {
        HString url = args()["url"].asHString();
        const JSONNode payload(args()["payload"]);
        const bool hasBody = operation_.method == Method::post || operation_.method == Method::patch;
        // The request contains the user's authorization, so the page may not send it to other addresses.
        if (url.substr(0, url.find('?')) != createShareAPIURL(Browser::get()->currentHubId()) ||
            (hasBody && !payload.isObject()))
            return false;
        const QString inQuery = QUrlQuery(QUrl(Ks::toQString(url))).queryItemValue("versionUrn");
        // The version comes from the payload if it is named there, otherwise from the query, where
        // it is Base64 encoded. The file may be missing from the cache; the request is still sent,
        // but without configuration options.
        const auto file = Browser::get()->getCachedFileById(Ks::Store::lineageOfVersion(
            payload["versionUrn"].asHString(Ks::Base64::decodeURLSafeBase64(inQuery.toStdString()))));
        const auto options = pimOptions(file.get());
        // Requests with a body carry the options as JSON, and get carries them encoded in the
        // query. Expiring a link needs neither, so the options are dropped there.
        if (options && hasBody)
            payload["pimOptions"] = *options;
        else if (options && operation_.method == Method::get)
            url += "&pimOptions=" + Ks::Uri::urlencode(Ks::Base64::toBase64(options->stringify()));
        asynchronous = true;
        send(url, hasBody ? payload.stringify() : HString());
        // Runs as soon as the request is queued, so it counts attempts, including those that the
        // service refuses later.
        sendPublicLinkAnalytics(file.get(), payload);
        return true;
    }

private:
    void send(const HString& url, const HString& body) {
        Ks::HTTPRequest request;
        request.setURL(url);
        request.setAuthType(Ks::HTTPRequest::AuthType::user);
        request.setHeader("Content-Type", "application/json");
        request.setHeader("Accept", "application/json");
        request.setMethod(operation_.method);
        request.setData(body);
        request.setOperationInfo(operation_.name);
        if (operation_.method == Method::post)
            request.reqInfo(std::make_shared<Ks::NWReqInfo>(operation_.name));
        // The captured shared pointer keeps this workflow alive until the answer arrives; the
        // callback uses this and would otherwise risk a destroyed object.
        request.setCallback(
            [this, alive = shared_from_this()](const Ks::HTTPResponse& response) { finish(response); });
        Ks::HTTPClient().queueRequest(request);
    }

    void finish(const Ks::HTTPResponse& response) {
        Ks::Status status;
        JSONNode json;
        // Both steps must succeed, so an answer whose body can't be read as JSON also ends as an
        // error. Either step can leave its reason in status, which serves as the last fallback
        // below.
        if (Ks::HTTPUtils::checkResponse(status, response) &&
            Ks::HTTPUtils::extractJSON(status, response, json))
            return done(json);
        const JSONNode refusal(response.getData());
        const HString message = refusal["message"].asHString();
        // Prefers the service's message, then its code, then the status text. A refusal with only
        // a code of "Expired" shows "Expired".
        error(message.empty() ? refusal["code"].asHString(Ks::ToHString(status.toString())) : message);
    }

    void sendPublicLinkAnalytics(const File* file, const JSONNode& payload) const {
        Ks::Analytics::Report report(Ks::ToIString(name()), L"Cloud");
        report.addAttribute(L"CallType", L"Async");
        // Without a cached file the community type is reported as empty, not left out.
        const auto project = file ? file->group() : nullptr;
        report.addAttribute(L"CommunityType", Ks::ToIString(project ? project->type() : HString()));
        if (const auto hub = Browser::get()->currentTenant())
            report.addAttribute(L"UserRole", Ks::ToIString(hub->role()));
        if (operation_.method == Method::patch) {
            const auto flag = [&](const char* name) {
                return payload[name] ? payload[name].toIString() : L"";
            };
            report.addAttribute(L"DownloadEnabled", flag("downloadEnabled"));
            report.addAttribute(L"PasswordProtected", flag("passwordProtected"));
        }
        Ks::Analytics::trackEvent(report);
    }

    const Operation& operation_;
};

}  // namespace

// Also defines which address onExecute accepts, so a change here must match the address that the
// page uses. The hub matters only with the gateway. The gateway address must end with a slash,
// since none is added to it here.
HString createShareAPIURL(const HString& hubId) {
    const HString service = Ks::ServiceServer::get()->address() + "/";
    if (!Ks::Utility::isVeltraTeamGatewayAPIsEnabled())
        return service + "shares/api/shares";
    return Ks::VeltraTeamManager::gatewayAddress() + "shares/v2/hubs/" + hubId + "/shares";
}

void RegisterWorkFlows() {
    for (const Operation& operation : operations) {
        // The captured reference refers to the table entry, not to the loop variable, so it stays
        // valid after the loop.
        const auto make = [&operation](const HString&, const Workflow::Arguments& arguments) {
            return std::make_shared<PublicLinkWorkflow>(operation, arguments);
        };
        Ks::CloudBrowser::Aggregator::get()->registerWorkflow(operation.workflow,
                                                              {make, Workflow::translateArgs});
    }
}

}  // namespace Ku
