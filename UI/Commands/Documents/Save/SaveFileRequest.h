#pragma once

#include "UI/Client/Framework/CommandContext.h"
#include "UI/Commands/Documents/Save/QTSaveFileOptionsCallback.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"

namespace Ku {

/// A question where to save that keeps nobody waiting: the user can go on working while it is open.
struct SaveFileRequest {
    SaveQuestion question;
    /// A path or a folder among its arguments is the answer: no dialog is shown.
    CommandContext context;
    /// With one, the dialog says what each file type needs.
    std::optional<FileExportOptionsCallback> exportOptionsCallback;
    /// Called once, with "OK" and the answer, or with "KO". The user is told of an error that it returns.
    std::function<Ks::Status(std::string_view reason, const SaveQuestion& answer)> dismiss;
};

struct SaveFileRequestUI {
    /// Returns at once when a person has to answer. Else it returns what `dismiss` has returned.
    static Ks::Status tryToProcess(const std::shared_ptr<SaveFileRequest>& request);
};

}  // namespace Ku
