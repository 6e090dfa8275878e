#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Cloud/UploadNews.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/ConfigMembers.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/Documents/Save/SaveSteps.h"
#include "UI/Commands/Documents/Save/VersionLabel.h"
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

using Ks::CloudService::movedAgain;
using Ks::CloudService::movedFrom;
using Ks::CloudService::movedSaves;
/// The key of a cached design that was saved elsewhere without the user's changes to some components, since
/// these couldn't be saved. Has their lineages, with the content of that save.
constexpr const char* savedWithout = "savedWithout";

/// Notes that the design's last save lacks the user's changes to these components.
static void noteSavedWithout(const Ks::Document& design, const std::vector<const Ks::Document*>& components) {
    if (!components.empty())
        Ks::CloudService::CloudFileStore::get()->change(Ks::toPath(design.path()), [&](auto& file) {
            for (const Ks::Document* component : components)
                file.openArguments[savedWithout][Ks::ToHString(component->lineageId())] = design.base();
        });
}

/// Whether that was the design's last save. Since then, the user may have chosen the component again.
static bool isSavedWithout(const Ks::Document& design, const Ks::HString& component) {
    const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(design.path()));
    return file && !design.base().empty() &&
           file->openArguments[savedWithout][component].asHString() == design.base();
}

/// Whether the user's changes to the design can only be saved elsewhere.
static bool isPlaceClosed(const Ks::HString& lineage) {
    const Ks::DesignState state = Ks::DesignStates::get()->of(lineage);
    return state.isMissing() || state.isReadOnly();
}

/// A design that can only be saved elsewhere leaves its project for another one of the current team.
static Ks::HString teamOfNextSave(const Ks::CloudService::CloudFile& file) {
    return Ks::CloudService::isRefused(file.localPath) || isPlaceClosed(file.lineageUrn)
               ? Ks::CloudBrowser::Browser::get()->currentHubId()
               : Ks::CloudService::teamOf(file);
}

/// Returns a function that takes the lineage of a component, and returns the id of its save that the design's
/// last save contains, if that has never arrived.
static std::function<Ks::HString(const Ks::HString&)> awaitedSaves(const Ks::Document& document) {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    const auto path = Ks::toPath(document.path());
    const auto inFile = [&document](const Ks::HString& lineage) {
        const auto link = document.linkMgr()->linkTo(Ks::ToIString(lineage));
        return Ks::ToHString(link ? link->attributeValue(Ks::LinkUtility::AwaitedSaveAttribute)
                                  : Ks::IString());
    };
    const auto file = store->fileByPath(path);
    if (!file)
        return inFile;
    if (const auto waiting = store->queuedFiles(path); !waiting.empty())
        return [last = waiting.back()](const Ks::HString& lineage) {
            return last.arguments["properties"]["shown"][lineage].asHString();
        };
    // The project can have lost the version that was recovered.
    const auto saved = Ks::Store::Composition::savedIn(file->versionUrn);
    return [saved, inFile, isRecovered = document.isRecoveredFile()](const Ks::HString& lineage) {
        const Ks::HString save = saved.awaited(lineage);
        return save.empty() && isRecovered ? inFile(lineage) : save;
    };
}

/// Whether the design shows the newest versions of its components. `file` is its record if it is in a
/// project. A recovered design that its project has lost has none.
static bool followsNewest(const Ks::Document& design, const Ks::CloudService::CloudFile* file) {
    return file ? file->isWorkingCopy() : Ks::Utility::isPlainFile(design) || design.isRecoveredFile();
}

MovedComponents::Target MovedComponents::targetIn(const Ks::CloudService::CloudFile& file) {
    return {Ks::ToIString(file.lineageUrn),
            Ks::ToIString(file.lineageUrn),
            Ks::ToIString(file.versionUrn),
            Ks::ToIString(file.localPath),
            file.name,
            file.openArguments[movedFrom].asIString()};
}

MovedComponents::MovedComponents(Ks::Document& document, const Ks::HString& folder)
    : MovedComponents(document,
                      Ks::CloudService::isRefused(Ks::toPath(document.path()))
                          ? Ks::CloudService::movedDesigns()
                          : Designs(),
                      Ks::CloudService::teamOf({}, folder), false) {
    reopen();
}

MovedComponents::MovedComponents(Ks::Document& document, const Designs& moved, const Ks::HString& team,
                                 bool onlyFromDeleted)
    : document_(&document) {
    if (moved.empty())
        return;
    const auto awaitedSave = awaitedSaves(document);
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        // A component that was recovered with the design has later changes.
        const bool isRecovered = link->toDocument() && link->toDocument()->isRecoveredFile();
        if (Ks::EarlierVersions::isPinned(*link) || isRecovered)
            continue;
        const Ks::HString lineage = Ks::ToHString(link->lineageId());
        const auto* found = Ks::CloudService::findFollowed(moved, awaitedSave(lineage), team, lineage);
        if (!found && (!onlyFromDeleted || isSavedWithout(document, lineage) ||
                       Ks::DesignStates::get()->of(*link).isDeleted()))
            found = Ks::CloudService::findFollowed(moved, lineage, team, lineage);
        if (!found)
            continue;
        const Ks::CloudService::CloudFile& file = found->file;
        links_.emplace_back(link, targetIn(file));
        // Without versions, the geometry counts as out of date.
        if (link->keepsGeometry())
            links_.back().second.kept = {file.lineageUrn};
    }
    exchange();
}

MovedComponents::~MovedComponents() {
    if (isSaved_)
        return;
    exchange();
    reopen();
}

void MovedComponents::follow(Ks::Document& document) {
    // Most components of a large assembly have none of their own.
    if (!document.linkMgr()->hasLinks())
        return;
    const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(document.path()));
    const bool isEarlier = file && !file->isWorkingCopy();
    if (!followsNewest(document, file.get()) && !isEarlier)
        return;
    Designs moved = Ks::CloudService::movedDesigns();
    if (moved.empty())
        return;
    // An earlier version only shows the changes with which it was saved.
    if (isEarlier) {
        std::erase_if(moved, [](const auto& design) { return Ks::Store::isLineageId(design.first); });
        for (auto& [save, design] : moved)
            design.file.versionUrn = design.versionUrn();
    }
    MovedComponents following(document, moved, file ? teamOfNextSave(*file) : Ks::HString(), true);
    following.isSaved();
    if (isEarlier) {
        for (const auto& [link, former] : following.links_) {
            // Otherwise the components inside it would be shown in their newest versions.
            Ks::EarlierVersions::pinAsSaved(*link,
                                            {.reason = Ks::EarlierVersions::ShownDesign::asSaved,
                                             .urn = Ks::ToHString(link->versionUrn()),
                                             .below = Ks::Store::Composition::savedIn(file->versionUrn)});
        }
        return;
    }
    if (document.isRecoveredFile())
        following.reopen();
    // Closing would otherwise warn each time of changes that can't be saved.
    if (!following.links_.empty() && !(file && isPlaceClosed(file->lineageUrn)))
        Ks::CloudService::markUnsaved(document);
}

void MovedComponents::keepShowing(const Ks::Document& moved, const Ks::IString& formerLineageId) {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    const auto file = store->fileByPath(Ks::toPath(moved.path()));
    for (Ks::Document* const holder : Ks::DocumentMgr::get()->openDocuments()) {
        const auto record = store->fileByPath(Ks::toPath(holder->path()));
        // Refused designs follow when they are saved elsewhere themselves, also if the user is asked next.
        const auto isAsked = [](const auto& save) {
            return save.state == Ks::CloudService::QueueItem::State::asking;
        };
        if (!file || !followsNewest(*holder, record.get()) ||
            Ks::CloudService::isRefused(Ks::toPath(holder->path())) ||
            std::ranges::any_of(store->queuedFiles(Ks::toPath(holder->path())), isAsked))
            continue;
        const Ks::HString former = Ks::ToHString(formerLineageId), awaited = awaitedSaves(*holder)(former);
        if (record && !Ks::CloudService::mayFollow(teamOfNextSave(*record), former, *file))
            continue;
        const bool lacksIt =
            isSavedWithout(*holder, former) ||
            std::ranges::any_of(file->openArguments[movedSaves].children(),
                                [&](const Ks::JSONRef& save) { return save.asHString() == awaited; });
        if (!lacksIt && !(record && isPlaceClosed(record->lineageUrn)))
            continue;
        for (const auto& [name, link] : holder->linkMgr()->allLinkInfos()) {
            if (link->toDocument() != &moved || link->lineageId() != formerLineageId ||
                link->keepsGeometry() || Ks::EarlierVersions::isPinned(*link))
                continue;
            lead(*link, targetIn(*file));
            link->attributeValue(Ks::LinkUtility::FormerDesignAttribute, formerLineageId);
            // Closing a read-only assembly that he only looks at, such as a sample, asks nothing. But a part
            // of another assembly has to be saved elsewhere too, so that this one keeps the changes.
            if (lacksIt || !Ks::LinkUsers::linksTo(holder).empty())
                holder->markChange();
        }
    }
}

void MovedComponents::lead(Ks::LinkInfo& link, const Target& target) {
    link.lineageId(target.lineageId);
    link.lineageUrn(target.lineageUrn);
    link.versionUrn(target.versionUrn);
    link.toPath(target.path);
    link.attributeValue(Ks::LinkUtility::DocDisplayNameAttribute, target.name);
    link.attributeValue(Ks::LinkUtility::FormerDesignAttribute, target.former);
    link.keptVersions(target.kept);
}

void MovedComponents::exchange() {
    for (auto& [link, target] : links_) {
        const Target former{link->lineageId(),
                            link->lineageUrn(),
                            link->versionUrn(),
                            link->toPath(),
                            link->attributeValue(Ks::LinkUtility::DocDisplayNameAttribute),
                            link->attributeValue(Ks::LinkUtility::FormerDesignAttribute),
                            link->keptVersions()};
        lead(*link, target);
        link->resolveToDocument(nullptr);
        target = former;
    }
}

void MovedComponents::reopen() {
    // A component that can't be opened is shown as a missing reference.
    Ks::Status ignored;
    if (!links_.empty())
        document_->linkMgr()->resolve(ignored);
    for (const auto& [link, former] : links_)
        Ks::LinkUsers::relink(*link, link->toDocument());
}

/// Tells the user which components others may not find in a design that he could only keep with Save As.
static void tellClosedComponents(Ks::Document* document) {
    Ks::IString list;
    for (const Ks::Document* const component : Ks::Utility::getTopologicallySortedChildren(document, false)) {
        const Ks::DesignState state = Ks::DesignStates::get()->of(*component);
        if (state.has(Ks::DesignState::noProjectAccess) || state.has(Ks::DesignState::noFolderAccess))
            list += L"<br><b>" + shownName(component) + L"</b>: " + Ks::Strings::sanitizeName(state.reason());
    }
    if (!list.empty())
        notify(L"docutils_closedcomponents",
               localizedString("CopyWithClosedComponents",
                               "Only people who can access these components can open <b>%1%</b> on another "
                               "computer:%2%",
                               shownName(document), list));
}

/// Tells the user which changes to components a design lacks that he had to save elsewhere, since he has
/// saved these in another team. `last` is the last save that its former project has refused.
static void tellOfOtherTeams(const Ks::Document& design, Ks::CloudService::QueueItem last) {
    const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(design.path()));
    if (!file)
        return;
    last.lineageUrn = file->lineageUrn;
    last.parentFolderUrn = file->parentFolderUrn;
    last.name = file->name;
    Ks::CloudService::UploadNews::lacksChanges(last, Ks::CloudService::changesInOtherTeams(last));
}

/// Whether the user is editing the component of this link in place, or one inside it.
static bool isEditedInPlace(const Ks::LinkInfo& link) {
    const auto isOfLink = [&link](const auto& entity) {
        const auto* const instance = Ks::query<Ks::Comp::ComponentInstance>(entity.get());
        return instance && instance->linkInfo().get() == &link;
    };
    return std::ranges::any_of(Ks::DocumentMgr::get()->openDocuments(), [&](const Ks::Document* shown) {
        const Ks::ObjectPath edited = Ks::EIPMgr::get()->editedPath(shown);
        return std::ranges::any_of(edited.entities(), isOfLink);
    });
}

void MovedComponents::stayInTeam(Ks::Document& document) {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    const auto file = store->fileByPath(Ks::toPath(document.path()));
    if (!file)
        return;
    MovedComponents former(document, {}, {}, false);
    Ks::CloudService::QueueItem shown;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        const Ks::IString lineage = link->attributeValue(Ks::LinkUtility::FormerDesignAttribute);
        const auto moved = lineage.empty() ? nullptr : store->fileById(Ks::ToHString(link->lineageId()));
        Ks::Document* const component = link->toDocument();
        if (!moved)
            continue;
        if (Ks::CloudService::mayFollow(Ks::CloudService::teamOf(*file), Ks::ToHString(lineage), *moved)) {
            // The component stays, even if it or this design comes into another team later.
            link->attributeValue(Ks::LinkUtility::FormerDesignAttribute, {});
            continue;
        }
        // Changes to a component that can't be saved stay visible. A component that the user is editing stays
        // until the next save, since he would go on in the former one.
        if ((component && !Ks::UnsavedWork(component).isEmpty()) || isEditedInPlace(*link))
            continue;
        former.links_.emplace_back(link,
                                   Target{.lineageId = lineage,
                                          .lineageUrn = lineage,
                                          .name = Ks::DesignStates::get()->ask(Ks::ToHString(lineage)).name});
        if (link->keepsGeometry())
            former.links_.back().second.kept = {Ks::ToHString(lineage)};
        shown.arguments["properties"]["shown"][Ks::ToHString(lineage)] = lineage;
    }
    if (former.links_.empty())
        return;
    former.exchange();
    former.reopen();
    former.isSaved();
    for (const auto& [link, left] : former.links_) {
        if (const Ks::Document* const component = link->toDocument())
            link->versionUrn(component->url());
    }
    tellOfOtherTeams(document, shown);
}

void leaveFormerItem(Ks::Document* document, const DocumentIdentity& before) {
    auto* const store = Ks::CloudService::CloudFileStore::get();
    const Ks::HString former = Ks::ToHString(before.lineageId());
    const auto refused = store->queuedFiles(Ks::toPath(before.path()));
    const bool isRefused = Ks::CloudService::isRefused(Ks::toPath(before.path()));
    const bool isMoved = isRefused || (before.hadChanges() && store->isCloudFile(Ks::toPath(before.path())) &&
                                       isPlaceClosed(former));
    const auto lacksIt = [&](const auto& file) { return file.openArguments[savedWithout].exists(former); };
    if (isRefused || (isMoved && (Ks::DesignStates::get()->of(former).isDeleted() ||
                                  std::ranges::any_of(store->filesWith(savedWithout), lacksIt)))) {
        // Only the last copy takes the place of the design.
        for (const auto& file : store->filesWith(movedFrom)) {
            if (file.openArguments[movedFrom].asHString() == former)
                store->change(file.localPath, [](auto& copy) { copy.openArguments.remove(movedFrom); });
        }
        const auto left = store->fileByPath(Ks::toPath(before.path()));
        store->change(Ks::toPath(document->path()), [&](auto& copy) {
            copy.openArguments[movedFrom] = former;
            for (const auto& save : refused)
                copy.openArguments[movedSaves].push_back(save.id);
            if (!left || left->isReady())
                return;
            for (const Ks::JSONRef& save : left->openArguments[movedAgain].children())
                copy.openArguments[movedAgain][save.name()] = save.asInt();
            int number = 0;
            for (const Ks::JSONRef& save : left->openArguments[movedSaves].children())
                copy.openArguments[movedAgain][save.asHString()] = ++number;
        });
    }
    noteSavedWithout(*document, unsavableComponents(document));
    if (isRefused)
        tellOfOtherTeams(*document, refused.back());
    if (isMoved) {
        MovedComponents::keepShowing(*document, before.lineageId());
        tellClosedComponents(document);
    }
    before.giveUpRefusedSaves();
    before.reopenForHolders();
    Ks::StepOrder::leaveOriginal(*document);
    Ks::EarlierVersions::followNewestComponents(*document);
    document->readOnly(Ks::ROType::markedReadOnly, false);
}

bool DocumentUtils::saveDocumentAs(NewItem item, Ks::Status& status) {
    Ks::Document* const document = item.document;
    if (!document || !document->activeAsset())
        return false;
    // A configured design takes the place of the standard design that it converts. Any other one is a copy.
    item.saveAs = std::ranges::none_of(
        item.options, [](const Ks::IString& option) { return option.starts_with(L"converts:"); });
    if (item.saveAs && !mayBeIn(document, item.folder, status))
        return false;
    DocumentIdentity before(document);
    if (item.saveAs) {
        before.keepForHolders();
        item.former = &before;
        // Only the file tells whether this is an earlier version.
        Ks::EarlierVersions::pinEarlierComponents(*document);
    }
    document->identifier(boost::uuids::random_generator()());
    document->clearPath();
    // A new item has no newer version, and isn't a configuration of another design.
    document->isCloudTipVersion(true);
    document->setIsConfigMember(false);
    if (item.name.empty())
        item.name = document->displayName();
    if (!createCloudItemInFolder(item, status)) {
        before.restore();
        return false;
    }
    leaveFormerItem(document, before);
    updateLinks(document);
    return true;
}

/// The former design becomes the first configuration, which the designs that refer to it show from now on. If
/// it was stored with the table before, together with an assembly, they keep the row that they show.
static bool keepShownRow(const Ks::Document& document, Ks::Status& status) {
    Ks::Status unread;
    const auto stored = Ks::DesignFile::load(document.path(), false, unread);
    if (Ks::LongWork::wasCancelled(unread)) {
        status += unread;
        return false;
    }
    const auto* const shown = Ks::ConfigurationTable::of(stored.get());
    if (const Ks::Entity* const row = shown ? shown->activeRow() : nullptr)
        Ks::ConfigurationTable::of(&document)->makeFirst(Ks::ConfigurationTable::keyOf(row));
    return true;
}

bool saveAsConfiguredDesignWithConversion(Ks::Document* document, const VersionLabel& label, bool closing,
                                          Ks::Status& status) {
    std::vector<Ks::IString> options;
    if (label.isMilestone && !Ks::Utility::isConfigVersionsOnDemandEnabled())
        options = {
            L"isMilestoneChecked:true",
            label.isDefaultName ? L"isMilestoneDefaultNameUsed:true" : L"isMilestoneDefaultNameUsed:false",
            L"milestone:" + label.milestoneName};
    DocumentUtils::FolderPointer folder;
    status =
        Ks::CloudBrowser::Browser::get()->getFolderById(Ks::ToHString(document->parentFolderUrn()), folder);
    if (status.isError())
        return false;
    const Ks::HString former = Ks::ToHString(document->lineageUrl());
    options.push_back(L"converts:" + document->lineageId());
    const auto file = Ks::CloudService::CloudFileStore::get()->fileById(Ks::ToHString(document->lineageId()));
    const DocumentIdentity before(document);
    if (!keepShownRow(*document, status))
        return false;
    const auto takeBack =
        Ks::IConfigMemberUtil::get()->takeSaveState(document, Ks::IConfigMemberUtil::convert);
    document->description(label.componentDescription);
    if (DocumentUtils::saveDocumentAs({.document = document,
                                       .name = file ? file->name : document->documentName(),
                                       .folder = folder,
                                       .description = label.description,
                                       .options = options,
                                       .closing = closing},
                                      status)) {
        Ks::CloudBrowser::Browser::get()->setFileStatus(former, Ks::CloudBrowser::File::deleting);
        return true;
    }
    takeBack();
    before.restore();
    if (status.isOk())
        status.addError(
            localizedString("SaveAsCDConvertFailed", "Save as Configured Design with conversion failed"));
    return status.isOk();
}

namespace {

/// Returns the name of a new component. If its folder has another design of this name, such as the assembly
/// that is just being saved for the first time, adds a number.
Ks::IString freeName(const Ks::Document& component) {
    const Ks::IString folder = component.parentFolderUrn(),
                      extension = component.documentType()->extension().substr(1);
    const auto isTaken = [&](const Ks::IString& name) {
        const auto hasIt = [&](const Ks::Document* open) {
            return !open->path().empty() && open->parentFolderUrn() == folder &&
                   Ks::Strings::equalIgnoringCase(open->documentName(), name);
        };
        return Ks::CloudService::CloudFileStore::get()->isNameTaken(Ks::ToHString(folder), name,
                                                                    Ks::ToHString(extension)) ||
               std::ranges::any_of(Ks::DocumentMgr::get()->openDocuments(), hasIt);
    };
    Ks::IString name = component.documentName();
    for (int number = 2; isTaken(name); ++number)
        name = component.documentName() + L" (" + std::to_wstring(number) + L")";
    return name;
}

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
            {.document = document, .name = freeName(*document), .folder = folder}, status);
        if (created && status.isOk())
            DocumentUtils::updateLinks(document);
        event.addStatus(status);
    }
};

const InPlaceCreatedXRefSaver saver;

/// Looks after designs whose components have changes that could only be saved elsewhere.
class IncompleteDesigns : public Ks::DocumentEventSite {
public:
    IncompleteDesigns() { Ks::DocumentEventSource::get()->subscribe(this); }

    /// The components of the design will be opened next.
    void documentHalfOpened(Ks::DocumentEvent& event) override { MovedComponents::follow(*event.document()); }

    /// The changes to its components were saved before.
    void documentPreSave(Ks::DocumentEvent& event) override {
        MovedComponents::stayInTeam(*event.document());
    }

    void documentSaved(Ks::DocumentEvent& event) override {
        Ks::Document& design = *event.document();
        const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(design.path()));
        if (!file)
            return;
        // Until the next save, the project refers to the other team.
        const auto isLeftNext = [](const auto& link) {
            return !link.second->attributeValue(Ks::LinkUtility::FormerDesignAttribute).empty() &&
                   isEditedInPlace(*link.second);
        };
        if (std::ranges::any_of(design.linkMgr()->allLinkInfos(), isLeftNext))
            design.markChange();
        // Later saves of a design may lack the same changes to its components.
        if (!file->openArguments.exists(savedWithout))
            return;
        auto components = unsavableComponents(&design);
        std::erase_if(components, [&](const Ks::Document* component) {
            return !file->openArguments[savedWithout].exists(Ks::ToHString(component->lineageId()));
        });
        noteSavedWithout(design, components);
    }
};

const IncompleteDesigns incompleteDesigns;

}  // namespace
}  // namespace Ku::Commands::Utils
