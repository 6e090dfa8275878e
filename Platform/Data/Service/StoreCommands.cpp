/*
 * Turns the stored hubs, projects, folders, items and versions into one JSON text, checks them for
 * damage, and offers both as text commands, next to two that change how the local service behaves.
 * The tree grows from the outside in: hubs and projects are queried here, then `describeFolder`
 * descends from each project's root folder. The check goes from the database to its rows and then
 * to the content files, and collects its findings in one `Status`.
 */
#include "Platform/Base/Json.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Service/LocalServiceData.h"

namespace Ks {

using namespace Store;

namespace {

// Fills the node that it is given instead of returning one, so the same code serves a project,
// whose node stands for its root folder, and each folder below. Both arrays are created before
// anything is added, so an empty folder still has "folders" and "items".
void describeFolder(const LocalService& service, const HString& id, const JSONRef& place) {
    place["folders"].makeEmptyArray();
    for (const auto& folder : service.folders(id)) {
        JSONNode node;
        node["id"] = folder.id;
        node["name"] = folder.name;
        describeFolder(service, folder.id, node);
        place["folders"].push_back(node);
    }
    place["items"].makeEmptyArray();
    for (const Item& item : service.items(id)) {
        JSONNode node;
        node["id"] = item.id;
        node["name"] = item.name;
        node["extension"] = item.extension;
        node["versions"].makeEmptyArray();
        for (const Version& version : service.versions(item.id)) {
            JSONNode row;
            row["number"] = version.number;
            row["size"] = version.size;
            row["description"] = version.description;
            row["milestone"] = version.milestone;
            node["versions"].push_back(row);
        }
        place["items"].push_back(node);
    }
}

}  // namespace

HString LocalService::tree() const {
    JSONNode tree;
    tree["hubs"].makeEmptyArray();
    // Hubs come in the order of their creation, projects by name. The project query filters by hub
    // alone, so archived projects are listed too and can be told apart by "archived".
    for (const Hub& hub : data_->read([](Database& db) { return db.all<Hub>("ORDER BY created"); })) {
        JSONNode hubNode;
        hubNode["id"] = hub.id;
        hubNode["name"] = hub.name;
        hubNode["projects"].makeEmptyArray();
        for (const Project& project : data_->read([&](Database& db) {
                 return db.all<Project>("WHERE hub = ? ORDER BY name COLLATE NAMES", hub.id);
             })) {
            JSONNode node;
            node["id"] = project.id;
            node["name"] = project.name;
            node["kind"] = project.kind;
            node["archived"] = project.archived;
            describeFolder(*this, project.rootFolderId, node);
            hubNode["projects"].push_back(node);
        }
        tree["hubs"].push_back(hubNode);
    }
    return tree.stringify(true);
}

Status LocalService::check() const {
    Status status;
    const auto report = [&](const HString& what, const HString& where) {
        status.addError(ToIString(what + ": " + where), "DAMAGED");
    };
    const HString database = data_->read(
        [](Database& db) { return db.value<HString>("PRAGMA integrity_check").value_or("unreadable"); });
    if (database != "ok")
        report("database", database);
    // Version 3 of an item called "Bracket" becomes "Bracket v3, " and its id. If the item's row
    // is gone, the id alone has to do.
    const auto nameOfVersion = [this](const Version& version) {
        const auto item = this->item(version.itemId);
        return (item ? item->name + " v" + std::to_string(version.number) + ", " : "") + version.id;
    };
    // Finds items whose folder doesn't exist or whose `tipVersion` isn't their highest version
    // number. With versions 1 to 3 and a `tipVersion` of 4, "3 IS NOT 4" holds and the item is
    // reported. An item without versions has the maximum NULL: comparing it with `<>` would yield
    // NULL and hide the item, while IS NOT reports it.
    for (const HString& item : data_->read([](Database& db) {
             return db.values<HString>(
                 "SELECT name || ', ' || id FROM items WHERE folder NOT IN (SELECT id FROM folders) OR "
                 "(SELECT max(number) FROM versions WHERE item = items.id) IS NOT tipVersion");
         }))
        report("item without its place or version", item);
    for (const Version& version : data_->read([](Database& db) { return db.all<Version>(""); })) {
        // Files are named after the hash of their content, so hashing one again must yield its
        // name. Empty names are skipped.
        for (const HString& name : {version.content, version.thumbnail}) {
            HString hash;
            if (!name.empty() && (hashFile(data_->contents->path(name), hash).isError() || hash != name))
                report("content", nameOfVersion(version));
        }
    }
    return status;
}

namespace {

const TextCommandSubjectArea area("Store", "The local service");

const TextCommandFunction treeCommand("Store", "Tree",
                                      "Lists hubs, projects, folders, items and versions as JSON.",
                                      "Store.Tree", [](const TextCommandParameters&) {
                                          // A script that has just saved a design expects it in the list.
                                          const auto* const files = CloudService::CloudFileStore::get();
                                          waitUnlessClosing([files] { return !files->isUploading(); });
                                          // Replaces whatever was left in `readError`. It is
                                          // looked at only after the tree was read: if it holds an
                                          // error by then, the list is dropped and the error is
                                          // the result.
                                          Store::readError = LocalService::get()->checkFolder();
                                          const HString tree = LocalService::get()->tree();
                                          return readError.isError() ? TextCommandResult(readError)
                                                                     : TextCommandResult(0, ToIString(tree));
                                      });

const TextCommandFunction answersCommand(
    "Store", "Answers",
    "How the service answers requests: good, slow, failing, nonsense, absent, or an HTTP code.",
    "Store.Answers <how> [milliseconds] [operation]", [](const TextCommandParameters& parameters) {
        // `Store.Answers slow` passes 2000, `Store.Answers slow 500` passes 500.
        const int milliseconds = parameters[1].empty() ? 2000 : parameters.parameterAsInt(1);
        return TextCommandResult(
            LocalService::get()->answers(ToHString(parameters[0]), milliseconds, ToHString(parameters[2])));
    });

const TextCommandFunction diskCommand("Store", "Disk",
                                      "What changes of the stored data meet: a good, full or read-only disk.",
                                      "Store.Disk <state>", [](const TextCommandParameters& parameters) {
                                          return TextCommandResult(
                                              LocalService::get()->disk(ToHString(parameters[0])));
                                      });

const TextCommandFunction checkCommand("Store", "Check",
                                       "Reads everything that is stored and reports damage.", "Store.Check",
                                       [](const TextCommandParameters&) {
                                           return TextCommandResult(LocalService::get()->check());
                                       });

}  // namespace
}  // namespace Ks
