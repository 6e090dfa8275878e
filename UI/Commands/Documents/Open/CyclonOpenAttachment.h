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

    /// The version or lineage to open, where no path is given.
    static const Ks::UniqueString* fileUri();
    /// With any value, the copy on this computer is opened.
    static const Ks::UniqueString* loadOffline();
    static const Ks::UniqueString* composition();
    static const Ks::UniqueString* getFilePathfromCache();

    /// Opens the new design that a finished job has made, once.
    static void openAttachmentForSpecialJob(Ks::JobManager::Job* job);

protected:
    bool onAddToContextMenu(const CommandContext*) const override { return canAddToContextMenu(); }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
    /// Whether the selection is one design from another file.
    bool canAddToContextMenu() const;
};

class CyclonOpenAttachmentCmd : public Command {
public:
    using Command::Command;

    /// Opens a version, a lineage or a cached file. The document, or null; `status` tells why, and is marked
    /// as reported when the user knows already.
    static Ks::Document* openAttachment(const Ks::IString& lineageUri, const Ks::JSONNode& openArguments,
                                        Ks::Status& status, bool loadOffline, bool visible,
                                        CommandContext* context);

protected:
    void onBegin() override;
    void onExecute(Ks::Status& status) override;
    void onEnd(ETerminationReason reason) override;
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) override;
    ECommandType onCommandType() const override { return undisturbing; }

    /// Finds what the selected instance shows. False: there is nothing to open.
    bool openFromSelection(Ks::IString& path, bool& loadOffline);

private:
    void refuse(const Ks::IString& path, const Ks::Status& reasons, Ks::Status& status) const;
    void announceTime(const Ks::IString& item, const Ks::IString& fileUri);

    /// The design that the program has started with, while nobody has touched it.
    Ks::PassiveRef<Ks::Document> defaultDocument_;
    Ks::PassiveRef<Ks::Document> opened_;
};

}  // namespace Ku::Commands
