/*
 * Finds out from `CollaborationDataStore` who has opened or reserved a design, and returns this as
 * a list of people or as JSON for pages. `pageData` adds the users first and then the holder, for
 * whom `isUnreservePending` decides whether the reservation is shown as being released. That
 * decision combines the upload state, the list in `CollabUIController` and the open documents, and
 * it also removes outdated entries from that list.
 */
#include "UI/Commands/Collaboration/Presence/CollaborationUtil.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Collaboration.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Support/UserAvatarGenerator.h"
#include "UI/Commands/Collaboration/Presence/CollabUIController.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

/// Returns the asset that several people can work on: a design or, if the flag below is on, a drawing.
Ks::Asset* sharedAsset(const Ks::Document& document) {
    Ks::Asset* const design = document.findAsset(Ks::veltraAssetType);
    const bool withDrawings = Ks::FlagsManager::get()->isOn("ecad-ndm-p1");
    // A design takes precedence even when drawings are allowed. With the flag off, the result is
    // the design or null, and no drawing is searched for.
    return design || !withDrawings ? design : document.findAsset(Ks::drawingAssetType);
}

}  // namespace

std::vector<std::shared_ptr<Ks::CloudBrowser::User>> CollaborationUtil::getCollaborationData(
    const Ks::Document* document, bool excludeCurrentUser) {
    if (!document)
        throw std::invalid_argument("Null document ptr");
    if (!sharedAsset(*document))
        return {};
    auto designs = Ks::Utility::getTopologicallySortedChildren(const_cast<Ks::Document*>(document));
    designs.push_back(const_cast<Ks::Document*>(document));

    const auto* const store = Ks::CollaborationDataStore::get();
    std::vector<Ks::CollaborationState> states;
    for (const Ks::Document* design : designs) {
        const Ks::HString lineage = Ks::ToHString(design->lineageUrl());
        if (lineage.empty())
            continue;
        std::ranges::copy(store->getInUseByData(lineage), std::back_inserter(states));
        if (Ks::CollaborationState reservation; store->getReservedUser(lineage, reservation))
            states.push_back(reservation);
    }
    // Sorted newest first before duplicates are dropped, so that each person keeps the place of
    // the latest entry. Entries for Ann at 10, Ben at 20 and Ann at 30 become Ann, Ben, Ann, and
    // the loop below returns Ann, Ben.
    std::ranges::stable_sort(states, std::greater(), &Ks::CollaborationState::time);

    Ks::IString own;
    Ks::BaseAuth::globalInstance()->getUserId(own);
    std::set<Ks::HString> known;
    // The loop skips ids that are already in `known`, so entering the user's own id here leaves
    // him out.
    if (excludeCurrentUser)
        known.insert(Ks::ToHString(own));
    std::vector<std::shared_ptr<Ks::CloudBrowser::User>> people;
    for (const Ks::CollaborationState& state : states) {
        if (known.insert(state.userId).second)
            people.push_back(Ks::ICollaborationService::get()->getUser(state.userId));
    }
    return people;
}

bool CollaborationUtil::isUsedBy(const Ks::HString& lineage, const Ks::HString& userId) {
    const auto* const store = Ks::CollaborationDataStore::get();
    Ks::CollaborationState holder;
    return (store->getReservedUser(lineage, holder) && holder.userId == userId) ||
           std::ranges::count(store->getInUseByData(lineage), userId, &Ks::CollaborationState::userId) > 0;
}

namespace {

/// Whether the document has unsaved changes to the newest version, so that it still needs the reservation.
bool holdsReservation(Ks::Document* document, int newestVersion) {
    const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(document->path()));
    return Ks::ICollaborationService::get()->canBeReserved(document) && file &&
           file->versionNumber >= newestVersion && !Ks::UnsavedWork(document).isEmpty();
}

}  // namespace

bool CollaborationUtil::isUnreservePending(const Ks::HString& lineage) {
    if (!Ks::Utility::isImplicitReservationEnabled() || !Ks::OnlineStatusController::get()->isOnline())
        return false;
    const auto* store = Ks::CloudService::CloudFileStore::get();
    bool pending = Ks::CollaborationDataStore::get()->hasLineage(lineage) &&
                   (store->isLineageUploading(lineage) || CollabUIController::hasPendingUnreserve(lineage));
    if (pending) {
        // If the store has no file for this lineage, version 0 is the limit, so the version
        // excludes no open document.
        const auto newest = store->fileById(lineage);
        const int version = newest ? newest->versionNumber : 0;
        const auto open = Ks::DocumentMgr::get()->documentsByLineage(Ks::ToIString(lineage));
        // With newest version 5, a document with unsaved changes at version 5 can end the pending
        // state, but one at version 4 can't. If no document is open, `none_of` is true and the
        // release stays pending.
        pending = std::none_of(open.begin(), open.end(), [version](Ks::Document* document) {
            return holdsReservation(document, version);
        });
    }
    // The entry is dropped once a call finds that no release is pending, so that later calls don't
    // report one because of an outdated entry. The early return above doesn't touch the list, so a
    // call made offline loses no entry.
    if (!pending)
        CollabUIController::removePendingUnreserve(lineage);
    return pending;
}

namespace {

std::vector<Ks::HString> pageAvatars(const std::vector<UserAvatarGenerator::Person>& people) {
    UserAvatarGenerator generator;
    generator.setGenerator(GeneratorType::dataPanel);
    return generator.generateAvatars(people);
}

Ks::JSONNode member(const char* name, const Ks::HString& value) {
    Ks::JSONNode object;
    object[name] = value;
    return object;
}

// The holder is left out because `describeHolder` reports him separately, and so are people for
// whom the service returns no user. The lists are created only when something is added, so
// `inUsedByUserData` is missing if nobody remains.
void addUsers(Ks::JSONNode& data, const Ks::HString& lineage, const Ks::HString& holderId) {
    std::vector<UserAvatarGenerator::Person> people;
    for (const Ks::CollaborationState& state : Ks::CollaborationDataStore::get()->getInUseByData(lineage)) {
        const auto user = Ks::ICollaborationService::get()->getUser(state.userId);
        if (!user || state.userId == holderId)
            continue;
        people.emplace_back(user, Ks::CollaboratorState::inUse);
        data["inUsedByUserData"]["userNameList"].push_back(
            member("userName", Ks::ToHString(user->displayName())));
    }
    for (const Ks::HString& picture : pageAvatars(people))
        data["inUsedByUserData"]["userAvatarList"].push_back(member("userAvatarPath", picture));
}

// For a colleague's reservation `isUnreservePending` isn't called at all, so describing it can't
// remove an entry from the list of pending releases.
Ks::JSONNode describeHolder(const Ks::HString& lineage, const Ks::CollaborationState& holder) {
    const auto pictures = pageAvatars(
        {{Ks::ICollaborationService::get()->getUser(holder.userId), Ks::CollaboratorState::reserved}});
    Ks::IString own;
    Ks::BaseAuth::globalInstance()->getUserId(own);
    const bool isOther = holder.userId != Ks::ToHString(own);
    // If a colleague holds the reservation, the user's own upload doesn't release it.
    const bool releasing = !isOther && CollaborationUtil::isUnreservePending(lineage);
    Ks::JSONNode json;
    json["isOther"] = isOther;
    // The list may hold more than one picture for this one person: the last is used while the
    // reservation is being released, otherwise the first. Without pictures the member stays
    // missing.
    if (!pictures.empty())
        json["userAvatarPath"] = releasing ? pictures.back() : pictures.front();
    if (releasing)
        json["releasingReservationTooltip"] =
            localizedString("ReleasingReservation", "Releasing Reservation");
    json["userName"] = holder.userName;
    return json;
}

}  // namespace

Ks::JSONNode CollaborationUtil::pageData(const Ks::HString& lineage) {
    Ks::JSONNode data("{}");
    Ks::CollaborationState holder;
    const bool reserved = Ks::CollaborationDataStore::get()->getReservedUser(lineage, holder);
    addUsers(data, lineage, holder.userId);
    if (reserved)
        data["reserveUser"] = describeHolder(lineage, holder);
    return data;
}

void CollaborationUtil::refreshDesignRootCompBrowserEntry(const Ks::Document* document) {
    const Ks::Asset* const asset = document ? sharedAsset(*document) : nullptr;
    const auto* const design = asset ? Ks::query<Ks::Comp::ComponentAssetAdapter>(asset->adapter()) : nullptr;
    // The object is only created and destroyed again, which is enough to announce the change.
    // Nothing happens for an asset without a component adapter or a root instance.
    if (design && design->rootComponentInstance())
        const Ks::EntityChange change(design->rootComponentInstance()->targetComponentBase());
}

}  // namespace Ku::Commands
