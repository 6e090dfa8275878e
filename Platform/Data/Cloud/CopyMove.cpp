#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks::CloudBrowser {

namespace {

/// Copies items and folders, and keeps the references among what was copied.
class Copier {
public:
    explicit Copier(bool withReferences, bool withDrawings)
        : withReferences_(withReferences), withDrawings_(withDrawings) {}

    Status item(const HString& id, const HString& folderId) {
        if (copies_.contains(id))
            return {};
        Store::Item copy;
        Status status = service_.copyItem(id, folderId, {}, copy);
        if (status.isError())
            return status;
        copies_[id] = copy.id;
        if (withReferences_) {
            for (const auto& reference : service_.references(copy.tipVersionId()))
                status += item(reference.toItemId, folderId);
        }
        if (withDrawings_) {
            for (const auto& drawing : service_.usedBy(id)) {
                if (drawing.kind == "DRAWING")
                    status += item(Store::lineageOfVersion(drawing.fromVersionId), folderId);
            }
        }
        return status;
    }

    Status folder(const HString& id, const HString& parentId) { return write(read(id), parentId); }

    Status connect() {
        Status status;
        for (const auto& [source, copy] : copies_) {
            const HString version = Store::versionId(copy, 1);
            for (const auto& reference : service_.references(version)) {
                if (const auto copied = copies_.find(reference.toItemId); copied != copies_.end())
                    status += service_.changeReference(version, copied->first, copied->second);
            }
        }
        return status;
    }

private:
    struct Tree {
        HString name;
        std::vector<Store::Item> items;
        std::vector<Tree> folders;
    };

    /// All of it first, since the copy may go into the folder itself.
    Tree read(const HString& id) const {
        const auto folder = service_.folder(id);
        Tree tree{folder ? folder->name : HString(), service_.items(id), {}};
        for (const auto& each : service_.folders(id))
            tree.folders.push_back(read(each.id));
        return tree;
    }

    Status write(const Tree& tree, const HString& parentId) {
        Store::Folder copy;
        Status status = service_.createFolder(parentId, tree.name, copy);
        for (int number = 2; status.matchingError("NAME_TAKEN"); ++number)
            status = service_.createFolder(parentId, tree.name + " (" + std::to_string(number) + ")", copy);
        if (status.isError())
            return status;
        for (const auto& each : tree.items)
            status += item(each.id, copy.id);
        for (const Tree& each : tree.folders)
            status += write(each, copy.id);
        return status;
    }

    LocalService& service_ = *LocalService::get();
    const bool withReferences_, withDrawings_;
    std::map<HString, HString> copies_;
};

bool includes(const JSONRef& item, std::string_view what) {
    return std::ranges::any_of(item["includes"].children(),
                               [&](const JSONRef& each) { return each.asHString() == what; });
}

}  // namespace

Status Browser::doCopyMove(bool move, const HString& itemsJson, const IString& destinationJson) {
    const JSONNode destination(ToHString(destinationJson));
    if (destination["canceled"].asBool())
        return {};
    HString target = destination["rootFolder"]["fd"].asHString();
    if (target.empty())
        target = destination["fd"].asHString(destination["folderId"].asHString());

    LocalService& service = *LocalService::get();
    const JSONNode items(itemsJson);
    const JSONRef first = items[0];
    Copier copier(includes(first, "XREFS"), includes(first, "DRAWINGS"));
    Status status;
    for (const JSONRef& item : items.children()) {
        const HString id = item["id"].asHString();
        const bool isFolder = item["isFolder"].asBool(Store::isFolderId(id));
        if (move)
            status += isFolder ? service.moveFolder(id, target) : service.moveItem(id, target);
        else
            status += isFolder ? copier.folder(id, target) : copier.item(id, target);
    }
    status += copier.connect();
    return status;
}

}  // namespace Ks::CloudBrowser
