#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Data/Service/Records.h"

#include <functional>
#include <map>
#include <memory>
#include <mutex>

/// The comments on designs.
namespace Ks::CloudBrowser::Comments {

enum ChangeType { unchanged = 0, added = 1, removed = 2, updated = 3 };

/// One comment, without its replies.
class Comment {
public:
    /// `designUrn` is the design whose list has the comment. If the comment was made on one of its
    /// configurations, the record has that one, and `configuration` is its name.
    Comment(Store::Comment record, IString actorName, HString designUrn, IString configuration = {});

    const HString& urn() const { return record_.id; }
    const HString& designUrn() const { return designUrn_; }
    const IString& configuration() const { return configuration_; }
    /// The comment that this one replies to; for other comments the design.
    const HString& parentUrn() const { return record_.parentId.empty() ? designUrn_ : record_.parentId; }
    /// The version of the design, or of its configuration, that was commented.
    HString parentVersion() const {
        return record_.version > 0 ? std::to_string(record_.version) : HString();
    }
    const IString& actorName() const { return actorName_; }
    IString body() const { return ToIString(record_.text); }
    bool hasAttachment() const { return data_.exists("image"); }
    const Store::Comment& record() const { return record_; }

    /// {"id", "actor": {"id", "name"}, "body", "published", "updated", "parent": {"id", "version",
    /// "configuration"}}, and what was sent with the comment: "layoutName", "camera", "links", "image".
    const JSONNode& data() const { return data_; }

private:
    Store::Comment record_;
    IString actorName_;
    HString designUrn_;
    IString configuration_;
    JSONNode data_;
};

/// A design with its comments, or a comment with its replies. Trees never change: new comments make a new
/// tree. A pointer to a node keeps its whole tree alive.
class TreeNode {
public:
    using Pointer = std::shared_ptr<const TreeNode>;
    /// Whether the first comes before the second among its siblings.
    using Compare = std::function<bool(const TreeNode&, const TreeNode&)>;

    /// The comments must be sorted by time. Those whose parent is missing are put at the top level.
    static Pointer make(const HString& documentUrn, std::vector<Comment> comments);
    static Pointer sort(const Pointer& tree, const Compare& isBefore);

    const HString& urn() const { return urn_; }
    /// Null for the root, which is the design itself.
    const Comment* comment() const { return comment_.get(); }
    const TreeNode* parentNode() const { return parent_; }
    const std::vector<std::unique_ptr<TreeNode>>& children() const { return children_; }
    /// The node below this one that has the URN.
    const TreeNode* hasDecedent(std::string_view urn) const;
    /// Returns the data of a comment, with the list of its replies as "comment". For a design, returns the
    /// list of its comments.
    JSONNode toJson() const;

private:
    explicit TreeNode(HString urn) : urn_(std::move(urn)) {}
    TreeNode* add(HString urn, std::shared_ptr<const Comment> comment);
    void copyChildren(const TreeNode& from, const Compare& isBefore);
    void writeChildren(const JSONRef& list) const;

    HString urn_;
    std::shared_ptr<const Comment> comment_;
    const TreeNode* parent_ = nullptr;
    std::vector<std::unique_ptr<TreeNode>> children_;
};

/// The order in which users read comments: the newest comment first, but its replies from the oldest to the
/// newest.
struct DateCompare {
    bool operator()(const TreeNode& first, const TreeNode& second) const;
};

/// The cached comments, by design. Can be used on any thread.
class CacheManager {
public:
    static CacheManager* get();

    /// The tree of a design, or the node of a comment in one; null when it isn't known.
    TreeNode::Pointer getCache(std::string_view urn) const;
    void keep(const TreeNode::Pointer& tree);
    void forget(std::string_view documentUrn);
    std::vector<HString> documents() const;

private:
    mutable std::mutex mutex_;
    std::map<HString, TreeNode::Pointer, std::less<>> trees_;
};

}  // namespace Ks::CloudBrowser::Comments
