#include "Platform/Base/Json.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

namespace {

/// Asks whether to open a design that refers to files in other folders. These files are opened too, and an
/// archive of the design would contain them. After the user has agreed, he is only asked again if the design
/// refers to further files, or another design has taken its place.
bool agreesToFilesElsewhere(const Ks::Document& design, const std::vector<Ks::IString>& files) {
    constexpr std::size_t mostDesigns = 100;
    auto& option = UIInternalOptionGroup::get()->option<Ks::IString>("FilesElsewhere", L"{}");
    const Ks::JSONNode agreed(Ks::ToHString(option()));
    const Ks::HString key = Ks::ToHString(design.lineageId() + L" " + design.path());
    std::set<Ks::IString> known;
    for (const Ks::JSONRef& file : agreed[key].children())
        known.insert(file.asIString());
    if (std::ranges::all_of(files, [&](const Ks::IString& file) { return known.contains(file); }))
        return true;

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
    if (box.show() != open)
        return false;
    known.insert(files.begin(), files.end());
    agreed.remove(key);
    for (const Ks::IString& file : known)
        agreed[key].push_back(file);
    if (agreed.size() > mostDesigns)
        agreed.remove(agreed.children().front().name());
    option(agreed.toIString());
    return true;
}

const struct Question {
    Question() { Ks::LinkMgr::askAboutFilesElsewhere(agreesToFilesElsewhere); }
    ~Question() { Ks::LinkMgr::askAboutFilesElsewhere(nullptr); }
} question;

}  // namespace
}  // namespace Ku::Commands
