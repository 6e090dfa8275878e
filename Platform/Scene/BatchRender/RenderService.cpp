/*
 * Answers the requests of the render service below "/raas" and finds the scenes for its jobs. A
 * client creates a gallery for a version, asks for an upload address, sends the scene there and
 * reports it as complete, which files the scene under the gallery's number. It can then submit a
 * job to `BatchRenderManager` and fetch the image. When the job's turn comes, `loadScene` takes
 * the uploaded scene if it is still current, and otherwise builds one from the stored design. The
 * mutex guards the list of galleries and the unused upload keys.
 */
#include "Platform/Scene/BatchRender/RenderService.h"

#include "Platform/Base/Base64.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/StoredDesign.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/ServiceRoute.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "Platform/Scene/BatchRender/BatchRenderManager.h"

#include <QtCore/QDateTime>
#include <QtCore/QFileInfo>
#include <QtCore/QRegularExpression>

#include <set>

namespace Ks::BatchRender::RenderService {

namespace fs = std::filesystem;

namespace {

using enum HTTPRequest::Method;

const HString root = "/raas", storage = root + "/storage/";

/// Guards the list of sources and the keys.
std::mutex mutex;
/// The keys in the upload addresses that callers have requested and not used yet.
std::set<HString> uploadKeys;

fs::path folder() {
    return FileUtil::makePrivateFolder(BatchRenderManager::folder() / "Service");
}

/// The versions that have a gallery, by their URNs: {"<URN>": {"design": "<lineage>", "id": 1}}. The id is
/// the number of the version's uploaded scene.
JSONNode sources() {
    const JSONNode known = readJSONFile(folder() / "sources.json");
    return known.isObject() ? known : JSONNode();
}

fs::path sceneOf(int source) {
    return folder() / (std::to_string(source) + ".spd");
}

// Adds the outcome to `json` itself, so a handler passes a fresh object with its own results.
HTTPResponse answer(const Status& status, const JSONNode& json = JSONNode()) {
    json["Success"] = status.isOk();
    if (status.isError())
        json["Error"] = status.toString();
    return {status.isOk() ? 200 : 400, json.stringify()};
}

/// Whether the uploaded scene of an assembly may show other components than this version. The newest version
/// shows the newest components, so a component may have been saved since. An earlier version shows those with
/// which it was saved, but its scene may be from the time when it was the newest.
bool isOutdated(const fs::path& scene, const HString& versionUrn) {
    const LocalService& service = *LocalService::get();
    const auto componentIn = [&](const Store::Reference& reference) {
        return reference.kind == "XREF" ? service.item(reference.toItemId) : std::nullopt;
    };
    // One known component is enough here, without a look at any dates. An earlier version without
    // components can still use its upload.
    if (EarlierVersions::isEarlier(versionUrn))
        return std::ranges::any_of(service.references(versionUrn), [&](const Store::Reference& reference) {
            return componentIn(reference).has_value();
        });
    const auto uploaded = QFileInfo(scene).lastModified().toMSecsSinceEpoch();
    // Follows the components down through their newest versions. If A contains B and B contains C,
    // saving C after the upload makes A's scene outdated even when B is unchanged. `seen` keeps
    // shared components from being visited twice and ends cycles.
    std::set<HString> seen;
    std::vector<HString> versions{versionUrn};
    while (!versions.empty()) {
        const auto references = service.references(versions.back());
        versions.pop_back();
        for (const Store::Reference& reference : references) {
            const auto item = componentIn(reference);
            if (!item || !seen.insert(item->id).second)
                continue;
            if (item->modified > uploaded)
                return true;
            versions.push_back(item->tipVersionId());
        }
    }
    return false;
}

Status refusal(const wchar_t* reason) {
    return StatusCode::makeError(reason);
}

Status checkVersion(const HString& urn) {
    return LocalService::get()->version(urn) && !MissingXRefUtil::whyMissing(urn)
               ? Status()
               : refusal(
                     L"The render service does not have this version of the design. Save it and try again.");
}

HTTPResponse createGallery(const HString&, const HString& body) {
    const JSONNode request(body);
    const HString design = request["designid"].asHString(request["designId"].asHString());
    const HString version = request["urn"].asHString();
    if (const Status status = checkVersion(version); status.isError())
        return answer(status);
    const std::lock_guard lock(mutex);
    const JSONNode known = sources(), result;
    Status status;
    if (!known.exists(version)) {
        // Must be found out before the version is added, since it would then count itself.
        const bool isFirst = std::ranges::none_of(
            known.children(), [&](const JSONRef& source) { return source["design"].asHString() == design; });
        known[version]["design"] = design;
        // The line above has already added the entry, so the size includes it: the first gallery
        // gets 1, the third gets 3. A version that is already known keeps its number.
        known[version]["id"] = int(known.size());
        status = FileUtil::writeFile(folder() / "sources.json", known.stringify());
        if (BatchRenderGalleryCreatedEvent event(design); isFirst && status.isOk())
            BatchRenderEventSource::get()->fireGalleryCreated(event);
    }
    result["SourceId"] = known[version]["id"];
    return answer(status, result);
}

HTTPResponse handOutStorage(const HString&, const HString&) {
    const HString key = UuidGenerator::generateRandomUuid();
    const JSONNode result;
    result["uploadSPDUrl"] = ServiceServer::get()->address() + storage + key;
    // The same key is in both addresses. The first one takes the upload, and the client sends the
    // second one back to `noteTranslation` to name the uploaded file.
    result["finalSPDUrl"] = "raas:" + key;
    const std::lock_guard lock(mutex);
    uploadKeys.insert(key);
    return answer({}, result);
}

bool isUploadAddress(const HString& path) {
    const std::lock_guard lock(mutex);
    return path.starts_with(storage) && uploadKeys.contains(path.substr(storage.size()));
}

HTTPResponse takeUpload(const HString& key, const HString& body) {
    // Erasing the key claims it, so of two requests with the same key only one gets through. The
    // key is used up even if the writing fails. The lock ends with this statement, and the file is
    // written without it.
    if (const std::lock_guard lock(mutex); uploadKeys.erase(key) == 0)
        return answer(refusal(L"This address was used already."));
    return answer(FileUtil::writeFile(folder() / (key + ".upload"), body));
}

HTTPResponse noteTranslation(const HString&, const HString& body) {
    const JSONNode request(body);
    // The key becomes part of a file name, so only hexadecimal digits and hyphens are accepted.
    const auto key =
        QRegularExpression("^raas:([0-9a-f-]+)$").match(toQString(request["desturl"].asHString()));
    const int source = request["raasid"].asInt();
    const std::lock_guard lock(mutex);
    // Stands for a failure until `rename` replaces it, so a request that doesn't pass the test
    // below is refused like one whose upload is missing. A new scene replaces the earlier one of
    // the same gallery.
    std::error_code problem = std::make_error_code(std::errc::invalid_argument);
    if (key.hasMatch() && source >= 1 && source <= int(sources().size()) &&
        request["status"].asHString() == "complete")
        fs::rename(folder() / (key.captured(1).toStdString() + ".upload"), sceneOf(source), problem);
    return answer(problem ? refusal(L"There is no such gallery or upload.") : Status());
}

HTTPResponse submit(const HString&, const HString& body) {
    const JSONNode request(body), result;
    const HString version = request["urn"].asHString();
    Status status = checkVersion(version);
    if (status.isOk())
        result["JobId"] =
            BatchRenderManager::get()->dispatchStored(version, request["Job"].stringify(), status);
    return answer(status, result);
}

HTTPResponse handOutImage(const HString& id, const HString&) {
    // Only users who may see the design get the image. Local jobs, which don't belong to the service, are
    // refused too, since they name no version.
    const JSONNode job(BatchRenderManager::get()->info(id));
    if (const Status status = checkVersion(job["StoredVersion"].asHString()); status.isError())
        return answer(status);
    const auto bytes = FileUtil::readTextFile(BatchRenderManager::get()->imageFile(id));
    const JSONNode result;
    result["Data"] = Base64::toBase64(bytes.value_or(""));
    return answer(bytes ? Status() : refusal(L"This rendering has no image."), result);
}

/// A handler that also fails while the service is set to be unreachable.
ServiceRoute::Handler distant(HTTPResponse (*handler)(const HString&, const HString&)) {
    // Asks at each request, so a change of the setting takes effect at once.
    return [handler](const HString& match, const HString& body) {
        return LocalService::get()->answer("render").isOk() ? handler(match, body) : HTTPResponse(503, "{}");
    };
}

// Built from `root` and `storage`, which must stay above it in this file, since such objects are
// initialized in the order of their definitions.
const ServiceRoute routes[] = {
    {post, root + "/gallery/create", distant(createGallery)},
    {get, root + "/render/storage", distant(handOutStorage)},
    {put, storage + "([0-9a-f-]+)", distant(takeUpload), isUploadAddress},
    {post, root + "/translate/update", distant(noteTranslation)},
    {post, root + "/render/submit", distant(submit)},
    {get, root + "/render/image/([0-9a-f-]+)", distant(handOutImage)},
};

}  // namespace

HString address() {
    return ServiceServer::get()->address() + root;
}

Status loadScene(const HString& versionUrn, SceneFile& scene) {
    std::unique_lock lock(mutex);
    // A version without a gallery has no id, which reads as 0. The numbers begin at 1, so no
    // uploaded scene is found for it and the stored design is used.
    const fs::path uploaded = sceneOf(sources()[versionUrn]["id"].asInt());
    // Checking the components and reading the scene may take long, so other requests needn't wait
    // for it.
    lock.unlock();
    if (std::error_code ignored; fs::exists(uploaded, ignored) && !isOutdated(uploaded, versionUrn))
        return scene.read(uploaded);
    StoredDesign design;
    const Status status = design.load(versionUrn);
    if (status.isOk())
        scene = SceneFile::of(*design.document().activeAsset());
    return status;
}

}  // namespace Ks::BatchRender::RenderService
