#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

/// Asks whether to open a design that refers to files in other folders. These files are opened too, and an
/// archive of the design would contain them.
bool agreesToFilesElsewhere(const Ks::Document& design, const std::vector<Ks::IString>& files) {
    constexpr std::size_t mostNames = 8;
    Ks::IString names;
    for (std::size_t i = 0; i < std::min(files.size(), mostNames); ++i)
        names += L"<br>" + Ks::Strings::sanitizeName(files[i]);
    if (files.size() > mostNames)
        names += L"<br>" + localizedString("FilesElsewhereMore", "and %1% more", files.size() - mostNames);
    MessageBox box;
    box.title(localizedString("FilesElsewhereTitle", "Open files from other folders?"));
    box.text(
        localizedString("FilesElsewhere",
                        "<b>%1%</b> shows designs that lie elsewhere on this computer:%2%<br><br>Whoever "
                        "gets an archive of it from you gets these too. Go on only if you know where the "
                        "design comes from.",
                        Ks::Strings::sanitizeName(design.displayName()), names));
    box.icon(MessageBox::warningIcon);
    const int open = box.addButton(localizedString("FilesElsewhereOpen", "Open"));
    box.addButton(MessageBox::cancel, true);
    return box.show() == open;
}

const struct Question {
    Question() { Ks::LinkMgr::askAboutFilesElsewhere(agreesToFilesElsewhere); }
    ~Question() { Ks::LinkMgr::askAboutFilesElsewhere(nullptr); }
} question;

}  // namespace
}  // namespace Ku::Commands
