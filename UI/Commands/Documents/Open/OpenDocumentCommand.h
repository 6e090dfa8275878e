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
    /// If this argument has any text, a new design is created with the file's content.
    static const Ks::UniqueString* asTemplateArgument();
    /// With this argument the design gets a tab, but the tab that the user is working in stays active.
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
    using Command::Command;

    /// Opens a file, with a translator if the file needs one.
    static Ks::Document* OpenSingleFile(OpenDocumentUtil::OpenDocumentParams& params, Ks::Status& status);
    /// Returns the filter for file dialogs with everything that can be opened.
    static Ks::IString getFilterValues();
    /// Returns a filter with only the files of these translators and document types.
    static Ks::IString getFilterValues(const Ks::TranslatorFileRecognizer& recognizer,
                                       const std::vector<const Ks::DocumentType*>& types);

protected:
    void onExecute(Ks::Status& status) override;
};

}  // namespace Ku::Commands
