#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QCryptographicHash>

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

/// What `referencesOf` has returned for designs that the user has saved or agreed to open, by `keyOf`.
auto& known() {
    return UIInternalOptionGroup::get()->option<Ks::IString>("FilesElsewhere", L"{}");
}

/// A copy in another folder has the lineage of its original, but may show other files.
Ks::HString keyOf(const Ks::Document& design) {
    return Ks::ToHString(design.lineageId()) + " " + Ks::toPath(design.path()).parent_path().string();
}

/// Identifies the files outside the design's folder to which it refers. Symbolic links in the folder can lead
/// to such files too.
Ks::HString referencesOf(const Ks::Document& design) {
    namespace fs = std::filesystem;
    std::error_code ignored;
    // Thousands of components usually lie in a few folders.
    std::map<fs::path, fs::path> folders;
    const auto follow = [&](const fs::path& file) {
        fs::path& folder = folders[file.parent_path()];
        if (folder.empty())
            folder = fs::weakly_canonical(file.parent_path(), ignored);
        return fs::is_symlink(file, ignored) ? fs::weakly_canonical(file, ignored) : folder / file.filename();
    };
    const fs::path ownFolder = follow(Ks::toPath(design.path())).parent_path();
    QCryptographicHash hash(QCryptographicHash::Sha256);
    for (const auto& [name, link] : design.linkMgr()->allLinkInfos()) {
        const fs::path file = follow(Ks::toPath(link->toPath()));
        if (!Ks::FileUtil::isBelow(file, ownFolder))
            hash.addData(Ks::toQString(Ks::ToIString(file) + L"\n").toUtf8());
    }
    return hash.result().toHex().toStdString();
}

void remember(const Ks::Document& design) {
    const Ks::JSONNode all(Ks::ToHString(known()()));
    all[keyOf(design)] = referencesOf(design);
    known()(all.toIString());
}

bool mayShow(const Ks::Document& design, const std::vector<Ks::IString>& files) {
    const Ks::HString lineage = Ks::ToHString(design.lineageId()), references = referencesOf(design);
    // The design may have been moved since then.
    const auto isKnown = [&](const Ks::JSONRef& each) {
        return each.asHString() == references && each.name().starts_with(lineage);
    };
    if (std::ranges::any_of(Ks::JSONNode(Ks::ToHString(known()())).children(), isKnown))
        return true;
    const bool agrees = agreesToFilesElsewhere(design, files);
    if (agrees)
        remember(design);
    return agrees;
}

const struct Question : Ks::DocumentEventSite {
    Question() {
        Ks::DocumentEventSource::get()->subscribe(this);
        Ks::LinkMgr::askAboutFilesElsewhere(mayShow);
    }
    ~Question() override { Ks::LinkMgr::askAboutFilesElsewhere(nullptr); }
    void documentSaved(Ks::DocumentEvent& event) override {
        if (Ks::Utility::isPlainFile(*event.document()) && event.document()->linkMgr()->hasLinks())
            remember(*event.document());
    }
} question;

}  // namespace
}  // namespace Ku::Commands
