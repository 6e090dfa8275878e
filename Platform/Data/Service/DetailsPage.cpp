#include "Platform/Data/Service/DetailsPage.h"

#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/Trash.h"

#include <QtCore/QDateTime>

namespace Ks::Store {

namespace {

const LocalService& service() {
    return *LocalService::get();
}

HString escaped(const HString& text) {
    return toQString(text).toHtmlEscaped().toStdString();
}

HString word(const char* english) {
    return escaped(
        ToHString(StringTable::getLocalizedString("LocalService", "Details " + HString(english), english)));
}

/// The word for a saved version.
HString save() {
    return word(Utility::isVersionRebrandingEnabled() ? "Change" : "Version");
}
HString milestone() {
    return word(Utility::isVersionRebrandingEnabled() ? "Version" : "Milestone");
}

HString element(const HString& tag, const HString& html) {
    return "<" + tag + ">" + html + "</" + tag + ">";
}

HString link(const HString& name, const HString& projectId, const HString& folderId,
             const HString& itemId = {}) {
    return "<a href=\"" + escaped(folderPagePath(projectId, folderId)) +
           (itemId.empty() ? "" : "/" + Base64::encodeURLSafeBase64(itemId)) + "\">" + escaped(name) + "</a>";
}

HString link(const Item& item) {
    return link(item.name, item.projectId, item.folderId, item.id);
}

HString person(const HString& id) {
    const auto user = service().user(id);
    return user ? escaped(user->name()) : HString();
}

HString when(Time time) {
    return escaped(ToHString(timeText(QDateTime::fromMSecsSinceEpoch(time))));
}

HString row(std::initializer_list<HString> cells, const char* tag = "td") {
    HString html;
    for (const HString& cell : cells)
        html += element(tag, cell);
    return element("tr", html);
}

HString pathTo(const Folder& folder) {
    const auto parent = service().folder(folder.parentId);
    return (parent ? pathTo(*parent) + " › " : "") + link(folder.name, folder.projectId, folder.id);
}

/// A form without an address sends its request to the page itself.
HString restoreButton(const HString& id) {
    return "<form method=\"post\"><button name=\"restore\" value=\"" + escaped(id) + "\">" + word("Restore") +
           "</button></form>";
}

/// The deleted files and folders that the user can restore.
HString trashOf(const HString& projectId) {
    HString rows;
    const auto add = [&rows](const auto& each, const HString& placeId, const HString& name) {
        if (service().role(placeId) >= Role::editor)
            rows += row({escaped(name), when(each.modified), restoreButton(each.id)});
    };
    for (const Folder& each : service().trashedFolders(projectId))
        add(each, each.parentId, each.name + "/");
    const HString hint =
        rows.empty() ? HString() : element("p", word("Is a file missing here? Restore its folder first."));
    for (const Item& each : service().trashedItems(projectId))
        add(each, each.folderId, each.name);
    return rows.empty() ? rows : element("h2", word("Trash")) + hint + element("table", rows);
}

HString archivedBeside(const HString& projectId) {
    const auto project = service().project(projectId);
    HString rows;
    for (const Project& each : archivedProjects(project ? project->hubId : HString()))
        rows += row({escaped(each.name), when(each.modified), restoreButton(each.id)});
    return rows.empty() ? rows : element("h2", word("Archived projects")) + element("table", rows);
}

HString contentsOf(const Folder& folder) {
    HString rows = row({word("Name"), save(), word("Last updated"), word("By")}, "th");
    for (const Folder& each : service().folders(folder.id))
        rows += row({link(each.name + "/", each.projectId, each.id), "", when(each.modified),
                     person(each.createdBy)});
    for (const Item& each : service().items(folder.id))
        rows +=
            row({link(each), std::to_string(each.tipVersion), when(each.modified), person(each.modifiedBy)});
    return element("table", rows) + (folder.parentId.empty()
                                         ? trashOf(folder.projectId) + archivedBeside(folder.projectId)
                                         : HString());
}

/// Lists those of the files that the user may see.
HString related(const char* title, const std::set<HString>& ids) {
    HString list;
    for (const HString& id : ids) {
        const auto item = service().item(id);
        const DesignState state = DesignStates::get()->ask(id);
        if (!item || state.name.empty())
            continue;
        const HString name = ToHString(state.name);
        list += element("li", !state.isInTrash() ? link(name, item->projectId, item->folderId, id)
                                                 : escaped(name) + " (" + word("in the trash") + ")" +
                                                       (state.mayRestore ? restoreButton(id) : HString()));
    }
    return list.empty() ? list : element("h2", word(title)) + element("ul", list);
}

HString detailsOf(const Item& item) {
    HString html;
    if (const auto picture = FileUtil::readTextFile(service().thumbnail(item.tipVersionId())))
        html += "<img alt=\"\" src=\"data:image/png;base64," + Base64::toBase64(*picture) + "\">";
    HString rows = row({save(), word("Description"), milestone(), word("Saved"), word("By")}, "th");
    for (const Version& each : service().versions(item.id))
        rows += row({std::to_string(each.number), escaped(each.description), escaped(each.milestone),
                     when(each.created), person(each.createdBy)});
    std::set<HString> uses, usedIn;
    for (const Reference& each : service().references(item.tipVersionId()))
        uses.insert(each.toItemId);
    for (const Reference& each : service().usedBy(item.id))
        usedIn.insert(lineageOfVersion(each.fromVersionId));
    return html + element("h2", word("History")) + element("table", rows) + related("Uses", uses) +
           related("Used In", usedIn);
}

HString page(const HString& name, const Folder& folder, const HString& body) {
    return "<!doctype html><meta charset=\"utf-8\"><meta name=\"color-scheme\" content=\"light dark\">" +
           element("title", escaped(name)) +
           element("style",
                   "body{font:14px/1.5 sans-serif;max-width:56em;margin:2em auto;padding:0 1em}"
                   "table{width:100%;border-collapse:collapse}img{max-width:256px}button{font:inherit}"
                   "form{display:inline;margin-left:1em}"
                   "th,td{padding:6px 8px;text-align:left;border-bottom:1px solid GrayText}") +
           element("nav", pathTo(folder)) + element("h1", escaped(name)) + body;
}

}  // namespace

HString folderPagePath(const HString& projectId, const HString& folderId) {
    return detailsPath + projectId + "/data/" + Base64::encodeURLSafeBase64(folderId);
}

HString detailsPage(const HString& place) {
    const QStringList parts = toQString(place).remove('=').split('/');
    const auto id = [&](int index) { return Base64::decodeURLSafeBase64(parts.value(index).toStdString()); };
    const auto project = service().project(parts.front().toStdString());
    const auto item = service().item(id(3));
    const auto folder = service().folder(item                       ? item->folderId
                                         : id(2).empty() && project ? project->rootFolderId
                                                                    : id(2));
    if (!folder || folder->trashed || service().role(folder->id) == Role::none)
        return {};
    if (parts.size() > 3)
        return item && !MissingXRefUtil::isInTrash(*item)
                   ? page(ToHString(DesignStates::get()->ask(item->id).name), *folder, detailsOf(*item))
                   : HString();
    return page(folder->name, *folder, contentsOf(*folder));
}

}  // namespace Ks::Store
