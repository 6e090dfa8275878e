#pragma once

#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/Command.h"

namespace Ks::JobManager {
class Job;
}

namespace Ku::Commands {

/// Opens a design of a project, or its copy on this computer.
class CyclonOpenAttachmentCmdDef : public CommandDefinition {
public:
    CyclonOpenAttachmentCmdDef();
    static Info* info();

    /// The version or lineage to open if no path is given.
    static const Ks::UniqueString* fileUri();
    /// If this argument exists, the copy on this computer is opened. Its value doesn't matter.
    static const Ks::UniqueString* loadOffline();
    static const Ks::UniqueString* composition();
    static const Ks::UniqueString* getFilePathfromCache();

    /// Opens the new design that a finished job has created, but only once.
    static void openAttachmentForSpecialJob(Ks::JobManager::Job* job);

protected:
    bool onAddToContextMenu(const CommandContext*) const override { return canAddToContextMenu(); }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
    /// Whether one component is selected that shows another design, which can be opened.
    bool canAddToContextMenu() const;
};

class CyclonOpenAttachmentCmd : public Command {
public:
    using Command::Command;

    /// Opens a version, a lineage or a cached file. Returns null when no design was opened. After an error,
    /// `status` has the reason, and is marked as reported if the user already knows it. `openArguments` has
    /// the members that `AttachmentOpening` reads.
    static Ks::Document* openAttachment(const Ks::IString& lineageUri, const Ks::JSONNode& openArguments,
                                        Ks::Status& status, bool loadOffline, bool visible,
                                        CommandContext* context);

protected:
    void onBegin() override;
    void onExecute(Ks::Status& status) override;
    void onEnd(ETerminationReason reason) override;
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) override;
    ECommandType onCommandType() const override { return undisturbing; }

    /// Finds the design that the selected component shows. Returns false when there is nothing to open.
    bool openFromSelection(Ks::IString& path, bool& loadOffline);

private:
    void refuse(const Ks::IString& path, const Ks::Status& reasons, Ks::Status& status) const;
    void announceTime(const Ks::IString& item, const Ks::IString& fileUri);

    /// The design that was the only open one before the command. If it is new and unchanged, it is closed
    /// after the command.
    Ks::PassiveRef<Ks::Document> defaultDocument_;
    Ks::PassiveRef<Ks::Document> opened_;
};

}  // namespace Ku::Commands
