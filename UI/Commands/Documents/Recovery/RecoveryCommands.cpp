#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"

namespace Ku::Commands {

namespace {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;
using Text = Ks::TextCommandFunction;

/// Opens each design from its newest recovery copy. With the parameter `[count]`, only uses that many of the
/// newest copies.
Result recover(const Parameters& parameters) {
    auto copies = Ks::AutoSaveController::get()->getAllRecoverFiles();
    if (copies.empty())
        return {};
    if (parameters.parameters())
        copies.resize(std::min(copies.size(), std::size_t(parameters.parameterAsInt(0))));
    Ks::Status status;
    OpenDocumentUtil::openRecoveryFiles(copies, &status);
    return status.isError() ? Result(status)
                            : Result(0, L"Do recovery process of auto-saved files successfully");
}

/// The newest copies of the designs that a script can mean by `text`. This is the name of a design or its
/// file, or the path of a copy.
std::vector<Ks::AutoSavedFileInfo> copiesMeant(std::vector<Ks::AutoSavedFileInfo> copies,
                                               const Ks::IString& text) {
    std::erase_if(copies, [&](const auto& copy) {
        return text != copy.fileName && text != copy.fileNameWithExt && text != copy.autoSavedFile &&
               text != copy.withVersion(copy.fileName) && text != copy.withVersion(copy.fileNameWithExt);
    });
    // A drawing often has the name of its design.
    const auto isDrawing = [](const auto& copy) {
        return Ks::toPath(copy.autoSavedFile).extension() == ".v2d";
    };
    if (!std::ranges::all_of(copies, isDrawing))
        std::erase_if(copies, isDrawing);
    std::set<Ks::IString> designs;
    std::erase_if(copies,
                  [&](const auto& copy) { return !designs.insert(OpenDocumentUtil::designOf(copy)).second; });
    return copies;
}

Result recoverByName(const Parameters& parameters) {
    const auto copies = Ks::AutoSaveController::get()->getAllRecoverFiles();
    if (copies.empty())
        return {0, L"There is no auto-saved file for recovery"};
    if (!parameters.parameters())
        return {1, L"File name is not present in the parameter"};
    const auto meant = copiesMeant(copies, parameters[0]);
    if (meant.empty())
        return {1, L"Given file is not present in the AutoSaved list"};
    if (meant.size() > 1) {
        Ks::IString error =
            L"Several designs with this name can be recovered. Name one by the path of its copy:";
        for (const Ks::AutoSavedFileInfo& copy : meant)
            error += L"\n" + Ks::Strings::quote(copy.autoSavedFile) + L" " +
                     OpenDocumentUtil::formatSavedTime(copy.fileSavedTime) + L" " +
                     (copy.docHubId.empty() ? copy.oriSourceFile : copy.docHubName);
        return {1, error};
    }
    Ks::Status status;
    if (!OpenDocumentUtil::openRecoveryFile(meant.front(), status))
        return Result(status);
    return {0, L"Recovery process of auto-saved file is successful"};
}

const Text texts[] = {
    {"AutoSave", "RecoveryByName", "Do recovery process of auto-saved files by name", "<name>",
     recoverByName},
    {"AutoSave", "Recovery", "Do recovery process of auto-saved files", "[count]", recover},
};

}  // namespace
}  // namespace Ku::Commands
