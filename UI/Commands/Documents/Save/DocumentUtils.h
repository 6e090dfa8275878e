#pragma once

#include "Platform/Data/Cloud/Objects.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/Selection.h"
#include "UI/Client/Framework/CommandContext.h"

namespace Ks {
struct NWReqInfo;
}

namespace Ku {
class DocumentSession;
}

namespace Ku::Commands::Utils {

struct NewItem;

/// Makes the document that is saved as a drawing template, once the user has chosen its place.
class DocumentTemplateCreator {
public:
    virtual ~DocumentTemplateCreator() = default;
    /// Returns an open document, or null if none can be created.
    virtual Ks::Document* createTemplate(Ks::Document* current) = 0;
};

/// Functions for saving and closing designs, and for their items, versions and drawings in the cloud. Must be
/// used on the user-interface thread.
class DocumentUtils {
public:
    using OpCode = Ks::IDocMgmtHandler::EDocMgmtOpCode;
    using RequestInfo = std::shared_ptr<Ks::NWReqInfo>;
    using DocumentName = Ks::IDocMgmtHandler::DocumentName;
    using FolderPointer = std::shared_ptr<Ks::CloudBrowser::Folder>;
    /// Pass this as the description to use the default text without asking the user.
    static constexpr wchar_t defaultDescription[] = L"%default%";

    enum class SaveKind {
        /// The next version of the design's item. A design without an item gets one, as with `asNewItem`.
        nextVersion,
        /// An earlier version becomes the newest one of its item.
        asLatest,
        /// The design becomes a copy, with an item of its own.
        asNewItem
    };
    struct SaveOptions {
        SaveKind kind = SaveKind::nextVersion;
        /// Describes the new version. If it is empty, the user is asked for it, with `customMessage` above
        /// the question.
        Ks::IString description{};
        Ks::IString customMessage{};
        /// The proposed name of a new item, and its folder if `dialogs` is false.
        Ks::IString fileName{};
        Ks::HString parentFolder{};
        bool dialogs = true;
        bool closing = false;
        RequestInfo info{};
        /// The arguments of the running command. The user's answers are added to them, for recordings.
        CommandContext* context = nullptr;
    };
    /// Saves a design. A new item is created by `CyclonNewItemCmd`, which then saves the first version into
    /// it with `nextVersion`.
    ///
    /// Returns `done`, or `keepOpen` if the user has cancelled or the save has failed. If it has failed after
    /// the place for a new item was chosen, returns `saveFailed`.
    static OpCode saveDocument(Ks::Document* document, Ks::Status& status, SaveOptions options);
    /// Saves the design as a new item of a folder, without asking. If this fails, the design stays unchanged.
    static bool saveDocumentAs(NewItem item, Ks::Status& status);
    /// Saves a drawing template in place, or asks for a place and creates a new template from `document`.
    /// `document` is then the template. The original document stays unchanged.
    static OpCode saveDocumentTemplate(DocumentTemplateCreator& creator, Ks::Document*& document,
                                       Ks::Status& status, const Ks::IString& fileName, bool saveAs,
                                       Ks::IString description = {});
    /// Call this when a design has got its file in a project. Stores the design's path in its links, and
    /// gives each link to an open design the name that `LinkMgr::getLinkName` returns for that design.
    static void updateLinks(Ks::Document* document);

    // ---- closing
    /// Activates a design with unsaved changes, asks the user whether to save it, and does so if he wants.
    /// Returns `keepOpen` when the design must not be closed. `name` returns the text of the question, if it
    /// isn't the usual one.
    static OpCode handleUnsavedDoc(Ks::Document* document, DocumentName name = {});
    /// Does the same, but returns `done` only if everything was saved, and `dontSave` if the user has given
    /// up changes. The design must also stay open after `saveFailed`. Asks only about what is lost if the
    /// design closes together with the others.
    static OpCode settleUnsavedWork(Ks::Document* document, const DocumentName& name = {},
                                    const std::set<Ks::Document*>& together = {});
    /// The part of `handleUnsavedDoc` that asks and saves, without activating the design.
    static OpCode queryClosingDirtyDocument(Ks::Document* document, DocumentSession* session,
                                            const DocumentName& text = {});

    /// Activates the tab of a design, and the window that contains it.
    static bool activateDocument(Ks::Document* document);

    // ---- new items of a project
    /// Runs the command that creates an item and saves the design into it.
    static bool createPLMNewItem(const NewItem& item, Ks::Status& status);
    static void addMilestoneVersionArguments(CommandContext& context, const Ks::IString& milestoneName,
                                             const Ks::IString& lineageUrn,
                                             const Ks::IString& versionedLineageUrn);
    /// Tell the pages with lists of files that a file will be uploaded as a new item, or that saving it has
    /// failed. The upload queue reports how the upload ends. `entityId` is the path of the file.
    static void createTempSidePanelItem(const Ks::IString& entityId, const Ks::IString& parentFolder,
                                        const Ks::IString& name);
    static void removeTempSidePanelItem(const Ks::IString& entityId, const Ks::IString& parentFolder,
                                        const Ks::IString& name);
    static void sendThumbnailToSidePanel(const Ks::IString& documentPath, const Ks::IString& thumbnail);

    // ---- cached files
    /// Doesn't change `projectId` when the file belongs to no project.
    static void getProjectID(const Ks::IString& path, Ks::IString& projectId);

    /// For add-ins that are developed elsewhere. Returns false, and tells the user why, if the design or a
    /// changed component is reserved by another user or marked as read-only by this one. Also does so if a
    /// changed component is read-only for another reason, which isn't checked for the design itself.
    static bool checkSaveDocumentAndNotify(const Ks::Document* document);

    // ---- versions
    struct HistoricVersionInfo {
        bool isHistoric = false;
        Ks::HString versionUrn, tipVersionUrn, lineageUrn;
        /// False if the versions could not be determined. With `checkSwitch`, and while
        /// `selworthCopyAndSaveOutdatedDrawingEnabled` is off, they aren't looked up: this is true, and the
        /// URNs are empty.
        bool detected = false;
    };
    static HistoricVersionInfo detectHistoricVersion(const Ks::Document* document, bool checkSwitch);
    static bool isHistoricVersion(const Ks::Document* document, bool checkSwitch);
    /// Whether the document is a configured design with configurations in the cloud. With `checkSwitch`,
    /// returns false while `selworthSaveAsConfigDesignDrawingEnabled` is off.
    static bool isConfiguredDesign(const Ks::Document* document, bool checkSwitch);

    // ---- the drawings of a design
    struct DrawingCounts {
        int drawingCount = 0, validDrawingCount = 0, outOfDateDrawingCount = 0;
        /// Whether the drawings could be counted.
        bool valid = false;
    };
    static DrawingCounts getDrawingCounts(const Ks::Document* document);
    static bool documentHasLinkedDrawings(const Ks::Document* document);
    static DrawingCounts getConfigDesignDrawingCounts(const Ks::Document* document, bool checkSwitch);
    static DrawingCounts getConfigMemberDrawingCounts(const Ks::Document* document, const Ks::IString& member,
                                                      bool checkSwitch);

    // ---- the part number that the hub stores for a component
    static bool isEnableSPN(const Ks::Document* document);
    /// Both functions read the number in the newest version or, if `atTip` is false, in the open one.
    static std::optional<Ks::IString> getSharedPartNumber(const Ks::Document* document, bool atTip);
    static std::optional<Ks::IString> getSharedPartNumber(const Ks::ObjectPath& component, bool atTip);
};

}  // namespace Ku::Commands::Utils
