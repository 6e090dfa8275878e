#pragma once

#include "UI/Client/Framework/CommandContext.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptionsCallback.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"

namespace Ku {

/// A question where to save that doesn't block: the user can go on working while the dialog is open.
struct SaveFileRequest {
    SaveQuestion question;
    /// If its arguments contain a path, or a name and a folder, these are the answer and no dialog is shown.
    CommandContext context;
    /// For an export: shows notes about the chosen file type in the dialog.
    std::optional<FileExportOptionsCallback> exportOptionsCallback;
    /// Called once, with "OK" and the answer, or with "KO" when the user has cancelled or saving isn't
    /// possible. Not called when the program ends before the answer, or when the same dialog is already open
    /// for this design. An error that it returns after the dialog is shown to the user.
    std::function<Ks::Status(std::string_view reason, const SaveQuestion& answer)> dismiss;
};

struct SaveFileRequestUI {
    /// Returns at once when the user has to answer. Otherwise returns the result of `dismiss`.
    static Ks::Status tryToProcess(const std::shared_ptr<SaveFileRequest>& request);
};

}  // namespace Ku
