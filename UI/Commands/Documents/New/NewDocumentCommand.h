#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// Makes an empty design and shows it.
class NewDocumentCmdDef : public CommandDefinition {
public:
    NewDocumentCmdDef();
    static Info* info();

    /// 0 part, 1 assembly, 2 both in one.
    static const Ks::UniqueString* documentStructureType();
    /// Given by those who let the user choose the kind.
    static const Ks::UniqueString* designExperienceDocumentType();
    /// JSON, as in {"part": {"type": "SheetMetal"}}.
    static const Ks::UniqueString* newDocCreationOptions();

    void onClicked() override;

protected:
    bool onIsApplicable(const CommandContext*) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

class NewDocumentCmd : public Command {
public:
    using Command::Command;

    /// A new design that belongs to a file which does not exist yet. Null when it could not be made or shown.
    static Ks::Document* NewFile(const Ks::IString& path, const Ks::IString& name, Ks::Status& status,
                                 const Ks::HString& assetType);

    /// Has a design made as soon as the program is ready for it, unless that is planned already.
    /// `secondaryList` chooses the queue; without `defaultWithoutPrompt` the user chooses the kind.
    static void executeCreateNewDocumentTask(bool skipIfNotZeroDoc, const Ks::IString& assetType,
                                             bool secondaryList, bool defaultWithoutPrompt, bool showHomeTab);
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
