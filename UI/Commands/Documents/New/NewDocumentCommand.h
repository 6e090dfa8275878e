#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// Creates an empty design and shows it. From menus and buttons, it has the argument "delayExecution" and
/// only queues `CreateNewDocTask`, which lets the user choose the kind and then runs this command for it.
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

    /// What a task creates. By default, a design for a user who has none open, and who chooses its kind.
    struct NewDocumentTask {
        /// Whether nothing is created if the user has a design open.
        bool skipIfNotZeroDoc = true;
        Ks::IString assetType{};
        /// Whether the task waits in the main queue, or else in the one for urgent tasks, which runs first.
        bool inMainQueue = true;
        bool defaultWithoutPrompt = false;
        /// Whether the home tab is in front afterwards, and not the new design.
        bool showHomeTab = false;
    };
    /// Queues a task that creates a design as soon as the program is ready, unless such a task is running or
    /// waits in the same queue.
    static void executeCreateNewDocumentTask(const NewDocumentTask& task);
    static bool isCreateNewDocTaskInQueue();

protected:
    void onExecute(Ks::Status& status) override;
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) override;

private:
    bool isSet(const char* argument) const;
    void makeLater();
    Ks::HString chooseAssetType();
    Ks::Document* create(Ks::Status& status);
    void setUpExperience(Ks::Document* document) const;
    void show(Ks::Document* document, bool showHomeTab);
    void trackSource() const;

    Ks::IString documentId_;
};

}  // namespace Ku::Commands
