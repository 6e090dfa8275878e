#include "Platform/Data/Cloud/VersionPictures.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/PictureChecks.h"
#include "Platform/Data/Documents/AssetAdapter.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/MeshPreparer.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtGui/QImageReader>

namespace Ks::CloudService {

namespace {

using CloudBrowser::Browser;

/// Returns the version of the configuration that a configured design shows; empty for other designs.
HString shownMember(const CloudFile& file) {
    const Document* const design = DocumentMgr::get()->document(ToIString(file.localPath));
    const ConfigurationTable* const table = ConfigurationTable::of(design);
    const Entity* const row = table && design->isConfiguredDesign() ? table->activeRow() : nullptr;
    const auto members = row ? Store::configurationsOf(file.lineageUrn) : std::map<HString, Store::Item>();
    const auto member = row ? members.find(ConfigurationTable::keyOf(row)) : members.end();
    return member == members.end() ? HString() : member->second.tipVersionId();
}

void showInLists(const HString& versionUrn) {
    const JSONNode response;
    response["data"]["id"] = Store::lineageOfVersion(versionUrn);
    response["data"]["versionUrn"] = versionUrn;
    response["data"]["thumb"] = Browser::get()->getCachedThumbnail(versionUrn);
    response["data"]["thumb_status"] = "complete";
    CloudBrowser::AggregatorEvent event("AGG_RESPONSE", response.stringify());
    CloudBrowser::AggregatorEventSource::get()->fireAggregatorEvent(event);
}

bool draw(const Document& design, const TemporaryFile& picture) {
    return design.assets() > 0 && design.asset(0)->adapter()->saveThumbnail(ToIString(picture.path()), false);
}

/// The key of a text in the PNG file of a picture that was drawn anew after the save, with newer components.
/// The text is the version, since copies take over the picture.
constexpr char renewedPicture[] = "Renewed";

HString textIn(const std::filesystem::path& picture, const char* key) {
    return picture.empty()
               ? HString()
               : QImageReader(QString::fromStdString(picture.string()), "PNG").text(key).toStdString();
}

bool isIncomplete(const std::filesystem::path& picture) {
    return !textIn(picture, incompletePicture).empty();
}

bool markRenewed(const TemporaryFile& picture, const HString& versionUrn) {
    const QString path = QString::fromStdString(picture.path().string());
    QImage image(path, "PNG");
    image.setText(renewedPicture, QString::fromStdString(versionUrn));
    return image.save(path, "PNG");
}

void keep(const HString& versionUrn, const TemporaryFile& picture) {
    if (LocalService::get()->setThumbnail(versionUrn, picture.path()).isOk())
        showInLists(versionUrn);
}

/// Uploads thumbnails separately, since the thumbnail beside a file is drawn after the file was queued. It is
/// stored as soon as both the version and the thumbnail exist.
class VersionPictures : private CloudFileStoreEventSite,
                        private DocumentEventSite,
                        private LocalServiceEventSite {
public:
    VersionPictures() {
        CloudFileStoreEventSource::get()->subscribe(this);
        DocumentEventSource::get()->subscribe(this);
        LocalServiceEventSource::get()->subscribe(this);
    }

private:
    void fileUploaded(CloudFileStoreEvent& event) override { publish(ToHString(event.lineageUri)); }
    void fileUploadProgress(CloudFileStoreEvent& event) override {
        const JSONNode news(ToHString(event.JSONParams()));
        if (news["itemProgress"].asHString() == Browser::kThumbnail)
            publish(news["itemJson"]["entityId"].asHString());
    }

    static void publish(const HString& lineage) {
        const CloudFileStore& store = *CloudFileStore::get();
        // Files that the upload queue has imported are not in the cache, so there is no picture beside them.
        if (!store.newestCachedVersion(lineage))
            return;
        const auto file = store.fileById(lineage);
        if (!file || !file->isReady() || file->localPath.empty() || store.isLineageQueued(lineage))
            return;
        const auto picture = pictureBeside(file->localPath);
        if (picture.empty() || LocalService::get()->setThumbnail(file->versionUrn, picture).isError())
            return;
        if (const HString member = shownMember(*file); !member.empty())
            LocalService::get()->setThumbnail(member, picture);
        showInLists(file->versionUrn);
        renewAssemblies(ToIString(file->lineageUrn));
    }

    /// Components may have been saved while the assembly was closed, and then it looks different now. Or they
    /// were missing when its picture was drawn.
    void documentFullyOpened(DocumentEvent& event) override {
        const PassiveRef<Document> assembly(event.document());
        if (assembly->openedForReference() || !assembly->isCloud() || OfflineFileCache::get()->isOffline())
            return;
        std::vector<HString> components;
        for (const Document* const component : Utility::getTopologicallySortedChildren(assembly.get()))
            components.push_back(ToHString(component->url()));
        const bool isWhole = MissingXRefUtil::missingInPicture(*assembly.get()).empty();
        const auto search = [assembly, components, isWhole, urn = ToHString(assembly->url())] {
            const auto timeOf = [](const HString& version) {
                return LocalService::get()->version(version).value_or(Store::Version()).created;
            };
            const auto isNewer = [&, saved = timeOf(urn)](const HString& version) {
                return timeOf(version) > saved;
            };
            if (std::ranges::any_of(components, isNewer) ||
                (isWhole && isIncomplete(LocalService::get()->thumbnail(urn))))
                Application::get()->idleTasks()->add([assembly] { renew(assembly); },
                                                     "Picture of an assembly");
        };
        if (!components.empty())
            ThreadPool::sharedThreadPool()->push(search);
    }

    /// Draws the open assemblies that show a component again, since they look different now.
    static void renewAssemblies(const IString& component) {
        static std::set<IString> waiting;
        for (int i = 0; i < DocumentMgr::get()->documents(); ++i) {
            Document* const assembly = DocumentMgr::get()->document(i);
            const auto shows = [&](const Document* each) { return each->lineageId() == component; };
            if (assembly->openedForReference() || !assembly->isCloud() ||
                assembly->lineageId() == component || waiting.contains(assembly->lineageId()) ||
                std::ranges::none_of(Utility::getTopologicallySortedChildren(assembly), shows))
                continue;
            waiting.insert(assembly->lineageId());
            Application::get()->idleTasks()->add(
                [assembly = PassiveRef<Document>(assembly), id = assembly->lineageId()] {
                    waiting.erase(id);
                    renew(assembly);
                },
                "Picture of an assembly");
        }
    }

    static void renew(const PassiveRef<Document>& assembly) {
        if (!assembly || !assembly->isOpen() || !UnsavedWork(assembly.get()).isEmpty())
            return;
        // The service is asked, since the design learns of a newer version only a moment later.
        const HString urn = ToHString(assembly->url());
        const auto item = LocalService::get()->item(Store::lineageOfVersion(urn));
        const TemporaryFile picture(".png");
        if (!item || item->tipVersionId() != urn || !draw(*assembly.get(), picture))
            return;
        const auto stored = LocalService::get()->thumbnail(urn);
        const bool isSame = FileUtil::readTextFile(stored) == FileUtil::readTextFile(picture.path());
        if (!isSame && markRenewed(picture, urn))
            keep(urn, picture);
    }

    /// An earlier version shows the components with which it was saved. So when a newer one replaces it as
    /// the latest, it gets back the picture that was drawn at its save.
    void serviceChanged(LocalServiceEvent& event) override {
        if (event.kind != LocalServiceEvent::version || event.action != LocalServiceEvent::added)
            return;
        const int former = Store::numberOfVersion(event.id) - 1;
        if (former > 0)
            ThreadPool::sharedThreadPool()->push(
                [urn = Store::versionId(event.placeId, former)] { restore(urn); });
    }

    static void restore(const HString& versionUrn) {
        const LocalService& service = *LocalService::get();
        if (textIn(service.thumbnail(versionUrn), renewedPicture) != versionUrn)
            return;
        const TemporaryFile picture(".png");
        const HString saved = DesignFile::readPreview(ToIString(service.content(versionUrn)));
        if (!saved.empty() && FileUtil::writeFile(picture.path(), saved).isOk() &&
            !isIncomplete(picture.path()))
            keep(versionUrn, picture);
    }
};

[[maybe_unused]] const auto* const versionPictures = new VersionPictures;

}  // namespace

void drawVersion(const Document& design, const HString& versionUrn) {
    if (const TemporaryFile picture(".png"); draw(design, picture))
        keep(versionUrn, picture);
}

void drawMissing(const HString& versionUrn) {
    static std::mutex mutex;
    static std::set<HString> known;
    {
        const std::lock_guard lock(mutex);
        if (!known.insert(versionUrn).second)
            return;
    }
    const auto read = [versionUrn] {
        const auto picture = std::make_shared<const TemporaryFile>(".png");
        const IString file = ToIString(LocalService::get()->content(versionUrn));
        // If the file contains the picture that was saved with the design, that one is used. A picture that
        // is drawn below would lack the components from other designs, since only this file is read.
        if (const HString saved = DesignFile::readPreview(file); !saved.empty()) {
            if (FileUtil::writeFile(picture->path(), saved).isOk())
                keep(versionUrn, *picture);
            return;
        }
        Status status;
        auto design = DesignFile::read(file, status);
        if (!design)
            return;
        MeshPreparer::prepareAll(*design);
        // Only drawing needs the user-interface thread. It draws one picture at a time and answers the user
        // in between. The design's scene is also destroyed there, since the task has the only reference.
        Application::get()->idleTasks()->add(
            [versionUrn, picture, design = std::move(design)] {
                if (draw(*design, *picture))
                    ThreadPool::sharedThreadPool()->push(
                        [versionUrn, picture] { keep(versionUrn, *picture); });
            },
            "Missing picture");
    };
    // An idle task, since the pictures of imports that have just arrived are drawn by idle tasks that run
    // before it.
    Application::get()->idleTasks()->add(
        [versionUrn, read] {
            if (LocalService::get()->thumbnail(versionUrn).empty())
                ThreadPool::sharedThreadPool()->push(read);
        },
        "Search for a missing picture");
}

}  // namespace Ks::CloudService
