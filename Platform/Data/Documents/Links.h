#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks {

/// A reference from one document to another.
class LinkInfo {
public:
    /// Derived links take geometry from the other design instead of showing it. The program makes only links
    /// of the types `reference` and `derived`. If a file has others, those of the type `own` are never
    /// opened, and the rest are opened like references.
    enum ELinkType { none = 0, own = 1, optional = 2, reference = 3, derived = 4 };
    enum EStatus { unresolved = 0, resolved = 1, missing = 3 };

    Attribute<IString> name;
    Attribute<int> linkType{reference};
    Attribute<int> status{unresolved};
    /// The file that holds the link, the file it names, and where that file was found.
    Attribute<IString> fromPath, toPath, resolvedToPath;
    /// The URNs of the target. `lineageId` is always set, `lineageUrn` only for a target in a project. A link
    /// to a component names the version that was shown at the last save, or none if that wasn't uploaded yet.
    /// It follows the newest version unless it is fixed (`EarlierVersions::isPinned`).
    Attribute<IString> lineageUrn, versionUrn, lineageId;
    /// Whether it leads to a file of another program.
    Attribute<bool> nonVeltraCADFile;
    /// Whether the document keeps the geometry of one version, as drawings and derived components do.
    bool keepsGeometry() const;
    /// The versions whose geometry is kept: first `versionUrn`, then those of its components, at any depth,
    /// that follow their newest versions. A lineage stands for a design that is shown in none of its
    /// versions, so that the geometry is out of date. Empty if an older program has stored the link.
    /// Also set if the link is fixed to an assembly that shows others than those with which it was saved.
    Attribute<std::vector<HString>> keptVersions;
    /// Has to be called after designs were copied, to name the copies in `keptVersions`. `copies` has their
    /// URNs by those of the originals: for each design its lineage, and the version that was copied.
    void keepCopies(const std::map<HString, HString>& copies);

    IString attributeValue(const IString& key) const;
    void attributeValue(const IString& key, const IString& value);
    const std::map<IString, IString>& attributes() const { return attributes_; }

    class LinkMgr* linkMgr() const {
        return manager_;
    }
    /// The target, if it is open.
    Document* toDocument() const;
    void resolveToDocument(Document* document);

private:
    friend class LinkMgr;
    class LinkMgr* manager_ = nullptr;
    PassiveRef<Document> document_;
    std::map<IString, IString> attributes_;
};

using LinkInfos = std::map<IString, std::shared_ptr<LinkInfo>>;

/// The references of one document.
class LinkMgr {
public:
    explicit LinkMgr(Document* document) : document_(document) {}

    static LinkMgr* get(Document* document) { return document->linkMgr(); }
    static LinkMgr* find(Document* document) { return document ? document->linkMgr() : nullptr; }

    Document* document() const { return document_; }
    const LinkInfos& allLinkInfos() const { return links_; }
    std::shared_ptr<LinkInfo> linkInfo(const IString& name) const;
    /// Returns null if the document has no link to this design. A link keeps its name when it is led to
    /// another design, so the name doesn't tell the design.
    std::shared_ptr<LinkInfo> linkTo(const IString& lineage) const;
    int numLinks() const { return int(links_.size()); }
    bool hasLinks() const { return !links_.empty(); }

    /// Makes a link to a document, which may be unsaved. Returns the existing link if there is one.
    std::shared_ptr<LinkInfo> addLink(Document* target, int linkType = LinkInfo::reference);
    void addLink(const std::shared_ptr<LinkInfo>& link);
    /// Leads an existing link to another file.
    bool updateLink(const IString& name, const IString& path, int linkType);
    /// The name that a link to this document has. All versions of a design have the same, but a copy with its
    /// own lineage has another one.
    static IString getLinkName(const Document* target);
    void updateLinkName(const std::shared_ptr<LinkInfo>& link, const IString& name);
    /// Leads the links to a component that was created in place to its new file, also the removed links that
    /// Undo can bring back.
    void followFirstSave(const Document& component);
    bool removeLink(const IString& name);
    /// Also removes the components that show the linked designs, since they would be empty.
    void removeWithComponents(const std::set<IString>& names);
    /// Components with unsaved changes that the design no longer contains. Saving the design still saves
    /// them, and closing it asks about them. Those with a tab of their own are left out.
    std::vector<Document*> removedComponents() const;
    /// Opens the targets of the links as references. A link whose file isn't found gets the status `missing`,
    /// which is no error.
    void resolve(Status& status);
    /// Sets the function that asks the user whether a design may show files that lie neither beside nor below
    /// it. A design from somebody else could have links to the user's private files, so these are only shown
    /// if the user agrees.
    using FilesElsewhereQuestion = bool (*)(const Document& design, const std::vector<IString>& files);
    static void askAboutFilesElsewhere(FilesElsewhereQuestion question);

    /// The links that a file holds, without opening it. Can be called on any thread.
    static std::vector<std::shared_ptr<LinkInfo>> readLinksFromDisk(const IString& path);

    /// Undoes or redoes a change of a link. A transaction records the number of the change as the property
    /// `changeProperty` of the root instance.
    void replay(std::int64_t changeNumber, bool forward);
    IString nameOfChanged(std::int64_t changeNumber) const;
    /// Fires the event that these links were added or removed.
    void announce(const std::set<IString>& names) const;
    static constexpr char changeProperty[] = "linkChange";

private:
    bool mayShow(const IString& file);
    /// Sets a link, or removes it with null. Inside a transaction the change can be undone.
    void change(const IString& name, const std::shared_ptr<LinkInfo>& link);
    void place(const IString& name, const std::shared_ptr<LinkInfo>& link);

    struct LinkChange {
        std::shared_ptr<LinkInfo> before, after;
    };
    Document* const document_;
    std::vector<LinkChange> changes_;
    LinkInfos links_;
    /// Removed components that had unsaved changes, and the designs in which the user had edited them.
    std::vector<std::pair<PassiveRef<Document>, PassiveRef<Document>>> removed_;
    /// Files outside the design's folder that the user has chosen or has agreed to show.
    std::set<IString> agreed_;
};

/// Finds the file of a link. `LinkResolverMgr` first asks the resolver that was added last.
class LinkResolverBase {
public:
    virtual ~LinkResolverBase();
    /// Returns false when it doesn't know the file.
    virtual bool onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) = 0;
};

/// Uses the link's own path, or looks beside the file that has the link.
class LocalPathLinkResolver : public LinkResolverBase {
public:
    bool onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) override;
};

class LinkResolverMgr {
public:
    static LinkResolverMgr* get();
    void setHighestPriorityLinkResolver(LinkResolverBase* resolver);
    void remove(LinkResolverBase* resolver);
    bool fullPath(const std::shared_ptr<LinkInfo>& link, IString& path) const;

private:
    LinkResolverMgr() = default;
    std::vector<LinkResolverBase*> resolvers_;
};

/// Converts the ids that the cloud uses.
namespace LinkUtility {
inline constexpr wchar_t DocDisplayNameAttribute[] = L"DocDisplayName";
/// The id of the component's save that the design was saved with, if that hadn't arrived in its project yet.
inline constexpr wchar_t AwaitedSaveAttribute[] = L"AwaitedSave";
/// The lineage of the component from which the link was led to a design that was saved elsewhere. Kept
/// only until a save of the assembly in its place has decided between the two.
inline constexpr wchar_t FormerDesignAttribute[] = L"FormerDesign";
/// Set if the design was recovered with the link, and its last save doesn't have it.
inline constexpr wchar_t RecoveredAttribute[] = L"Recovered";
inline constexpr wchar_t xRefFolderName[] = L"XRefs";

bool isVersionURI(std::wstring_view text);
bool isLineageURI(std::wstring_view text);
inline bool isLineageURIOrVersionURI(std::wstring_view text) {
    return isLineageURI(text) || isVersionURI(text);
}
/// Empty if the text isn't an id of the expected kind.
IString versionURItoLineageURI(std::wstring_view version);
IString lineageURItoVersionURI(std::wstring_view lineage, int version);
/// 0 if the text isn't the id of a version.
int versionNumFromVersionURI(std::wstring_view version);
HString versionURItoLineageURI(std::string_view version);
HString lineageURItoVersionURI(std::string_view lineage, int version);
int versionNumFromVersionURI(std::string_view version);
inline bool isVersionURI(std::string_view text) {
    return isVersionURI(ToIString(text));
}
inline bool isLineageURI(std::string_view text) {
    return isLineageURI(ToIString(text));
}

/// Whether the path ends in "XRefs/<folder>/<file>", so that the file is only a copy of a referenced design.
/// The program itself creates no such folder, but the user can open a file from one.
bool isReferencedFilePath(const IString& path);
/// The path of such a file up to "<folder>"; empty for other files.
IString getContextFolderFilePath(const IString& path);
/// Whether the link leads to a file of this computer, but not to this one. Two files have the same lineage if
/// one is a copy of the other.
bool namesOtherFile(const LinkInfo& link, const IString& path);
/// The file of a link: its own path, or else the same design beside the file that has the link. Empty if
/// there is none.
std::filesystem::path fileOf(const LinkInfo& link);
/// Whether the link leads to a version that is not the latest one.
bool isSourceDocDirectlyOOD(const std::shared_ptr<LinkInfo>& link);
}  // namespace LinkUtility

}  // namespace Ks
