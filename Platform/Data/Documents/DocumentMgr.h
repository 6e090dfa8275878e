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

    int documents() const { return int(documents_.size()); }
    Document* document(int index) const;
    /// By the file, whatever path leads to it: two designs with one file would overwrite each other's work.
    Document* document(const IString& path) const;
    Document* document(const std::filesystem::path& path) const { return document(ToIString(path)); }
    int documents(const boost::uuids::uuid& identifier) const;
    Document* document(const boost::uuids::uuid& identifier, int index = 0) const;
    Document* documentBySessionWideId(std::uint32_t id) const;
    std::vector<Document*> documentsByUrl(const IString& url) const;
    /// A project's design, in all its versions that are open. Exported copies have its lineage too, but count
    /// only when they are asked for: they are files of their own.
    int documentsByLineage(const IString& lineage, std::vector<Document*>& found) const;
    std::vector<Document*> documentsByLineage(const IString& lineage, bool withExportedCopies = false) const;
    /// The one a person means: by path, name, or the beginning of a name.
    Document* bestDocument(const IString& text) const;
    std::vector<Document*> dirtyDocuments() const;
    /// Whether the pointer is one of the open documents. Never looks at what it points to.
    bool isValid(const Document* document) const;

    /// A new design. On failure null, and the status says why.
    Document* create(AssetType* type, Status& status, const IString& name = {});
    Document* create(AssetType* type, const AssetSubType* subType, Status& status, const IString& name);
    /// A new design with the content of another file.
    Document* create(const IString& templatePath, Status& status);
    /// Takes a document that was made elsewhere, as by a translator, among the open ones.
    Document* addNew(const StrongRef<Document>& document);
    /// Opens a file; one that is open already is answered as it is. Without user interface it is opened in
    /// the background: for reference, or to be read by a script.
    Document* open(const IString& path, bool noUI, bool noGraphics, Status& status,
                   const std::shared_ptr<RelationshipGraph>& graph = {});
    Document* open(const IString& path, Status& status,
                   const std::shared_ptr<RelationshipGraph>& graph = {}) {
        return open(path, false, false, status, graph);
    }

    /// The document that scripts mean when they name none: what was last opened, created or activated by a
    /// user or a script. References never are.
    Document* currentDocument() const { return current_.get(); }
    void currentDocument(Document* document) { current_ = document; }

    int documentTypes() const;
    const DocumentType* documentType(int index) const;
    /// By identifier, or extension with or without its dot.
    const DocumentType* documentType(std::string_view key) const;
    const DocumentType* documentType(std::wstring_view key) const { return documentType(ToHString(key)); }

    /// The moment at which an earlier state of the design was opened; empty for the others.
    HString documentTimestamp(const Document* document) const;
    void documentTimestamp(const Document* document, const HString& time);
    /// The file of an open document has moved: references to it follow.
    void remap(const IString& oldPath, const IString& newPath);
    /// The name of the folder that holds the copies of a design's references.
    IString getContextFolderName(const Document* document) const;
    std::vector<Asset*> getAssetsInMemory() const;

    /// What is known of a reference's target: the link's name, then where it leads now. Empty texts change
    /// nothing.
    struct UpdateLinkInfo {
        IString name, path, lineageUrn, versionUrn, displayName, projectId, folderUrn;
        auto operator<=>(const UpdateLinkInfo&) const = default;
    };
    /// Rewrites the references of a file that is not open. From any thread.
    bool updateLinkInfoOnDisk(const IString& path, const std::set<IString>& unrepairedNames,
                              const std::set<UpdateLinkInfo>& updates, bool placedInCache,
                              const std::optional<HString>& properties = {});

private:
    friend class Document;
    DocumentMgr() = default;
    Document* add(StrongRef<Document> document);
    /// Must follow each change of an open document's path.
    void noteFile(Document* document);
    void remove(Document* document);
    void takeOut(const StrongRef<Document>& document);
    void keepForReference(Document* closed);
    void closeChangedInside(Document* closed);
    void closeUnusedReferences(const DocumentSet& decided = {});
    DocumentSet documentsInUse() const;

    std::vector<StrongRef<Document>> documents_;
    /// The open documents by their files, whose paths have no links in them. Those without a file come first.
    std::multimap<IString, Document*> byFile_;
    std::unordered_map<const Document*, std::multimap<IString, Document*>::iterator> files_;
    PassiveRef<Document> current_;
    std::map<std::uint32_t, HString> timestamps_;
};

}  // namespace Ks
