#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks {

/// A reference from one document to another.
class LinkInfo {
public:
    /// Derived links take over geometry instead of showing the other design.
    enum ELinkType { none = 0, own = 1, optional = 2, reference = 3, derived = 4 };
    enum EStatus { unresolved = 0, resolved = 1, missing = 3 };

    Attribute<IString> name;
    Attribute<int> linkType{reference};
    Attribute<int> status{unresolved};
    /// The file that holds the link, the file it names, and where that file was found.
    Attribute<IString> fromPath, toPath, resolvedToPath;
    Attribute<IString> lineageUrn, versionUrn, lineageId;
    /// Of another program's file.
    Attribute<bool> nonVeltraCADFile;
    /// Whether its holder keeps what it took from one version, as drawings and derived components do.
    bool keepsGeometry() const;

    IString attributeValue(const IString& key) const;
    void attributeValue(const IString& key, const IString& value);
    const std::map<IString, IString>& attributes() const { return attributes_; }

    class LinkMgr* linkMgr() const {
        return manager_;
    }
    /// The target, when it is open.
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
    int numLinks() const { return int(links_.size()); }
    bool hasLinks() const { return !links_.empty(); }

    /// A link to a document, which may not be saved yet. An existing one is answered again.
    std::shared_ptr<LinkInfo> addLink(Document* target, int linkType = LinkInfo::reference);
    void addLink(const std::shared_ptr<LinkInfo>& link);
    /// Leads an existing link to another file.
    bool updateLink(const IString& name, const IString& path, int linkType);
    /// The name that a link to this document has: stable for a lineage, so that it survives versions and
    /// copies.
    static IString getLinkName(const Document* target);
    void updateLinkName(const std::shared_ptr<LinkInfo>& link, const IString& name);
    bool removeLink(const IString& name);
    /// Opens what the links lead to, for reference. Links without a file stay unresolved; that is no error.
    void resolve(Status& status);
    /// Asks whether a design may show files that lie neither beside nor below it. Whoever sent it may want to
    /// get hold of them. Without this question none are shown.
    using FilesElsewhereQuestion = bool (*)(const Document& design, const std::vector<IString>& files);
    static void askAboutFilesElsewhere(FilesElsewhereQuestion question);

    /// The links that a file holds, without opening it. From any thread.
    static std::vector<std::shared_ptr<LinkInfo>> readLinksFromDisk(const IString& path);

    /// Undoes or redoes a change that a transaction has recorded as this property of the root instance.
    void replay(std::int64_t changeNumber, bool forward);
    IString nameOfChanged(std::int64_t changeNumber) const;
    /// Tells everybody that these links have come or gone.
    void announce(const std::set<IString>& names) const;
    static constexpr char changeProperty[] = "linkChange";

private:
    bool mayShow(const IString& file);
    /// Null removes the link. Inside a transaction the change can be undone.
    void change(const IString& name, const std::shared_ptr<LinkInfo>& link);

    struct LinkChange {
        std::shared_ptr<LinkInfo> before, after;
    };
    Document* const document_;
    std::vector<LinkChange> changes_;
    LinkInfos links_;
    /// Files that the user has chosen or agreed to, wherever they lie.
    std::set<IString> agreed_;
};

/// Finds the file that a link leads to. The one installed last is asked first, until it is destroyed.
class LinkResolverBase {
public:
    virtual ~LinkResolverBase();
    /// False: not found by this one.
    virtual bool onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) = 0;
};

/// By the link's own path, else beside the file that holds the link.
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

/// The forms of the cloud's ids. Pure text.
namespace LinkUtility {
inline constexpr wchar_t DocDisplayNameAttribute[] = L"DocDisplayName";
inline constexpr wchar_t xRefFolderName[] = L"XRefs";

bool isVersionURI(std::wstring_view text);
bool isLineageURI(std::wstring_view text);
inline bool isLineageURIOrVersionURI(std::wstring_view text) {
    return isLineageURI(text) || isVersionURI(text);
}
/// Empty for other texts.
IString versionURItoLineageURI(std::wstring_view version);
IString lineageURItoVersionURI(std::wstring_view lineage, int version);
/// 0 for other texts.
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

/// Whether the file is a copy that is only kept for designs that refer to it.
bool isReferencedFilePath(const IString& path);
/// The folder with the copies for one top-level design in which the file lies; else empty.
IString getContextFolderFilePath(const IString& path);
/// Whether the link leads to an older version than there is.
bool isSourceDocDirectlyOOD(const std::shared_ptr<LinkInfo>& link);
}  // namespace LinkUtility

}  // namespace Ks
