#include "UI/Client/Dialogs/OpenFile.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/ClientText.h"

namespace Ku {

void openFile(const std::filesystem::path& file) {
    if (!Ks::OS::openFile(file))
        MessageBox::information(
            clientString("NoProgramForFile", "No program on this computer can show this. It is here:<br>") +
            Ks::Strings::sanitizeName(Ks::ToIString(file)));
}

void tellNoWebBrowser() {
    MessageBox::warning(clientString("NoWebBrowser", "No web browser was found to show this page."));
}

}  // namespace Ku
