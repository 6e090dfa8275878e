// Lets the user choose local files for the data panel's page.

#include "UI/Commands/Dashboard/FileBrowserCommand.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QDir>
#include <QtCore/QFileInfo>

namespace Ku::Commands {

using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::CloudService::CloudFileStore;

namespace {

// toStdString gives UTF-8, so the Base64 text stands for UTF-8 bytes whatever characters the name
// or path contains.
HString base64(const QString& text) {
    return Ks::Base64::toBase64(text.toStdString());
}

/// Some programs put a version number after the type: "housing.prt.12" is of the type "prt.12".
QString typeSuffix(const QFileInfo& file) {
    const QString suffix = file.suffix().toLower();
    const bool isNumber = std::ranges::all_of(suffix, [](QChar c) { return c >= '0' && c <= '9'; });
    // Two dots are needed for a type to stand before the number: "housing.prt.12" has two, so its
    // last two sections, "prt.12", are returned, while "housing.12" has one and keeps "12". all_of
    // is also true for an empty suffix, so the count of dots is what lets a name without a dot
    // keep its empty suffix.
    return isNumber && file.fileName().count('.') >= 2 ? file.fileName().section('.', -2) : suffix;
}

JSONNode jsonFile(const IString& path) {
    const QFileInfo file(Ks::toQString(path));
    JSONNode json;
    json["name"] = base64(file.fileName());
    json["size"] = std::int64_t(file.size());
    json["korvane"]["full"] = base64(file.absoluteFilePath());
    json["korvane"]["dir"] = base64(file.dir().path());
    json["korvane"]["suffix"] = base64(typeSuffix(file));
    return json;
}

void browse(const CommandContext& context, Ks::Status& status) {
    const auto argument = [&](const char* name) {
        return context.argumentAsString(Ks::UniqueString::find(name));
    };
    // Checked before a dialog opens: chooseLocalFiles shows no dialog for an unknown operation and
    // returns an empty list, which would look like a cancelled choice.
    if (const IString operation = argument("operation");
        operation != L"single" && operation != L"multiple" && operation != L"assembly")
        return status.addError(L"The argument \"operation\" has to be single, multiple or assembly.");
    const JSONNode files = chooseLocalFiles(argument("operation"), argument("extensions"));
    // A cancelled dialog gives an empty list, and then no event is sent to the callback. The texts
    // inside the JSON are already Base64 and the whole JSON is encoded once more, so names and
    // paths are encoded twice.
    if (files.size() > 0)
        DataPanel::send(Ks::ToHString(argument("callback")), Ks::Base64::toBase64(files.stringify()));
    if (QWidget* const window = Utility::UI::topLevelWidget())
        window->activateWindow();
}

const TranscriptedCommandTextCommand textCommand(
    "Dashboard", "FileBrowserCmd",
    "Select local files for eventual import into PLM.\nUsage: Dashboard.FileBrowser", "%s",
    L"CyclonFileBrowserCommand");

}  // namespace

JSONNode chooseLocalFiles(const IString& operation, const IString& filter) {
    FileDialog::Filenames paths;
    // Filled only by the dialog for one file. It stays empty for "multiple", so the step for the
    // .zpj file below is skipped then.
    IString path;
    if (operation == L"multiple")
        FileDialog::getFilenamesForOpen(filter, paths);
    else if ((operation == L"single" || operation == L"assembly") &&
             FileDialog::getFilenameForOpen(filter, path))
        paths.push_back(path);
    // Returns before the .zpj step, so a .zam file chosen as "single" comes alone. A cancelled
    // choice goes on and ends as an empty list.
    if (operation == L"single" && !paths.empty())
        return jsonFile(path);
    // A .zpj file beside a .zam assembly belongs to it, so it is added to the list.
    if (const QString assembly = Ks::toQString(path); assembly.endsWith(".zam", Qt::CaseInsensitive)) {
        // chopped(3) removes "zam" but keeps the dot: "Frame.zam" becomes "Frame." and then
        // "Frame.zpj".
        if (const QString project = assembly.chopped(3) + "zpj"; QFile::exists(project))
            paths.push_back(project.toStdWString());
    }
    JSONNode list("[]");
    for (const IString& each : paths)
        list.push_back(jsonFile(each));
    return list;
}

// The id is the same string that textCommand above passes last, so the two have to change
// together.
struct CyclonFileBrowserCmdDef : SimpleCommand {
    CyclonFileBrowserCmdDef()
        : SimpleCommand({.id = "CyclonFileBrowserCommand",
                         .name = localizedString("CyclonFileBrowserCommand", "Import"),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .applies = [] { return CloudFileStore::get()->isSignedIn(); },
                         .run = browse}) {}
};
KU_ADDIN_MEMBER(CyclonFileBrowserCmdDef);

}  // namespace Ku::Commands
