/*
 * Turns stored records into comments with JSON data, arranges them as trees of replies and caches
 * one tree per design. `TreeNode::make` builds a tree from a list, `sort` copies it in another
 * order and `toJson` writes it out. Finished trees are only read, and copies share their comments.
 * `CacheManager` therefore needs its lock just for the map, and callers can go on using a tree
 * that has been replaced.
 */
#include "Platform/Data/Comments/Comments.h"

namespace Ks::CloudBrowser::Comments {

Comment::Comment(Store::Comment record, IString actorName, HString designUrn, IString configuration)
    : record_(std::move(record)),
      actorName_(std::move(actorName)),
      designUrn_(std::move(designUrn)),
      configuration_(std::move(configuration)) {
    data_["id"] = record_.id;
    data_["actor"]["id"] = record_.authorId;
    data_["actor"]["name"] = actorName_;
    data_["body"] = record_.text;
    data_["published"] = record_.created;
    data_["updated"] = record_.modified;
    data_["parent"]["id"] = parentUrn();
    data_["parent"]["version"] = parentVersion();
    data_["parent"]["configuration"] = configuration_;
    // The sent properties only fill names that are still free, so a property called "id" or "body"
    // can't replace the value from the record.
    for (const JSONRef& more : JSONNode(record_.properties).children()) {
        if (!data_.exists(more.name()))
            data_[more.name()] = more;
    }
}

TreeNode* TreeNode::add(HString urn, std::shared_ptr<const Comment> comment) {
    // The vector holds pointers, so a node keeps its address when the vector grows. `parent_` and
    // the map in `make` rely on this.
    TreeNode* const child = children_.emplace_back(new TreeNode(std::move(urn))).get();
    child->comment_ = std::move(comment);
    child->parent_ = this;
    return child;
}

TreeNode::Pointer TreeNode::make(const HString& documentUrn, std::vector<Comment> comments) {
    const std::shared_ptr<TreeNode> root(new TreeNode(documentUrn));
    std::map<HString, TreeNode*> nodes;
    for (Comment& comment : comments) {
        // With A, a reply B to A, and a reply C to a missing comment, the design gets A and C, and
        // A gets B. A reply listed before its parent would also land at the top level.
        const auto parent = nodes.find(comment.parentUrn());
        // A copy, since the comment is moved into its node by the next statement.
        const HString urn = comment.urn();
        nodes[urn] = (parent == nodes.end() ? root.get() : parent->second)
                         ->add(urn, std::make_shared<const Comment>(std::move(comment)));
    }
    return root;
}

void TreeNode::copyChildren(const TreeNode& from, const Compare& isBefore) {
    std::vector<const TreeNode*> ordered;
    for (const auto& child : from.children_)
        ordered.push_back(child.get());
    // Compares the source nodes, whose parents are set, as `DateCompare` needs them. Equal
    // comments keep their order.
    std::stable_sort(ordered.begin(), ordered.end(), [&](const TreeNode* first, const TreeNode* second) {
        return isBefore(*first, *second);
    });
    for (const TreeNode* child : ordered)
        add(child->urn_, child->comment_)->copyChildren(*child, isBefore);
}

TreeNode::Pointer TreeNode::sort(const Pointer& tree, const Compare& isBefore) {
    if (!tree)
        return {};
    const std::shared_ptr<TreeNode> copy(new TreeNode(tree->urn_));
    copy->comment_ = tree->comment_;
    copy->copyChildren(*tree, isBefore);
    return copy;
}

const TreeNode* TreeNode::hasDecedent(std::string_view urn) const {
    for (const auto& child : children_) {
        if (child->urn_ == urn)
            return child.get();
        if (const TreeNode* found = child->hasDecedent(urn))
            return found;
    }
    return nullptr;
}

JSONNode TreeNode::toJson() const {
    // The duplicate receives the "comment" member, not the data that other trees may share.
    JSONNode json = comment_ ? comment_->data().duplicate() : JSONNode("[]");
    writeChildren(comment_ ? json["comment"] : json);
    return json;
}

void TreeNode::writeChildren(const JSONRef& list) const {
    list.makeEmptyArray();
    for (const auto& child : children_) {
        list.push_back(child->comment_->data());
        child->writeChildren(list[list.size() - 1]["comment"]);
    }
}

bool DateCompare::operator()(const TreeNode& first, const TreeNode& second) const {
    if (!first.comment() || !second.comment())
        return false;
    // Siblings have the same parent, so looking at the first is enough. Comments made at 10 and 20
    // are read as 20, 10 below a design, but as 10, 20 below a comment.
    const bool isAnswer = first.parentNode() && first.parentNode()->comment();
    const Store::Time one = first.comment()->record().created, other = second.comment()->record().created;
    return isAnswer ? one < other : one > other;
}

CacheManager* CacheManager::get() {
    static auto* instance = new CacheManager;
    return instance;
}

TreeNode::Pointer CacheManager::getCache(std::string_view urn) const {
    const std::lock_guard lock(mutex_);
    if (const auto tree = trees_.find(urn); tree != trees_.end())
        return tree->second;
    for (const auto& [document, tree] : trees_) {
        if (const TreeNode* node = tree->hasDecedent(urn))
            return {tree, node};
    }
    return {};
}

void CacheManager::keep(const TreeNode::Pointer& tree) {
    const std::lock_guard lock(mutex_);
    trees_[tree->urn()] = tree;
}

void CacheManager::forget(std::string_view documentUrn) {
    const std::lock_guard lock(mutex_);
    if (const auto tree = trees_.find(documentUrn); tree != trees_.end())
        trees_.erase(tree);
}

std::vector<HString> CacheManager::documents() const {
    const std::lock_guard lock(mutex_);
    // The list is a copy, so the caller can call `forget` while going through it.
    std::vector<HString> urns;
    for (const auto& [urn, tree] : trees_)
        urns.push_back(urn);
    return urns;
}

}  // namespace Ks::CloudBrowser::Comments
