#pragma once

#include "Platform/Base/Paths.h"
#include "Platform/Data/Documents/Document.h"

#include <optional>
#include <unordered_map>
#include <unordered_set>

namespace Ks {

using DocumentSet = std::unordered_set<const Document*>;

/// The open documents, in the order in which they were opened: the newest is the last.
class DocumentMgr {
public:
    static DocumentMgr* get();

    /// The list stays the same if documents are opened or closed meanwhile.
    std::vector<Document*> openDocuments() const;
    int documents() const { return int(documents_.size()); }
    Document* document(int index) const;
    /// The open document of a file, whatever path leads to it. Two documents with one file would overwrite
    /// each other's work.
    Document* document(const IString& path) const;
    Document* document(const std::filesystem::path& path) const { return document(ToIString(path)); }
    int documents(const boost::uuids::uuid& identifier) const;
    Document* document(const boost::uuids::uuid& identifier, int index = 0) const;
    Document* documentBySessionWideId(std::uint32_t id) const;
    std::vector<Document*> documentsByUrl(const IString& url) const;
    /// The open documents with this lineage, in all versions. Exported copies are files of their own, though
    /// they have the same lineage, so they count only when asked for.
    int documentsByLineage(const IString& lineage, std::vector<Document*>& found) const;
    std::vector<Document*> documentsByLineage(const IString& lineage, bool withExportedCopies = false) const;
    /// The document that a person means: by its path, its name, or the beginning of the name.
    Document* bestDocument(const IString& text) const;
    std::vector<Document*> dirtyDocuments() const;
    /// Whether the pointer is one of the open documents. It is compared, never dereferenced.
    bool isValid(const Document* document) const;

    /// Creates a new design. Returns null on failure, with the reason in the status.
    Document* create(AssetType* type, Status& status, const IString& name = {});
    Document* create(AssetType* type, const AssetSubType* subType, Status& status, const IString& name);
    /// Creates a new design with the content of another file.
    Document* create(const IString& templatePath, Status& status);
    /// Adds a document that was made elsewhere, for example by a translator, to the open ones.
    Document* addNew(const StrongRef<Document>& document);
    /// Opens a file, or returns its document if it is open already. With `noUI` it is opened in the
    /// background, as a reference or for a script. With `noGraphics`, nothing is prepared for drawing it, and
    /// saving it makes no new thumbnail.
    Document* open(const IString& path, bool noUI, bool noGraphics, Status& status,
                   const std::shared_ptr<RelationshipGraph>& graph = {});
    Document* open(const IString& path, Status& status,
                   const std::shared_ptr<RelationshipGraph>& graph = {}) {
        return open(path, false, false, status, graph);
    }

    /// Opens a component for the designs that have shown it, without unsaved changes, in the version that
    /// `EarlierVersions::openVersion` returns for these arguments. Returns null if it can't be opened.
    Document* openStored(const IString& path, const IString& url, const HString& base, bool noGraphics);

    /// The document that text commands use when they name none: the last one that a user or a script has
    /// opened, created or activated. Designs that were only opened as references never are.
    Document* currentDocument() const { return current_.get(); }
    void currentDocument(Document* document) { current_ = document; }

    int documentTypes() const;
    const DocumentType* documentType(int index) const;
    /// The type with this identifier or extension, with or without its dot.
    const DocumentType* documentType(std::string_view key) const;
    const DocumentType* documentType(std::wstring_view key) const { return documentType(ToHString(key)); }

    /// If the document shows the design as it was at an earlier time, that time, such as
    /// "2026-03-01T12:00:00.000Z"; otherwise empty.
    HString documentTimestamp(const Document* document) const;
    void documentTimestamp(const Document* document, const HString& time);
    /// Changes the references of the open documents to a file that was moved.
    void remap(const IString& oldPath, const IString& newPath);
    /// Reads a design without opening it. If its copy in the cache is damaged, it is downloaded again. With
    /// `toBeShown`, also prepares what the first picture needs.
    static StrongRef<Document> loadOrFetchAgain(const IString& path, bool toBeShown, Status& status);
    /// The last part of the design's lineage URN. The recovery copies of a design and of its components share
    /// a `contextFolderName`, which begins with it.
    IString getContextFolderName(const Document* document) const;
    std::vector<Asset*> getAssetsInMemory() const;

    /// New data of the link `name`, which replace the former data even if they are empty. `versionUrn` is
    /// ignored for a link without a version, which always follows the newest one. With an empty `name`, the
    /// lineage and the display name of the design itself.
    struct UpdateLinkInfo {
        IString name, path, lineageUrn, versionUrn, displayName;
        std::vector<HString> keptVersions;
        /// Whether the link had kept a chosen version, and now follows the newest one.
        bool unpins = false;
        auto operator<=>(const UpdateLinkInfo&) const = default;
    };
    /// Changes the references of a file that is not open. The links in `unrepairedNames` stay as they are;
    /// the import of an archive names those whose targets it hasn't found. With `placedInCache`, the file
    /// also gets a new identifier, because it becomes a design of its own. `properties` replaces the JSON
    /// text that `DesignFile::readProperties` returns. Can be called on any thread.
    bool updateLinkInfoOnDisk(const IString& path, const std::set<IString>& unrepairedNames,
                              const std::set<UpdateLinkInfo>& updates, bool placedInCache,
                              const std::optional<HString>& properties = {});

private:
    friend class Document;
    DocumentMgr() = default;
    Document* add(StrongRef<Document> document);
    Document* openLoaded(const StrongRef<Document>& document, bool noUI, bool noGraphics, Status& status,
                         const std::shared_ptr<RelationshipGraph>& graph = {});
    /// Must be called after each change of an open document's path.
    void noteFile(Document* document);
    void remove(Document* document);
    void takeOut(const StrongRef<Document>& document);
    void keepForReference(Document* closed);
    void closeChangedInside(Document* closed);
    void closeUnusedReferences(const DocumentSet& decided = {});
    DocumentSet documentsInUse() const;

    std::vector<StrongRef<Document>> documents_;
    /// The open documents by their files, as paths without symbolic links. Documents without a file come
    /// first.
    std::multimap<IString, Document*> byFile_;
    std::unordered_map<const Document*, std::multimap<IString, Document*>::iterator> files_;
    PassiveRef<Document> current_;
    std::map<std::uint32_t, HString> timestamps_;
};

}  // namespace Ks
