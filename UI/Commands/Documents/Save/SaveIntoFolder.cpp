#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/ConfigMembers.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Support/Localized.h"

#include <boost/uuid/random_generator.hpp>

namespace Ku::Commands::Utils {

void reopenForHolders(const Ks::Document* document, const Ks::IString& formerLineageId) {
    const auto documents = Ks::DocumentMgr::get()->openDocuments();
    // Keeps the designs alive, since the user can close them while a component is downloaded.
    const std::vector<Ks::StrongRef<Ks::Document>> holders(documents.begin(), documents.end());
    for (const auto& holder : holders) {
        bool holdsIt = false;
        for (const auto& [name, link] : holder->linkMgr()->allLinkInfos()) {
            if (link->toDocument() == document && link->lineageId() == formerLineageId) {
                link->resolveToDocument(nullptr);
                holdsIt = true;
            }
        }
        if (!holdsIt || !holder->isOpen())
            continue;
        // Errors are ignored: the save has succeeded, and a design that can't be loaded is shown as a missing
        // reference.
        Ks::Status ignored;
        holder->linkMgr()->resolve(ignored);
        Ks::AssetEvent event(holder->activeAsset(), Ks::Event::after);
        Ks::AssetEventSource::get()->fireAssetRefAdded(event);
    }
}

/// The key of a cached design that was saved elsewhere because its project had refused it: its former
/// lineage.
constexpr const char* movedFrom = "movedFrom";

void followMovedComponents(Ks::Document& document, bool onlyFromDeleted) {
    std::map<Ks::IString, Ks::CloudService::CloudFile> moved;
    for (const auto& file : Ks::CloudService::CloudFileStore::get()->files()) {
        if (file.openArguments.exists(movedFrom))
            moved[file.openArguments[movedFrom].asIString()] = file;
    }
    std::vector<std::shared_ptr<Ks::LinkInfo>> links;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        if (moved.contains(link->lineageId()) && !link->keepsGeometry() &&
            !Ks::EarlierVersions::isPinned(*link) &&
            (!onlyFromDeleted || Ks::DesignStates::get()->of(*link).isDeleted()))
            links.push_back(link);
    }
    for (const auto& link : links) {
        const Ks::CloudService::CloudFile& file = moved.at(link->lineageId());
        link->lineageId(Ks::ToIString(file.lineageUrn));
        link->lineageUrn(Ks::ToIString(file.lineageUrn));
        link->versionUrn(Ks::ToIString(file.versionUrn));
        link->toPath(Ks::ToIString(file.localPath));
        link->attributeValue(Ks::LinkUtility::DocDisplayNameAttribute, file.name);
        link->resolveToDocument(nullptr);
    }
    if (links.empty())
        return;
    // A component that can't be opened is shown as a missing reference.
    Ks::Status ignored;
    document.linkMgr()->resolve(ignored);
    for (const auto& link : links)
        Ks::LinkUsers::relink(*link, link->toDocument());
    document.markChange();
}

void leaveFormerItem(Ks::Document* document, const DocumentIdentity& before) {
    if (Ks::CloudService::isRefused(Ks::toPath(before.path())))
        Ks::CloudService::CloudFileStore::get()->change(
            Ks::toPath(document->path()),
            [&](Ks::CloudService::CloudFile& file) { file.openArguments[movedFrom] = before.lineageId(); });
    before.giveUpRefusedSaves();
    reopenForHolders(document, before.lineageId());
    Ks::EarlierVersions::followNewestComponents(*document);
    document->readOnly(Ks::ROType::markedReadOnly, false);
}

bool DocumentUtils::saveDocumentAs(Ks::Document* document, Ks::Status& status, const Ks::IString& fileName,
                                   const FolderPointer& folder, const Ks::IString& description,
                                   const std::vector<Ks::IString>& saveOptions, bool closing, bool apiMode) {
    if (!document || !document->activeAsset())
        return false;
    // A configured design takes the place of the standard design that it converts. Any other one is a copy.
    const bool isCopy = std::ranges::none_of(
        saveOptions, [](const Ks::IString& option) { return option.starts_with(L"converts:"); });
    if (isCopy && !mayBeIn(document, folder, status))
        return false;
    const DocumentIdentity before(document);
    document->identifier(boost::uuids::random_generator()());
    document->clearPath();
    // A new item has no newer version, and isn't a configuration of another design.
    document->isCloudTipVersion(true);
    document->setIsConfigMember(false);
    const bool created =
        createCloudItemInFolder({.document = document,
                                 .name = fileName.empty() ? document->displayName() : fileName,
                                 .folder = folder,
                                 .description = description,
                                 .options = saveOptions,
                                 .closing = closing,
                                 .saveAs = isCopy,
                                 .apiMode = apiMode},
                                status);
    if (!created) {
        before.restore();
        return false;
    }
    leaveFormerItem(document, before);
    updateLinks(document);
    return true;
}

bool saveAsConfiguredDesignWithConversion(Ks::Document* document, const Ks::IString& description,
                                          bool milestone, bool defaultMilestoneName,
                                          const Ks::IString& milestoneName, bool closing,
                                          Ks::Status& status) {
    std::vector<Ks::IString> options;
    if (milestone && !Ks::Utility::isConfigVersionsOnDemandEnabled())
        options = {
            L"isMilestoneChecked:true",
            defaultMilestoneName ? L"isMilestoneDefaultNameUsed:true" : L"isMilestoneDefaultNameUsed:false",
            L"milestone:" + milestoneName};
    DocumentUtils::FolderPointer folder;
    status =
        Ks::CloudBrowser::Browser::get()->getFolderById(Ks::ToHString(document->parentFolderUrn()), folder);
    if (status.isError())
        return false;
    const Ks::HString former = Ks::ToHString(document->lineageUrl());
    options.push_back(L"converts:" + document->lineageId());
    const auto file = Ks::CloudService::CloudFileStore::get()->fileById(Ks::ToHString(document->lineageId()));
    const DocumentIdentity before(document);
    Ks::IConfigMemberUtil::get()->takeSaveState(document, Ks::IConfigMemberUtil::convert);
    if (DocumentUtils::saveDocumentAs(document, status, file ? file->name : document->documentName(), folder,
                                      description, options, closing, false)) {
        Ks::CloudBrowser::Browser::get()->setFileStatus(former, Ks::CloudBrowser::File::deleting);
        return true;
    }
    before.restore();
    if (status.isOk())
        status.addError(
            localizedString("SaveAsCDConvertFailed", "Save as Configured Design with conversion failed"));
    return status.isOk();
}

namespace {

/// Saves designs that were created inside another one, when that one is saved.
class InPlaceCreatedXRefSaver : public Ks::DocumentEventSite {
public:
    InPlaceCreatedXRefSaver() { Ks::DocumentEventSource::get()->subscribe(this); }

    void saveInPlaceCreatedXRefDoc(Ks::InPlaceCreatedXRefDocSaveEvent& event) override {
        Ks::Document* const document = event.document();
        DocumentUtils::FolderPointer folder;
        Ks::Status status = Ks::CloudBrowser::Browser::get()->getFolderById(
            Ks::ToHString(document->parentFolderUrn()), folder);
        if (status.isError()) {
            MessageManager::get()->addMessage(Message::make(
                localizedString(
                    "InPlaceXRefNotSaved",
                    "<b>%1%</b> was not saved, because its folder can't be reached. Its changes are still "
                    "open.",
                    Ks::Strings::sanitizeName(document->displayName())),
                L"docutility_inplacenotsaved", 3));
            return;
        }
        if (document->description().empty())
            document->description(Ks::Document::defaultDescription());
        const bool created = createCloudItemInFolder(
            {.document = document, .name = document->documentName(), .folder = folder}, status);
        if (created && status.isOk())
            DocumentUtils::updateLinks(document);
        event.addStatus(status);
    }
};

const InPlaceCreatedXRefSaver saver;

}  // namespace
}  // namespace Ku::Commands::Utils
