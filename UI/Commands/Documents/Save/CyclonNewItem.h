#pragma once

#include "Platform/Data/Documents/Document.h"
#include "UI/Commands/Documents/CyclonCmd.h"

namespace Ku::Commands {

/// Makes a design an item of a project: reserves the item, binds the design to its file and saves it.
class CyclonNewItemCmdDef : public CyclonCmdDef {
public:
    explicit CyclonNewItemCmdDef(Info* info = nullptr);
    static Info* info();

    // What saves, new items and uploads tell each other. Flags are the numbers 0 and 1, those about
    // milestones the texts "true" and "false".
    static const Ks::UniqueString* assetType();
    static const Ks::UniqueString* closingNewDocument();
    static const Ks::UniqueString* copyDrawings();
    static const Ks::UniqueString* customMessage();
    static const Ks::UniqueString* description();
    static const Ks::UniqueString* docType();
    static const Ks::UniqueString* documentId();
    /// Only compared with the open documents, see `openDocument`.
    static const Ks::UniqueString* documentPtr();
    static const Ks::UniqueString* isForceSave();
    static const Ks::UniqueString* isMilestoneChecked();
    static const Ks::UniqueString* isMilestoneDefaultNameUsed();
    static const Ks::UniqueString* isSaveAs();
    static const Ks::UniqueString* isSaveAsLatest();
    static const Ks::UniqueString* itemName();
    static const Ks::UniqueString* itemid();
    static const Ks::UniqueString* labelArgument();
    static const Ks::UniqueString* milestoneName();
    static const Ks::UniqueString* notes();
    static const Ks::UniqueString* parentFolder();
    static const Ks::UniqueString* projectId();
    static const Ks::UniqueString* reqInfoRequestId();
    static const Ks::UniqueString* reqInfoTraceId();
    static const Ks::UniqueString* reqInfoUniqueId();
    static const Ks::UniqueString* reqInfoWorkflowId();
    static const Ks::UniqueString* savableDocs();
    static const Ks::UniqueString* saveExisting();
    static const Ks::UniqueString* userDisplayName();

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

/// The identifier in the argument "DocumentId"; nil for none.
boost::uuids::uuid recordedDocumentId(const CommandContext& context);
/// The open document that the arguments "DocumentPtr" and "DocumentId" name, or null.
Ks::Document* openDocument(const CommandContext& context);
/// A document as "DocumentPtr" and "DocumentId" name it.
Ks::IString documentPtrText(const Ks::Document* document);
Ks::IString documentIdText(const Ks::Document* document);
/// "v3d"
Ks::IString extensionOf(const Ks::Document* document);

class CyclonNewItemCmd : public CyclonCmd {
public:
    using CyclonCmd::CyclonCmd;

    /// Reserves an item and saves the design into it. False when the design is not in its project afterwards.
    static bool createPLMItem(CommandContext& context, Ks::Status& status);
    /// Reserves an item and binds a design to its file: `document`, else the one that the arguments name,
    /// else a new one. On failure the design stays what it was.
    static bool createPLMDocument(CommandContext& context, std::filesystem::path& localPath,
                                  Ks::Document*& document, std::shared_ptr<Ks::NWReqInfo> requestInfo,
                                  Ks::Status& status);
    static bool savePLMItem(const std::filesystem::path& localPath, Ks::Document* document,
                            Ks::Status& status, bool closing, std::shared_ptr<Ks::NWReqInfo> requestInfo,
                            const Ks::IString* parentFolder, CommandContext& context);

protected:
    void onExecute(Ks::Status& status) override;
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) override;
};

}  // namespace Ku::Commands
