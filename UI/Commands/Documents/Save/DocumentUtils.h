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

/// The file that an upload takes its content from. Empty for designs that are open.
struct SourceFile {
    Ks::IString path;
};

/// Makes the document that is saved as a drawing template, once the user has chosen its place.
class DocumentTemplateCreator {
public:
    virtual ~DocumentTemplateCreator() = default;
    /// An open document; null when none can be made.
    virtual Ks::Document* createTemplate(Ks::Document* current) = 0;
};

/// Everything that happens around a design when it is saved or closed, and questions about its place in the
/// cloud. On the user-interface thread only.
class DocumentUtils {
public:
    using OpCode = Ks::IDocMgmtHandler::EDocMgmtOpCode;
    using RequestInfo = std::shared_ptr<Ks::NWReqInfo>;
    using DocumentName = Ks::IDocMgmtHandler::DocumentName;
    using FolderPointer = std::shared_ptr<Ks::CloudBrowser::Folder>;
    /// As a description: take the usual one and don't ask.
    static constexpr wchar_t defaultDescription[] = L"%default%";

    /// Saves a design: in place, or as a new item of a project after asking where. `description` is what the
    /// user says about the version; an empty one is asked for and comes back. `parentFolder` is where a new
    /// design goes when `dialogs` is off. Answers `done`, `keepOpen`, `dontSave`, or `saveFailed` for a
    /// confirmed save that did not succeed.
    static OpCode saveDocument(Ks::Document* document, Ks::Status& status, Ks::IString& fileName,
                               bool saveAs = false, const std::filesystem::path& path = {},
                               Ks::IString* description = nullptr, const Ks::IString* customMessage = nullptr,
                               bool closing = false, const RequestInfo& info = {},
                               const Ks::HString* parentFolder = nullptr, bool asLatest = false,
                               bool dialogs = true, CommandContext* context = nullptr);
    /// Makes the design a new item of a folder, without asking. On failure it stays what it was.
    static bool saveDocumentAs(Ks::Document* document, Ks::Status& status, const Ks::IString& fileName,
                               const FolderPointer& folder, const Ks::IString& description,
                               const std::vector<Ks::IString>& saveOptions, bool closing, bool apiMode);
    /// Saves a drawing template in place, or asks where a new one goes and makes it of `document`, which then
    /// is the template. The document that it was made of stays as it is.
    static OpCode saveDocumentTemplate(DocumentTemplateCreator& creator, Ks::Document*& document,
                                       Ks::Status& status, const Ks::IString& fileName, bool saveAs,
                                       Ks::IString description = {});
    /// Renames the links of a saved design after what they lead to now.
    static void updateLinks(Ks::Document* document);

    // Closing.
    /// Asks what becomes of a design with unsaved changes, and does it. `keepOpen` stops the close.
    static OpCode handleUnsavedDoc(Ks::Document* document, DocumentName name = {});
    static OpCode queryClosingDirtyDocument(Ks::Document* document, DocumentSession* session,
                                            const DocumentName& text = {});

    /// Brings a design to the front, in whichever window it is.
    static bool activateDocument(Ks::Document* document);

    // New items of a project.
    /// Runs the command that makes an item for a design. `saveOptions` are texts such as "milestone:Release
    /// 1".
    static bool createPLMNewItem(const Ks::IString& documentId, const Ks::IString& documentPointer,
                                 const Ks::IString& itemName, const Ks::IString& description,
                                 const Ks::IString& documentType, const Ks::IString& assetType,
                                 const Ks::IString& parentFolder, const Ks::IString& projectId,
                                 bool closingNewDocument, const std::vector<Ks::IString>& saveOptions,
                                 Ks::Status& status, const RequestInfo& info = {}, bool forceSaveAs = false,
                                 bool apiMode = false, const CommandContext* context = nullptr);
    static void addMilestoneVersionArguments(CommandContext& context, const Ks::IString& milestoneName,
                                             const Ks::IString& lineageUrn,
                                             const Ks::IString& versionedLineageUrn);
    /// Lists show an item for an upload that has just started; the other call marks it as failed.
    static void createTempSidePanelItem(const Ks::IString& entityId, const Ks::IString& mimeSource,
                                        const Ks::IString& parentFolder, const Ks::IString& name,
                                        const SourceFile& = {});
    static void removeTempSidePanelItem(const Ks::IString& entityId, const Ks::IString& mimeSource,
                                        const Ks::IString& parentFolder, const Ks::IString& name,
                                        const SourceFile& = {});
    static void sendThumbnailToSidePanel(const Ks::IString& documentPath, const Ks::IString& thumbnail);

    // Cached files.
    /// Leaves `projectId` alone when the file belongs to no project.
    static void getProjectID(const Ks::IString& path, Ks::IString& projectId);

    // May it be saved? The checks tell the user why not.
    static bool checkSaveDocumentAndNotify(const Ks::Document* document);

    // Versions.
    struct HistoricVersionInfo {
        bool isHistoric = false;
        Ks::HString versionUrn, tipVersionUrn, lineageUrn;
        /// Whether it could be found out.
        bool detected = false;
    };
    static HistoricVersionInfo detectHistoricVersion(const Ks::Document* document, bool checkSwitch);
    static bool isHistoricVersion(const Ks::Document* document, bool checkSwitch);
    /// A configured design whose members exist in the cloud.
    static bool isConfiguredDesign(const Ks::Document* document, bool checkSwitch);

    // The drawings of a design.
    struct DrawingCounts {
        int drawingCount = 0, validDrawingCount = 0, outOfDateDrawingCount = 0, restrictedDrawingCount = 0;
        /// Whether they could be counted.
        bool valid = false;
    };
    struct ConfigDesignCounts {
        int memberCount = 0;
        int drawingCount = 0, validDrawingCount = 0, outOfDateDrawingCount = 0, restrictedDrawingCount = 0;
        int designRelationshipCount = 0, memberRelationshipCount = 0;
        bool valid = false;
    };
    static DrawingCounts getDrawingCounts(const Ks::Document* document, bool considerHistoric);
    static bool documentHasLinkedDrawings(const Ks::Document* document);
    static ConfigDesignCounts getConfigDesignDrawingCounts(const Ks::Document* document, bool checkSwitch);
    static ConfigDesignCounts getConfigMemberDrawingCounts(const Ks::Document* document,
                                                           const Ks::IString& member, bool checkSwitch);

    // The part number that a hub keeps for a component.
    static bool isEnableSPN(const Ks::Document* document);
    static std::optional<Ks::IString> getSharedPartNumber(const Ks::Document* document, bool atTip);
    static std::optional<Ks::IString> getSharedPartNumber(const Ks::ObjectPath& component, bool atTip);
};

}  // namespace Ku::Commands::Utils
