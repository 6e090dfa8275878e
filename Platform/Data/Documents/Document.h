#pragma once

#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Transaction.h"

#include <boost/uuid/uuid.hpp>

#include <set>

namespace Ks {

class LinkMgr;
struct NWReqInfo;
class RelationshipGraph;

/// Why a document can't be written.
enum class ROType {
    none = 0,
    noWritePermission = 1,
    sample = 2,
    markedReadOnly = 3,
    reserved = 4,
    locked = 5
};

/// A file with its designs. `DocumentMgr` has the open ones.
class Document : public Object, public RefCounted {
    KS_INTERFACE("Ks::Document", Document)
public:
    ~Document() override;

    // ---- identity. Opening, saving and uploading set these attributes. A failed save restores them.
    Attribute<boost::uuids::uuid> identifier;
    /// The URNs of the version that was opened or last uploaded, and of its lineage. Both are empty until the
    /// design is stored in the cloud.
    Attribute<IString> url;
    Attribute<IString> lineageUrl;
    /// The URN of the design's lineage. A new design has one as well, but gets another with its first save in
    /// a project.
    Attribute<IString> lineageId;
    void resetLineageId();
    Attribute<IString> newRootPartNumber;
    Attribute<IString> projectId;
    Attribute<IString> parentFolderUrn;
    /// Identifies the document while the program runs, for example in text commands.
    std::uint32_t sessionWideID() const { return sessionWideId_; }

    // ---- path and name
    const IString& path() const { return path_; }
    void path(const IString& path);
    /// Separates the document from its file, which isn't deleted.
    void clearPath();
    /// The path or, if the document has none, its name.
    const IString& bestPath() const { return path_.empty() ? documentName_ : path_; }
    /// The path of the save before the last one. If there was none, the path from which the document was
    /// opened.
    Attribute<IString> previousSavePath;
    /// The saved work that the document was made from, as `DesignFile::contentOf` returns it. Opening and
    /// saving set it, and also the user's decision to replace what the file contains now. Empty for a new
    /// design.
    Attribute<HString> base;
    /// Whether the file that the next save replaces contains other work than `base`, which the document
    /// lacks. This is so for an earlier version that becomes the latest, for a recovery copy that is older
    /// than the last save, and if another program has written the file.
    bool replacesOtherWork() const;
    /// Whether the next save needs the user's consent, since it would take the place of newer work: of a
    /// later version or, for an ordinary file, of its changed content.
    bool isOvertaken() const;
    bool isOnDisk() const { return onDisk_; }
    void onDisk(bool value) { onDisk_ = value; }
    Attribute<bool> isCloud;
    const IString& documentName() const { return documentName_; }
    /// Renames the design and its root component, marks the document as changed and fires an event.
    void documentName(const IString& name);
    void setDocumentNameSilently(const IString& name);
    /// The name for titles and lists; never empty.
    IString displayName() const;
    IString toString() const;
    /// The user's description of the next version. If that is a milestone, `milestone` is its name.
    Attribute<IString> description;
    Attribute<IString> milestone;
    static IString defaultDescription();

    // ---- state
    bool isDirty() const;
    /// Marks the document as changed and, with `andAssets`, its designs too.
    void markDirty(bool andAssets);
    void markChange() { markDirty(false); }
    /// Marks the document as unchanged.
    void clearChange();
    /// Whether a component is changed, or `Asset::isSmudge` is true for one of its designs.
    bool isSmudge() const;
    /// Whether the document has changes that no recovery copy contains.
    bool needsAutoSave() const { return isDirty() && changeCount() != backedUpChange_; }
    void autoSaved() { backedUpChange_ = changeCount(); }
    std::uint64_t changeCount() const;
    /// Whether the file is write-protected.
    bool isReadOnlyOnDisk() const;
    bool isReadOnly(ROType kind) const { return readOnly_.contains(int(kind)); }
    bool isReadOnly(int kind) const { return readOnly_.contains(kind); }
    bool isReadOnly() const { return !readOnly_.empty() || isReadOnlyOnDisk(); }
    void readOnly(ROType kind, bool value);
    bool isUnlockNeeded() const { return isReadOnly(ROType::locked); }
    bool isReadOnlyCloudFile() const { return isCloud() && isReadOnly(); }
    bool isReadOnlyInParentContext() const { return openedForReference() && isReadOnly(); }
    /// Whether the document is the latest version of its lineage.
    Attribute<bool> isCloudTipVersion{true};
    bool isTipVersion() const { return isCloudTipVersion(); }
    /// The newest of the later versions that the user has agreed to replace with the next save; 0 if he
    /// wasn't asked.
    Attribute<int> replaceableVersion;
    Attribute<bool> isRecoveredFile;
    Attribute<bool> isNoUI;
    Attribute<bool> isNoGraphics;
    Attribute<bool> openedForReference;
    bool openedForEdit() const { return !openedForReference() && !isReadOnly(); }
    Attribute<bool> managedByCommand;
    Attribute<bool> documentSaving;
    /// Whether this is a configured design. Any other design with a configuration table becomes one when it
    /// is saved, or loses the table, see `IConfigMemberUtil`.
    bool isConfiguredDesign() const { return customFlags_.contains("IsConfiguredDesign"); }
    Attribute<bool> isConfigMember;
    void setIsConfigMember(bool value) { isConfigMember(value); }
    bool supportsMultiWindow() const { return true; }
    /// Values that features store in the design's file, each under a key of its own.
    HString getCustomFlag(const HString& key) const;
    void setCustomFlag(const HString& key, const HString& value);
    const std::map<HString, HString>& customFlags() const { return customFlags_; }
    /// The version of this program that wrote the file, as `VersionInfo::number` returns it; 0 for a new
    /// design.
    Attribute<std::uint64_t> lastSavedSoftwareVersion;
    /// Whether this is a file of another program. False for now, since such files are converted when they are
    /// opened.
    Attribute<bool> nonVeltraCADFile;
    Attribute<HString> nonVeltraCADFileMimeType;

    // ---- editing in place
    /// The assembly inside which this component's design was edited, or null.
    Attribute<PassiveRef<Document>> contextDocumentForRWOpen;
    /// For each component that was edited inside this assembly, the designs from the assembly down to it.
    Attribute<std::vector<std::vector<PassiveRef<Document>>>> refdRWDocChains;

    // ---- content
    const DocumentType* documentType() const { return type_; }
    int assets() const { return int(assets_.size()); }
    Asset* asset(int index) const;
    Asset* asset(std::wstring_view name) const;
    /// The design whose name or type begins with `text`. Case doesn't matter.
    Asset* bestAsset(std::wstring_view text) const;
    Asset* activeAsset() const;
    void activeAsset(Asset* asset);
    Asset* findAsset(std::string_view type) const;
    std::vector<Asset*> findAssets(std::string_view type, std::string_view subType = {}) const;
    std::vector<Asset*> findAssets(const std::vector<HString>& types) const;
    Asset* addAsset(AssetType* type, HString subType = {}, IString name = {});
    TransactionMgr* transactionMgr() const { return transactions_.get(); }
    LinkMgr* linkMgr() const { return links_.get(); }

    // ---- saving and closing. Saving returns false on failure, with the reason in the status. If it
    // returns true with an error, the files were written, but an upload could not be queued.
    /// Saves the changed components to their own files, and then the document.
    bool save(Status& status, const std::shared_ptr<NWReqInfo>& request = {});
    /// Does the same, and makes an earlier version the newest one.
    bool saveAsLatest(Status& status, const std::shared_ptr<NWReqInfo>& request = {});
    /// Does the same, but the document gets another file, which is its file from now on.
    bool saveAs(const IString& path, Status& status);
    /// Saves a copy. Changed components stay unsaved, and the copy shows them as they were last saved.
    bool saveCopyAs(const IString& path, Status& status);
    /// Closes the document without a question. Other designs that show it now show its stored state.
    bool close();
    /// Whether this is one of the open documents. Other documents fire no events, and any thread may change
    /// them.
    bool isOpen() const { return open_; }
    bool isClosing() const { return closing_; }

private:
    friend class Asset;
    friend class DocumentMgr;
    friend class DesignFile;
    friend class TransactionMgr;
    explicit Document(const DocumentType* type);
    void renewIdentity();
    bool write(const IString& path, Status& status);
    bool saveWithReferences(Status& status, const std::shared_ptr<NWReqInfo>& request, bool asLatest);
    void saved(Status& status, const std::shared_ptr<NWReqInfo>& request);
    void tellDirty(bool wasDirty);

    const DocumentType* const type_;
    const std::uint32_t sessionWideId_;
    IString path_;
    IString savedPath_;
    IString documentName_;
    bool onDisk_ = false;
    bool dirty_ = false;
    bool closing_ = false;
    bool open_ = false;
    std::uint64_t ownChanges_ = 0;
    std::uint64_t backedUpChange_ = ~0ull;
    std::set<int> readOnly_;
    std::map<HString, HString> customFlags_;
    std::unique_ptr<TransactionMgr> transactions_;
    std::unique_ptr<LinkMgr> links_;
    std::vector<StrongRef<Asset>> assets_;
    PassiveRef<Asset> activeAsset_;
};

}  // namespace Ks
