#include "Platform/Base/LongWork.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Cloud/LinkedDesigns.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/NewerWork.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/Presence.h"
#include "UI/Client/Commands/ClientCommands.h"
#include "UI/Client/Commands/CommandRows.h"
#include "UI/Client/Dialogs/Message.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/MissingXRefDIUtil.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"

#include <QtCore/QScopeGuard>

#include <map>
#include <set>

/// Commands for the designs that a design refers to: finding missing ones, and showing the newest versions.
namespace Ku::Commands {

namespace {

using ClientCommands::text;
using Ks::CloudService::CloudFileStore;

/// Whether the design still has a tab, which the user may have closed during a download. If other designs
/// refer to it, it stays open without one.
bool hasTab(const Ks::Document* document) {
    return SessionMgr::documentSession(document);
}

/// Downloads missing designs, which may exist again: restored from the trash, or in a project that the user
/// has joined. Their own components are downloaded with them.
void fetch(const std::vector<std::shared_ptr<Ks::LinkInfo>>& missing) {
    std::set<Ks::HString> versions;
    for (const auto& link : missing) {
        const auto item = Ks::LocalService::get()->item(Ks::ToHString(link->lineageId()));
        if (!item || Ks::MissingXRefUtil::isInTrash(*item))
            continue;
        const auto composition =
            Ks::EarlierVersions::compositionOf(Ks::ToHString(link->linkMgr()->document()->url()));
        const Ks::HString shown = Ks::EarlierVersions::shownThrough(*link, composition).urn;
        versions.insert(Ks::Store::isVersionId(shown) ? shown : item->tipVersionId());
    }
    CloudFileStore::get()->downloadVersions({versions.begin(), versions.end()});
}

using Compositions = std::map<const Ks::Document*, Ks::Store::Composition>;

/// Notes which versions of their components the design and those inside it show.
void addCompositions(const Ks::Document& design, const Ks::Store::Composition& shown, Compositions& all) {
    if (!all.emplace(&design, shown).second)
        return;
    for (const auto& [name, link] : design.linkMgr()->allLinkInfos()) {
        if (const Ks::Document* const component = link->toDocument())
            addCompositions(*component, Ks::EarlierVersions::shownThrough(*link, shown).below, all);
    }
}

/// Looks again for missing designs: those that the active design refers to, and those of its components.
void findReferences(const CommandContext& context, Ks::Status& status) {
    if (!context.asset())
        return;
    const Ks::StrongRef<Ks::Document> document = context.asset()->document();
    const auto missing = Ks::MissingXRefUtil::missingLinks(*document, true);
    // Keeps the designs with these links, since the user can close them during the downloads.
    std::vector holders{document};
    for (const auto& link : missing) {
        if (std::ranges::count(holders, link->linkMgr()->document(), &Ks::StrongRef<Ks::Document>::get) == 0)
            holders.emplace_back(link->linkMgr()->document());
    }
    // An earlier version shows the components with which it was saved.
    const auto own = Ks::EarlierVersions::openVersion(*document);
    Compositions compositions;
    addCompositions(*document,
                    own && !own->isWorkingCopy() ? Ks::Store::Composition::savedIn(own->versionUrn)
                                                 : Ks::Store::Composition(),
                    compositions);
    fetch(missing);
    if (!hasTab(document.get()))
        return;
    for (const auto& holder : holders) {
        const auto file = Ks::EarlierVersions::openVersion(*holder);
        const auto then =
            file ? Ks::EarlierVersions::componentsOfThen(file->versionUrn, compositions[holder.get()], status)
                 : nullptr;
        // The user may have closed the design or cancelled the download.
        if (!holder->isOpen() || Ks::LongWork::wasCancelled(status))
            continue;
        const Ks::ContextRGNodeForDocumentOpen components(then);
        holder->linkMgr()->resolve(status);
        Ks::AssetEvent event(holder->activeAsset(), Ks::Event::after);
        Ks::AssetEventSource::get()->fireAssetRefAdded(event);
    }
    if (hasTab(document.get()))
        MissingXRefDIUtil::showWarningForMissingXRefs(document.get());
}

/// Opens the newest versions of components that the user has open in tabs without unsaved changes, unless his
/// changes are in a separate copy, which the design will show instead. Meanwhile he stays in the tab where he
/// is. Returns their lineages, also of those that couldn't be updated.
std::set<Ks::IString> openLatestInTabs(Ks::Document& design, Ks::Status& status) {
    std::vector<Ks::StrongRef<Ks::Document>> outdated;
    for (Ks::Document* const component : Ks::Utility::getTopologicallySortedChildren(&design)) {
        if (hasTab(component) && Ks::EarlierVersions::isOutdated(*component) &&
            Ks::UnsavedWork(component).changed.empty() &&
            !Ks::DesignStates::get()->of(*component).isMissing() &&
            Ks::EarlierVersions::separateCopyOf(*component).empty())
            outdated.emplace_back(component);
    }
    std::set<Ks::IString> lineages;
    for (const auto& component : outdated) {
        DocumentSession* const session = SessionMgr::documentSession(component.get());
        if (!session || !hasTab(&design))
            continue;
        lineages.insert(component->lineageId());
        CommandContext opening(CommandContext::programCode);
        opening.addArgument(CommandContext::documentSessionArgumentName(), session);
        opening.runAPIMode(true);  // returns errors instead of showing them
        const Ks::Status opened =
            CommandDefinitionMgr::get()->executeCommand(L"CyclonRefreshDocumentCommand", opening);
        if (Ks::LongWork::wasCancelled(opened)) {
            status += opened;
            break;
        }
        if (opened.isError() && !opened.reported())
            status.addError(Ks::DesignStates::get()->shownName(*component) + L": " + opened.toString());
        // If the user has closed the tab meanwhile, the component is updated like those without tabs.
        if (component->isOpen() && !hasTab(component.get()))
            lineages.erase(component->lineageId());
    }
    return lineages;
}

/// Downloads the newest versions of the components, except those for which the user has chosen a version.
/// Returns whether any component had a newer version. If the user cancels, it returns true, and the remaining
/// components stay as they are.
bool showNewestComponents(Ks::Document& document, Ks::Status& status) {
    std::vector<std::shared_ptr<Ks::LinkInfo>> outdated, newest;
    std::set<Ks::IString> done;
    // The separate designs that got the user's changes to converted components, by the names of the links.
    std::map<Ks::IString, Ks::HString> copies;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        const bool isOutdated = !link->keepsGeometry() && !Ks::EarlierVersions::isPinned(*link) &&
                                Ks::LinkUtility::isSourceDocDirectlyOOD(link);
        const Ks::HString copy =
            isOutdated ? Ks::EarlierVersions::separateCopyOf(*link->toDocument()) : Ks::HString();
        if (isOutdated)
            outdated.push_back(link);
        if (copy.empty())
            done.insert(link->lineageId());
        else
            copies[name] = Ks::Store::lineageOf(copy);
    }
    if (!Ks::EarlierVersions::fetchNewerComponents(document)) {
        status += Ks::LongWork::cancelled();
        return true;
    }
    const std::set<Ks::IString> inTabs = openLatestInTabs(document, status);
    if (Ks::LongWork::wasCancelled(status))
        return true;
    done.insert(inTabs.begin(), inTabs.end());
    std::erase_if(outdated, [&](const auto& link) { return inTabs.contains(link->lineageId()); });
    const bool anyNews = !inTabs.empty() || !outdated.empty();
    const Ks::LongWork::InSteps steps(text("UpdateReferences", "Update References"));
    for (const auto& link : outdated) {
        if (!hasTab(&document))
            break;
        // The component may have been closed during the downloads.
        if (!link->toDocument())
            continue;
        steps.goOn();
        if (steps.isCancelled()) {
            status += Ks::LongWork::cancelled();
            break;
        }
        const auto copy = copies.find(link->name());
        const auto item = Ks::LocalService::get()->item(
            copy == copies.end() ? Ks::ToHString(link->lineageId()) : copy->second);
        const bool isOfCopy =
            item && copy != copies.end() && Ks::UnsavedWork(link->toDocument()).changed.empty();
        const Ks::IString component =
            isOfCopy ? Ks::ToIString(item->name) : Ks::DesignStates::get()->shownName(*link->toDocument());
        Ks::Status found;
        if (const auto next =
                item ? Ks::EarlierVersions::linkTo(document, *link, item->tipVersionId(), found) : nullptr)
            newest.push_back(next);
        if (Ks::LongWork::wasCancelled(found)) {
            status += found;
            break;
        }
        if (found.isError()) {
            status.addError(component + L": " + found.toString());
            // The user's changes stay in sight as long as their copy can't be shown.
            done.insert(link->lineageId());
        }
    }
    if (!hasTab(&document))
        return anyNews;
    // The user may have changed a component while others were downloaded.
    std::erase_if(newest, [&](const auto& link) {
        const auto now = document.linkMgr()->linkInfo(link->name());
        Ks::Document* const shown = now ? now->toDocument() : nullptr;
        const bool isChanged =
            shown && shown != link->toDocument() && !Ks::UnsavedWork(shown).changed.empty();
        if (isChanged)
            done.insert(now->lineageId());
        return isChanged;
    });
    // Not a step for Undo, since the content of the components doesn't belong to this design's history.
    for (const auto& link : newest) {
        const auto outdatedLink = document.linkMgr()->linkInfo(link->name());
        const Ks::StrongRef<Ks::Document> former = outdatedLink ? outdatedLink->toDocument() : nullptr;
        // The design would also show the newest version if it was opened again, so there is nothing to save.
        // Colleagues can go on with it.
        if (outdatedLink && outdatedLink->lineageId() == link->lineageId()) {
            Ks::LinkUsers::relink(*outdatedLink, link->toDocument());
            continue;
        }
        if (!document.linkMgr()->updateLink(link->name(), link->toPath(), link->linkType()))
            continue;
        const auto updated = document.linkMgr()->linkInfo(link->name());
        document.linkMgr()->updateLinkName(updated, link->lineageId());
        updated->lineageId(link->lineageId());
        updated->lineageUrn(link->lineageUrn());
        updated->attributeValue(Ks::LinkUtility::DocDisplayNameAttribute,
                                link->attributeValue(Ks::LinkUtility::DocDisplayNameAttribute));
        // The user's changes are in the separate design now.
        if (former && former->openedForReference() && Ks::LinkUsers::linksTo(former.get()).empty())
            former->close();
    }
    if (newest.size() == outdated.size())
        Ks::EarlierVersions::followedSeparateCopies(document);
    // The newer versions may have other components, or lack some.
    if (anyNews) {
        Ks::AssetEvent event(document.activeAsset(), Ks::Event::after);
        Ks::AssetEventSource::get()->fireAssetRefAdded(event);
    }
    if (Ks::LongWork::wasCancelled(status))
        return anyNews;
    return Ks::EarlierVersions::renewComponents(document, status, done) || anyNews;
}

/// Reads the files of components again that another program has changed since they were opened. Returns
/// whether any component was renewed. Those that the user is working on stay, with an error, and so do those
/// whose files can't be read now.
bool readChangedFiles(Ks::Document& design, Ks::Status& status) {
    bool anyNews = false;
    const auto open = Ks::Utility::getTopologicallySortedChildren(&design, false);
    const std::vector<Ks::StrongRef<Ks::Document>> components(open.rbegin(), open.rend());
    for (const auto& component : components) {
        // The new file of an assembly may already have brought its new components.
        if (!component->isOpen() || !Ks::Utility::isPlainFile(*component) || !component->isOvertaken())
            continue;
        Ks::Status outcome;
        if (Ks::EarlierVersions::isInWork(*component))
            outcome.addError(text("ReferenceFileInWork",
                                  "Its file was changed after the state that you have open. Open the file "
                                  "again to see the changes."));
        else
            Ks::DesignFile::read(component->path(), outcome);
        if (outcome.isError()) {
            status.addError(component->displayName() + L": " + outcome.toString());
            continue;
        }
        const auto links = Ks::LinkUsers::linksTo(component.get());
        // Closing the component can also close designs that show it, if no tab uses them.
        std::vector<Ks::StrongRef<Ks::Document>> holders;
        for (const auto& link : links)
            holders.emplace_back(link->linkMgr()->document());
        component->close();
        Ks::Document* const renewed =
            Ks::DocumentMgr::get()->openStored(component->path(), {}, {}, component->isNoGraphics());
        for (const auto& link : links)
            Ks::LinkUsers::relink(*link, renewed);
        anyNews = true;
    }
    // The changed files may have other components, or lack some.
    if (anyNews && design.isOpen()) {
        Ks::AssetEvent event(design.activeAsset(), Ks::Event::after);
        Ks::AssetEventSource::get()->fireAssetRefAdded(event);
    }
    return anyNews;
}

constexpr wchar_t upToDateNotice[] = L"references_uptodate";

/// Whether the user can do something to get newer changes that the update has left out.
bool isWithinReach(const Ks::NewerWork& left) {
    return left.remedy == Ks::NewerWork::updateBetween || left.remedy == Ks::NewerWork::store ||
           left.remedy == Ks::NewerWork::recover || left.remedy == Ks::NewerWork::restore;
}

/// Tells the user which references still show an older state, and why. `left` is what the update has left.
Ks::IString whatStaysOld(Ks::Document& document, const std::vector<Ks::NewerWork>& left) {
    const auto any = [&](Ks::NewerWork::Remedy remedy) {
        return std::ranges::count(left, remedy, &Ks::NewerWork::remedy) > 0;
    };
    const auto listed = [&](const std::set<Ks::NewerWork::Remedy>& remedies) {
        std::vector<Ks::IString> lines;
        for (const Ks::NewerWork& each : left) {
            const Ks::IString line = L"<b>" + Ks::Strings::sanitizeName(each.name) + L"</b>" +
                                     (each.reason.empty() ? L"" : L": ") +
                                     Ks::Strings::sanitizeName(each.reason);
            if (remedies.contains(each.remedy) && std::ranges::count(lines, line) == 0)
                lines.push_back(line);
        }
        return L"<br>" + MissingXRefDIUtil::listOf(lines, L"<br>");
    };
    const auto notStored = [&] {
        return text("ReferencesNotStored", "All references that can be had are up to date, except these:") +
               listed({Ks::NewerWork::store, Ks::NewerWork::recover, Ks::NewerWork::replace,
                       Ks::NewerWork::restore});
    };
    // Without a connection, the program doesn't know what others have saved.
    if (CloudFileStore::get()->isOffline())
        return any(Ks::NewerWork::store)
                   ? notStored()
                   : text("ReferencesOffline",
                          "You are working offline. Go online to look for newer changes.");
    const bool anyWithinReach = std::ranges::any_of(left, isWithinReach);
    Ks::CloudBrowser::BlockedReferences blocked;
    Ks::CloudBrowser::BlockedReferences::find(Ks::ToHString(document.lineageId()), blocked);
    if (!anyWithinReach && !blocked.missing.empty())
        return text("ReferencesMissing",
                    "All references that can be had are up to date. These are missing:") +
               L"<br>" + MissingXRefDIUtil::listOf(blocked.missing, L"<br>");
    if (document.isReadOnly() && any(Ks::NewerWork::update))
        return text("ReferencesReadOnly",
                    "There are newer changes, but this design can't be updated while it is read-only.") +
               L" " + Ks::Strings::sanitizeName(Ks::DesignStates::get()->of(document).reason());
    if (any(Ks::NewerWork::updateBetween))
        return text(
                   "ReferencesOfComponents",
                   "These designs contain parts of others that have newer changes. To update one, open it in "
                   "its own tab, choose Update References there, and save it:") +
               listed({Ks::NewerWork::updateBetween}) +
               (any(Ks::NewerWork::restore)
                    ? L"<br>" + text("ReferencesNotAvailable", "Newer changes to these can't be had now:") +
                          listed({Ks::NewerWork::restore})
                    : L"");
    if (anyWithinReach || any(Ks::NewerWork::replace))
        return notStored();
    return Ks::MissingXRefUtil::missingLinks(document, true).empty()
               ? text("ReferencesUpToDate", "All references are up to date already.")
               : text("ReferencesNotLoaded",
                      "All loaded references are up to date, but some are missing. To look for them, choose "
                      "Find References.");
}

/// Waits for uploads that will bring newer versions of what the design shows.
void awaitUploads(const Ks::Document& document, Ks::Status& status) {
    const Ks::LongWork::Series uploads(text("UpdateReferences", "Update References"));
    const bool isScript = Ks::TextCommandMgr::get()->runningTextCmds();
    for (const Ks::NewerWork& each : Ks::NewerWork::all(document)) {
        // A notice tells the user which files are still on their way.
        if (each.remedy != Ks::NewerWork::store || status.isError() ||
            (!isScript && Ks::CloudService::isRenewedByFile(Ks::Store::lineageOf(each.urn))))
            continue;
        // What doesn't arrive is reported after the update of the others.
        Ks::Status late;
        Ks::CloudService::awaitNewerWork(each.urn, late);
        if (Ks::LongWork::wasCancelled(late))
            status += late;
        else
            Ks::CloudService::awaitMissingSaves(each.urn, status);
    }
    if (status.isError())
        return;
    // A slow service tells only later what the uploads have brought.
    status += Ks::Presence::awaitNews();
    Ks::NewerWork::all(document);
}

/// Updates components, drawing views and derived components.
void computeReferences(const CommandContext& context, Ks::Status& status) {
    Ks::Asset* const asset = context.asset();
    if (!asset)
        return;
    const Ks::StrongRef<Ks::Document> kept = asset->document();
    // A second click during the downloads has no effect.
    static std::set<const Ks::Document*> updating;
    if (!updating.insert(kept.get()).second)
        return;
    const auto end = qScopeGuard([&] { updating.erase(kept.get()); });
    Ks::NotificationStore::get()->deleteNotification(upToDateNotice);
    const bool isOpening = context.hasArgument("OpenAsLatestBUCompute");
    if (!isOpening)
        awaitUploads(*kept, status);
    if (status.isError() || !hasTab(kept.get()))
        return;
    const bool evenUncertain = !isOpening && !kept->isReadOnly();
    bool anyNews = !kept->isReadOnly() && !Ks::LinkedDesigns::outOfDateLinks(*kept, evenUncertain).empty();
    // A design that is just being opened has the newest available components already.
    Ks::Status outcome;
    bool areReplaced = false;
    if (!isOpening) {
        const auto shown = Ks::EarlierVersions::shownNow(*kept);
        if (showNewestComponents(*kept, outcome)) {
            anyNews = true;
            areReplaced = Ks::EarlierVersions::shownNow(*kept) != shown;
        }
        if (hasTab(kept.get()) && !Ks::LongWork::wasCancelled(outcome) && readChangedFiles(*kept, outcome))
            anyNews = areReplaced = true;
    }
    // If the user has closed the design meanwhile, he needs no messages about it.
    if (!hasTab(kept.get()))
        return;
    status += outcome;
    if (!kept->isReadOnly() && !Ks::LongWork::wasCancelled(status))
        status += Ks::LinkedDesigns::update(*kept, evenUncertain);
    if (areReplaced)
        Ks::StepOrder::end(*kept);
    if (isOpening || Ks::LongWork::wasCancelled(status) ||
        status.matchingError(Ks::Network::EC::eOfflineState) || !hasTab(kept.get()))
        return;
    const auto left = Ks::NewerWork::all(*kept);
    // Scripts have to know that they go on with an older state. A replay gets the notice that the user got.
    const bool isClick =
        context.commandAccessPoint() == CommandContext::click || Ks::TranscriptMgr::get()->replaying();
    std::set<Ks::IString> older;
    for (const Ks::NewerWork& each : left) {
        if ((each.remedy == Ks::NewerWork::store && !Ks::CloudService::missingSave(each.urn).empty()) ||
            each.remedy == Ks::NewerWork::replace || each.remedy == Ks::NewerWork::restore)
            older.insert(each.name + L": " + each.reason);
        else if (each.remedy == Ks::NewerWork::updateBetween)
            older.insert(each.name + L": " +
                         text("ReferencesOfComponent",
                              "It contains parts of others that have newer changes. Open it in its own tab, "
                              "choose Update References there, and save it."));
    }
    if (!isClick && !CloudFileStore::get()->isOffline()) {
        // The update itself has reported some of them.
        const Ks::IString reported = status.toString();
        for (const Ks::IString& each : older) {
            if (reported.find(each) == Ks::IString::npos)
                status += Ks::StatusCode::makeError(each);
        }
    }
    const bool isRefused =
        kept->isReadOnly() && std::ranges::count(left, Ks::NewerWork::update, &Ks::NewerWork::remedy) > 0;
    if (!isClick && isRefused)
        status += Ks::StatusCode::makeError(whatStaysOld(*kept, left));
    const auto isToBeTold = [&](const Ks::NewerWork& each) {
        return isWithinReach(each) && (each.remedy != Ks::NewerWork::restore || status.isOk());
    };
    if (isClick && ((!anyNews && status.isOk()) || std::ranges::any_of(left, isToBeTold))) {
        // The user may have closed the notice that offers to restore missing designs.
        MissingXRefDIUtil::showWarningForMissingXRefs(kept.get());
        auto message = Message::make(whatStaysOld(*kept, left), upToDateNotice, MessageBox::informationIcon);
        message.isAboutThisDesign = true;
        MessageManager::get()->addMessage(message);
    }
}

bool hasLinks(const CommandContext& context) {
    return context.asset() && context.asset()->document()->linkMgr()->hasLinks();
}

const Ks::Initializer makeCommands([] {
    ClientCommands::make({
        {"VeltraComputeUnresolvedCommand", "Find References", L"Link", hasLinks, findReferences},
        {"XRefsBUComputeCmd", "Update References", L"Refresh", hasLinks, computeReferences},
    });
});

}  // namespace
}  // namespace Ku::Commands
