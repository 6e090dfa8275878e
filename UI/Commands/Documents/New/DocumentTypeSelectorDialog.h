#pragma once

#include "UI/Commands/Documents/New/QTDocumentTypeSelectorDialog.h"

namespace Ku {

/// Asks the user which kind of design to make.
class DocumentTypeSelectorDialog {
public:
    using Infos = QTDocumentTypeSelectorDialog::Infos;

    /// Waits for the answer: the id of a kind, or -1 when the user thought better of it.
    static int show(const Infos& infos);

    /// Shows the question beside the user's work. `chosen` is called later, from the task queue, and not at
    /// all when the user goes on without an answer.
    static void showModeless(const Infos& infos, std::function<void(int)> chosen);
};

}  // namespace Ku
