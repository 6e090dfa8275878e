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

Result recoverByName(const Parameters& parameters) {
    const auto copies = Ks::AutoSaveController::get()->getAllRecoverFiles();
    if (copies.empty())
        return {0, L"There is no auto-saved file for recovery"};
    if (!parameters.parameters())
        return {1, L"File name is not present in the parameter"};
    const auto named = std::ranges::find(copies, parameters[0], &Ks::AutoSavedFileInfo::fileName);
    if (named == copies.end())
        return {1, L"Given file is not present in the AutoSaved list"};
    Ks::Status status;
    if (!OpenDocumentUtil::openRecoveryFile(*named, status))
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
