#pragma once

#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/Translator.h"
#include "UI/Client/Framework/Command.h"

namespace OpenDocumentUtil {
struct OpenDocumentParams;
}

namespace Ku::Commands {

/// Opens a file from disk.
class OpenDocumentCmdDef : public CommandDefinition, private Ks::DocumentEventSite {
public:
    OpenDocumentCmdDef();
    static Info* info();

    static const Ks::UniqueString* displayNameArgument();
    /// Any text: a new design is made with the file's content.
    static const Ks::UniqueString* asTemplateArgument();
    /// The design gets a tab, and the user stays where he is.
    static const Ks::UniqueString* openButNotActivateDocument();

protected:
    bool onIsApplicable(const CommandContext*) const override;
    bool onIsVisible(const CommandContext* context) const override { return onIsApplicable(context); }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    void documentOpenedInBackground(Ks::DocumentEvent& event) override;
};

class OpenDocumentCmd : public Command {
public:
    OpenDocumentCmd(CommandDefinition* definition, const CommandContext& context);

    /// Opens one file, by a translator where it needs one.
    static Ks::Document* OpenSingleFile(OpenDocumentUtil::OpenDocumentParams& params, Ks::Status& status);
    /// Everything that can be opened, for file dialogs.
    static Ks::IString getFilterValues();
    /// The same for some translators and some of our own types.
    static Ks::IString getFilterValues(const Ks::TranslatorFileRecognizer& recognizer,
                                       const std::vector<const Ks::DocumentType*>& types);

protected:
    void onExecute(Ks::Status& status) override;
};

}  // namespace Ku::Commands
