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

/// What `referencesOf` has returned for designs that the user has saved or agreed to open, by lineage.
auto& known() {
    return UIInternalOptionGroup::get()->option<Ks::IString>("FilesElsewhere", L"{}");
}

/// Identifies the files outside the design's folder to which it refers. A copy in another folder has the same
/// lineage, but the files of the original lie outside its folder.
Ks::HString referencesOf(const Ks::Document& design) {
    const auto folder = Ks::toPath(design.path()).parent_path();
    QCryptographicHash hash(QCryptographicHash::Sha256);
    for (const auto& [name, link] : design.linkMgr()->allLinkInfos()) {
        if (!Ks::FileUtil::isBelow(Ks::toPath(link->toPath()), folder))
            hash.addData(Ks::toQString(link->toPath() + L"\n").toUtf8());
    }
    return hash.result().toHex().toStdString();
}

void remember(const Ks::Document& design) {
    const Ks::JSONNode all(Ks::ToHString(known()()));
    all[Ks::ToHString(design.lineageId())] = referencesOf(design);
    known()(all.toIString());
}

bool mayShow(const Ks::Document& design, const std::vector<Ks::IString>& files) {
    const Ks::JSONNode all(Ks::ToHString(known()()));
    if (all[Ks::ToHString(design.lineageId())].asHString() == referencesOf(design))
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
