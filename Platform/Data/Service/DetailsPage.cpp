/*
 * Builds the HTML pages for folders and files of the local service, along with the pages for
 * missing places and refused requests. `detailsPage` takes a path apart, looks up the folder or
 * file, checks the user's role, and lets `page` wrap what `contentsOf` or `detailsOf` returns.
 * Names and texts are escaped where they enter the HTML, so the helpers pass finished HTML to each
 * other and nothing may be escaped twice. No state is kept here: what a page shows is asked from
 * `LocalService` on each call. An empty result means that there is no page, and
 * `missingDetailsPage` can then explain the same path.
 */
#include "Platform/Data/Service/DetailsPage.h"

#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/VersionTexts.h"
#include "Platform/Data/Cloud/BlockedReferences.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/Trash.h"

#include <QtCore/QDateTime>

namespace Ks::Store {

namespace {

const LocalService& service() {
    return *LocalService::get();
}

// Double quotes are replaced too, so the result fits into an attribute as well as between tags.
// Single quotes stay, so attributes must be written with double ones.
HString escaped(const HString& text) {
    return toQString(text).toHtmlEscaped().toStdString();
}

// The English text is also part of the key: "Folder" is looked up as "Details Folder". Whoever
// changes an English text here changes its key too. The result is already escaped.
HString word(const char* english, const char* rebranded = "") {
    return escaped(ToHString(worded("LocalService", "Details " + HString(english), english, rebranded)));
}

/// The word for a saved version.
HString save() {
    return word("Version", "Change");
}
HString milestone() {
    return word("Milestone", "Version");
}

// Takes finished HTML and escapes nothing. `tag` can't carry attributes, since it is repeated in
// the end tag.
HString element(const HString& tag, const HString& html) {
    return "<" + tag + ">" + html + "</" + tag + ">";
}

HString link(const HString& name, const HString& projectId, const HString& folderId,
             const HString& itemId = {}) {
    // A file's address is its folder's address with one more part, the file's id in Base64.
    // Without `itemId`, the link leads to the folder.
    return "<a href=\"" + escaped(folderPagePath(projectId, folderId)) +
           (itemId.empty() ? "" : "/" + Base64::encodeURLSafeBase64(itemId)) + "\">" + escaped(name) + "</a>";
}

HString link(const Item& item) {
    return link(item.name, item.projectId, item.folderId, item.id);
}

// An unknown user gives an empty text, which leaves the table cell blank.
HString person(const HString& id) {
    const auto user = service().user(id);
    return user ? escaped(user->name()) : HString();
}

// `time` counts milliseconds from the start of 1970. A 0 would also come out as a date, so
// `trashOf` checks for it before the call.
HString when(Time time) {
    return escaped(ToHString(timeText(QDateTime::fromMSecsSinceEpoch(time))));
}

HString row(std::initializer_list<HString> cells, const char* tag = "td") {
    HString html;
    for (const HString& cell : cells)
        html += element(tag, cell);
    return element("tr", html);
}

// Climbs through the parents until one isn't found, then joins the links from the top down. For C
// in B in A, the result is "A › B › C".
HString pathTo(const Folder& folder) {
    const auto parent = service().folder(folder.parentId);
    return (parent ? pathTo(*parent) + " › " : "") + link(folder.name, folder.projectId, folder.id);
}

/// The heading of a section. Its id is the English title.
HString heading(const char* title) {
    return "<h2 id=\"" + HString(title) + "\">" + word(title) + "</h2>";
}

/// Sends its request to the page itself. The browser then shows the page at `above`, the id of the heading or
/// button above this one, so that the user can go on there.
HString restoreButton(const HString& id, HString& above) {
    // `above` moves on with each button. If it starts as "Trash" and the ids are a and b, the
    // first form leads to "#Trash" and the second to "#a".
    const HString own = escaped(id), target = std::exchange(above, own);
    return "<form method=\"post\" id=\"" + own + "\" action=\"#" + target +
           "\"><button name=\"restore\" value=\"" + own + "\">" + word("Restore") + "</button></form>";
}

/// The deleted files and folders that the user can restore.
HString trashOf(const HString& projectId) {
    const char* const title = "Trash";
    HString rows, above = title;
    // Serves folders and files alike. `placeId` is the folder that held the deleted thing: without
    // that folder, or without at least the editor role in it, the row is left out. A deletion time
    // of 0 gives an empty cell.
    const auto add = [&](const auto& each, const HString& placeId, const HString& name) {
        const auto place = service().folder(placeId);
        const Time deleted = service().deletionTime(each.id);
        if (place && service().role(placeId) >= Role::editor)
            rows += row({escaped(name), pathTo(*place), deleted ? when(deleted) : HString(),
                         restoreButton(each.id, above)});
    };
    for (const Folder& each : service().trashedFolders(projectId))
        add(each, each.parentId, each.name + "/");
    // Must stay between the two loops. Here `rows` holds only folders, so the hint appears just
    // when a deleted folder is listed.
    const HString hint =
        rows.empty() ? HString() : element("p", word("Is a file missing here? Restore its folder first."));
    for (const Item& each : service().trashedItems(projectId))
        add(each, each.folderId, each.name + (each.extension.empty() ? "" : "." + each.extension));
    return rows.empty()
               ? rows
               : heading(title) + hint +
                     element("table", row({word("Name"), word("Folder"), word("Deleted"), ""}, "th") + rows);
}

// Finds the hub through the given project and lists the hub's archived projects. Where the user
// may not archive, the row stays but has no button.
HString archivedBeside(const HString& projectId) {
    const auto project = service().project(projectId);
    const char* const title = "Archived projects";
    HString rows, above = title;
    for (const Project& each : archivedProjects(project ? project->hubId : HString()))
        rows += row({escaped(each.name), when(each.modified),
                     service().mayArchive(each.id) ? restoreButton(each.id, above) : HString()});
    return rows.empty() ? rows : heading(title) + element("table", rows);
}

HString contentsOf(const Folder& folder) {
    // The heading row is always there, so an empty folder still shows a table. Folders come before
    // files and leave the version cell empty.
    HString rows = row({word("Name"), save(), word("Last updated"), word("By")}, "th");
    for (const Folder& each : service().folders(folder.id))
        rows += row({link(each.name + "/", each.projectId, each.id), "", when(each.modified),
                     person(each.createdBy)});
    for (const Item& each : service().items(folder.id))
        rows +=
            row({link(each), std::to_string(each.tipVersion), when(each.modified), person(each.modifiedBy)});
    // The trash and the archived projects are looked up for the project as a whole, so only the
    // page of a folder without a parent shows them.
    return element("table", rows) + (folder.parentId.empty()
                                         ? trashOf(folder.projectId) + archivedBeside(folder.projectId)
                                         : HString());
}

/// Lists those of the files that the user may see.
HString related(const char* title, const std::set<HString>& ids) {
    HString list, above = title;
    for (const HString& id : ids) {
        const auto item = service().item(id);
        // The state decides whether the user gets to see the file: one with an empty name is
        // skipped, just like an id without an item.
        const DesignState state = DesignStates::get()->ask(id);
        if (!item || state.name.empty())
            continue;
        const HString name = ToHString(state.name);
        // A file in the trash gets no link, since `detailsPage` returns nothing for it. It shows a
        // button instead if the user may restore it.
        list +=
            element("li", !state.isInTrash() ? link(name, item->projectId, item->folderId, id)
                                             : escaped(name) + " (" + word("in the trash") + ")" +
                                                   (state.mayRestore ? restoreButton(id, above) : HString()));
    }
    return list.empty() ? list : heading(title) + element("ul", list);
}

HString detailsOf(const Item& item) {
    HString html;
    // The picture is put into the page itself, so the browser needs no second request. If it can't
    // be read, the page simply has none.
    if (const auto picture = FileUtil::readTextFile(service().thumbnail(item.tipVersionId())))
        html += "<img alt=\"\" src=\"data:image/png;base64," + Base64::toBase64(*picture) + "\">";
    HString rows = row({save(), word("Description"), milestone(), word("Saved"), word("By")}, "th");
    for (const Version& each : service().versions(item.id))
        rows += row({std::to_string(each.number), escaped(each.description), escaped(each.milestone),
                     when(each.created), person(each.createdBy)});
    // Sets, so that each file is listed once. If versions 1 and 2 of a file both refer to this
    // item, `lineageOfVersion` turns both into the same id. The lists are therefore in the order
    // of the ids, not of the names.
    std::set<HString> uses, usedIn;
    for (const Reference& each : service().references(item.tipVersionId()))
        uses.insert(each.toItemId);
    for (const Reference& each : service().usedBy(item.id))
        usedIn.insert(lineageOfVersion(each.fromVersionId));
    return html + heading("History") + element("table", rows) + related("Uses", uses) +
           related("Used In", usedIn);
}

// Escapes `name`, but `path` and `body` must be finished HTML. The scroll margin keeps the heading
// or form that the address names after "#" 40% of the window's height below the top, so the rows
// above it stay in view.
HString page(const HString& name, const HString& path, const HString& body) {
    return "<!doctype html><meta charset=\"utf-8\"><meta name=\"color-scheme\" content=\"light dark\">" +
           element("title", escaped(name)) +
           element("style",
                   "body{font:14px/1.5 sans-serif;max-width:56em;margin:2em auto;padding:0 1em}"
                   "table{width:100%;border-collapse:collapse}img{max-width:256px}button{font:inherit}"
                   "form{display:inline;margin-left:1em}h2,form{scroll-margin-top:40vh}"
                   "th,td{padding:6px 8px;text-align:left;border-bottom:1px solid GrayText}") +
           element("nav", path) + element("h1", escaped(name)) + body;
}

/// Returns the id of the folder (2) or file (3) in the path of a page.
HString idIn(const HString& place, int index) {
    // In "p/data/X/Y", X has index 2 and Y has index 3. Padding is removed first, so ids are read
    // with or without it. A part that isn't there gives an empty id.
    return Base64::decodeURLSafeBase64(toQString(place).remove('=').split('/').value(index).toStdString());
}

}  // namespace

// Base64 for URLs has no slash, so `idIn` can split the path again whatever the folder's id
// contains. The project's id is inserted as it is.
HString folderPagePath(const HString& projectId, const HString& folderId) {
    return detailsPath + projectId + "/data/" + Base64::encodeURLSafeBase64(folderId);
}

HString detailsPage(const HString& place) {
    // Without a slash, `find` returns `npos` and the whole text is the project's id.
    const auto project = service().project(place.substr(0, place.find('/')));
    const HString folderId = idIn(place, 2), itemId = idIn(place, 3);
    const auto item = service().item(itemId);
    // For a file, the folder that holds it now counts, not the one in the path, so an address with
    // a former folder still works. A path with only a project leads to its root folder.
    const auto folder = service().folder(item                          ? item->folderId
                                         : folderId.empty() && project ? project->rootFolderId
                                                                       : folderId);
    // Covers files as well, since `folder` is then the one that holds the file.
    if (!folder || folder->trashed || service().role(folder->id) == Role::none)
        return {};
    // A path that names a file never falls back to the folder's page, even if the file is unknown
    // or in the trash.
    if (!itemId.empty())
        return item && !MissingXRefUtil::isInTrash(*item)
                   ? page(ToHString(DesignStates::get()->ask(item->id).name), pathTo(*folder),
                          detailsOf(*item))
                   : HString();
    return page(folder->name, pathTo(*folder), contentsOf(*folder));
}

HString refusedDetailsPage(const IString& reason) {
    return page(
        ToHString(StringTable::getLocalizedString("LocalService", "Details Refused", "Nothing was restored")),
        {}, element("p", escaped(ToHString(reason))));
}

HString missingDetailsPage(const HString& place) {
    const auto item = service().item(idIn(place, 3));
    // Only an existing file in a folder where the user has no role counts as closed. For other
    // places, `people` stays empty and the general sentence is shown.
    const bool isClosed = item && service().role(item->folderId) == Role::none;
    const HString people =
        isClosed ? ToHString(CloudBrowser::BlockedReferences::accessRequestTo(item->id).people) : HString();
    return page(ToHString(StringTable::getLocalizedString("LocalService", "Details Missing",
                                                          "This page can't be shown")),
                {},
                element("p", people.empty() ? word("It was deleted, or you have no access to it.")
                                            : word("You have no access to it. For access, ask") + " " +
                                                  escaped(people) + "."));
}

}  // namespace Ks::Store
