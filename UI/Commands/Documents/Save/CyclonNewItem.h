#pragma once

#include "Platform/Data/Documents/Document.h"
#include "UI/Commands/Documents/CyclonCmd.h"

namespace Ku::Commands {

/// Saves a design as a new item of a project: creates the item, assigns its file to the design and saves the
/// design there.
class CyclonNewItemCmdDef : public CyclonCmdDef {
public:
    explicit CyclonNewItemCmdDef(Info* info = nullptr);
    static Info* info();

    // Names of the arguments that the commands for saves, new items and uploads pass to each other. Flags are
    // the numbers 0 and 1, except for those about milestones, which are the texts "true" and "false".
    static const Ks::UniqueString* assetType();
    static const Ks::UniqueString* closingNewDocument();
    static const Ks::UniqueString* copyDrawings();
    static const Ks::UniqueString* customMessage();
    static const Ks::UniqueString* description();
    static const Ks::UniqueString* docType();
    static const Ks::UniqueString* documentId();
    /// The pointer to the document. It is only compared with the open documents, see `openDocument`.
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
    static const Ks::UniqueString* reqInfoUniqueId();
    static const Ks::UniqueString* reqInfoWorkflowId();
    static const Ks::UniqueString* savableDocs();
    static const Ks::UniqueString* saveExisting();
    static const Ks::UniqueString* userDisplayName();

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

/// Whether an argument that is a flag is 1.
bool isSet(const CommandContext& context, const Ks::UniqueString* name);
/// Returns the request that the arguments describe, or else a new one for this workflow.
std::shared_ptr<Ks::NWReqInfo> requestInfo(const CommandContext& context, const Ks::HString& workflow);
/// Returns the identifier in the argument "DocumentId", or nil if there is none.
boost::uuids::uuid recordedDocumentId(const CommandContext& context);
/// Returns the open document that the arguments "DocumentPtr" and "DocumentId" identify, or null.
Ks::Document* openDocument(const CommandContext& context);
/// Return the values of "DocumentPtr" and "DocumentId" for a document.
Ks::IString documentPtrText(const Ks::Document* document);
Ks::IString documentIdText(const Ks::Document* document);
/// Returns the extension of the document's type without the dot, such as "v3d".
Ks::IString extensionOf(const Ks::Document* document);

class CyclonNewItemCmd : public CyclonCmd {
public:
    using CyclonCmd::CyclonCmd;

    /// Creates an item and saves the design into it. If this fails, the design stays unchanged.
    static bool createPLMItem(CommandContext& context, Ks::Status& status);
    /// Creates an item and assigns its file to `document`. If that is null, a new design is created. If this
    /// fails, the design stays unchanged.
    static bool createPLMDocument(CommandContext& context, std::filesystem::path& localPath,
                                  Ks::Document*& document, std::shared_ptr<Ks::NWReqInfo> requestInfo,
                                  Ks::Status& status);
    /// Runs Save, which writes the first version, now that the design has its file.
    static bool savePLMItem(const std::filesystem::path& localPath, Ks::Document* document,
                            Ks::Status& status, std::shared_ptr<Ks::NWReqInfo> requestInfo,
                            CommandContext& context);

protected:
    void onExecute(Ks::Status& status) override;
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) override;
};

}  // namespace Ku::Commands
