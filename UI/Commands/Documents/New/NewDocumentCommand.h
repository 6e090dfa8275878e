#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// Creates an empty design and shows it.
class NewDocumentCmdDef : public CommandDefinition {
public:
    NewDocumentCmdDef();
    static Info* info();

    // ---- names of the command's arguments
    /// The kind of design: 0 for a part, 1 for an assembly, 2 for both in one.
    static const Ks::UniqueString* documentStructureType();
    /// 1 if the kind comes from the list of kinds in NewDocumentHandler. Built-in tests and replays ignore
    /// `documentStructureType` without this argument.
    static const Ks::UniqueString* designExperienceDocumentType();
    /// The type of a part, "Standard" or "SheetMetal", as JSON: {"part": {"type": "SheetMetal"}}.
    static const Ks::UniqueString* newDocCreationOptions();

    void onClicked() override;

protected:
    bool onIsApplicable(const CommandContext*) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

class NewDocumentCmd : public Command {
public:
    using Command::Command;

    /// Creates a design for a file that doesn't exist yet. Returns null when the design could not be created
    /// or shown.
    static Ks::Document* NewFile(const Ks::IString& path, const Ks::IString& name, Ks::Status& status,
                                 const Ks::HString& assetType);

    /// Queues a task that creates a design as soon as the program is ready, unless such a task is running or
    /// waits in the same queue. With `skipIfNotZeroDoc`, this is only done if the user has no design open.
    /// With `inMainQueue`, the task waits in the main queue, or else in the one for urgent tasks, which runs
    /// first. Without `defaultWithoutPrompt`, the user chooses the kind. With `showHomeTab`, the home tab is
    /// in front afterwards, and not the new design.
    static void executeCreateNewDocumentTask(bool skipIfNotZeroDoc, const Ks::IString& assetType,
                                             bool inMainQueue, bool defaultWithoutPrompt, bool showHomeTab);
    static bool isCreateNewDocTaskInQueue();

protected:
    void onExecute(Ks::Status& status) override;
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) override;

private:
    bool isSet(const char* argument) const;
    void makeLater();
    Ks::HString chooseAssetType(bool& selected);
    Ks::Document* create(Ks::Status& status);
    void setUpExperience(Ks::Document* document) const;
    void show(Ks::Document* document, bool showHomeTab);
    void trackSource() const;

    Ks::IString documentId_;
};

}  // namespace Ku::Commands
