#pragma once

#include "UI/Commands/Documents/New/QTDocumentTypeSelectorDialog.h"

namespace Ku {

/// Asks the user which kind of design to create.
class DocumentTypeSelectorDialog {
public:
    using Infos = QTDocumentTypeSelectorDialog::Infos;

    /// Waits for the answer. Returns the id of a kind, or -1 when the user has chosen none.
    static int show(const Infos& infos);

    /// Shows the dialog without blocking the user's work. `chosen` is called later from the task queue, or
    /// not at all if the user chooses nothing.
    static void showModeless(const Infos& infos, std::function<void(int)> chosen);
    /// Whether the user is being asked now.
    static bool isOpen();
};

}  // namespace Ku
