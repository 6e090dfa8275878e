#include "Platform/Base/TextCommand.h"
#include "UI/Commands/Projects/Upload/TranslationOptions.h"
#include "UI/Commands/Projects/Upload/UploadEvents.h"

namespace Ku::Commands {

namespace {

/// Simulates an add-in that cancels uploads, takes over some of the files, or adds translation options.
struct UploadAddIn : UploadFilesSite, TranslationOptionsEventSite {
    void preUploadFiles(UploadFilesEvent& event) override {
        if (cancels)
            event.setCancleUpload();
        for (const UploadFile& file : event.uploadFileList()) {
            if (takenTypes.contains(file.fileType))
                event.addUploadedFile(file.filePath);
        }
    }
    void onBeforeImport(TranslationOptionsEvent& event) override {
        for (const auto& [key, value] : options)
            event.translationOptions->addOption(TranslationOptions::target, key, value);
    }

    bool cancels = false;
    std::set<Ks::IString> takenTypes;
    std::map<Ks::HString, Ks::HString> options;
};

Ks::TextCommandResult play(const Ks::TextCommandParameters& parameters) {
    static UploadAddIn addIn;
    if (parameters[0] == L"cancel")
        addIn.cancels = true;
    else if (parameters[0] == L"take")
        addIn.takenTypes.insert(parameters[1]);
    else if (parameters[0] == L"option")
        addIn.options[Ks::ToHString(parameters[1])] = Ks::ToHString(parameters[2]);
    else if (parameters[0] == L"off")
        addIn = {};
    else
        return {1, L"Say cancel, take, option or off."};
    UploadFilesSource::get()->subscribe(&addIn);
    TranslationOptionsEventSource::get()->subscribe(&addIn);
    return {};
}

const Ks::TextCommandFunction addInText{"Store", "UploadAddIn",
                                        "Plays an add-in that cancels uploads, takes over the files of a "
                                        "type, or sets an option of translations.",
                                        "Store.UploadAddIn cancel | take <type> | option <key> <value> | off",
                                        play};

}  // namespace
}  // namespace Ku::Commands
