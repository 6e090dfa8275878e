/*
 * Shows where a support file was saved and, if the user wants it, opens the folder that contains
 * it.
 */
#include "UI/Commands/Application/Diagnostics/SupportFile.h"

#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using Commands::localizedString;

void showSupportFile(const Ks::IString& title, const Ks::IString& text, const std::filesystem::path& file) {
    MessageBox box;
    box.title(title);
    box.text(text);
    box.icon(MessageBox::informationIcon);
    const int open = box.addButton(localizedString("DiagnosticsFolderOpenWin", "Open File Location"));
    box.addButton(localizedString("CloseDiagnosticsDialog", "Close"), true);
    // Any other answer just ends the box. The folder is opened, not the file.
    if (box.show() == open)
        openFile(file.parent_path());
}

}  // namespace Ku
