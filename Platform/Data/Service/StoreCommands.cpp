#include "Platform/Base/Json.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Service/LocalServiceData.h"

namespace Ks {

using namespace Store;

namespace {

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
    for (const Hub& hub : data_->read([](Database& db) { return db.all<Hub>("ORDER BY created"); })) {
        JSONNode hubNode;
        hubNode["id"] = hub.id;
        hubNode["name"] = hub.name;
        hubNode["projects"].makeEmptyArray();
        for (const Project& project : data_->read([&](Database& db) {
                 return db.all<Project>("WHERE hub = ? ORDER BY name COLLATE NOCASE", hub.id);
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

namespace {

const TextCommandSubjectArea area("Store", "The local service");

const TextCommandFunction treeCommand("Store", "Tree",
                                      "Lists hubs, projects, folders, items and versions as JSON.",
                                      "Store.Tree", [](const TextCommandParameters&) {
                                          return TextCommandResult(0, ToIString(LocalService::get()->tree()));
                                      });

}  // namespace
}  // namespace Ks
