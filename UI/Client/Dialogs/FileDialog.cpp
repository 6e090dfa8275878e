/*
 * Asks for the paths of files to open or save, with a Qt dialog or, in an automated run, from an
 * answer that was set beforehand. The public functions pack their arguments into a `Question`, and
 * `ask` turns it into a list of paths, which is empty when nothing was chosen. The functions that
 * take a command context look for a path argument there first, and two of them also record the
 * user's choice for a replay. After an accepted dialog, `ask` stores the folder of the choice, and
 * a later question without a folder of its own starts there.
 */
#include "UI/Client/Dialogs/FileDialog.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandContext.h"
#include "UI/Client/Framework/CommandTranscript.h"

#include <QtCore/QPointer>
#include <QtCore/QScopeGuard>
#include <QtWidgets/QApplication>
#include <QtWidgets/QFileDialog>
#include <QtWidgets/QLineEdit>

namespace Ku {

namespace {

class FileDialogOptionGroup : public Ks::OptionGroup {
public:
    // The instance is never deleted, so the options stay usable while other static objects are
    // destroyed at exit.
    static FileDialogOptionGroup* get() {
        static auto* instance = new FileDialogOptionGroup;
        return instance;
    }
    Ks::Option<Ks::IString> lastDirectory{"LastDirectory", {}, this};

private:
    FileDialogOptionGroup() : OptionGroup("FileDialogs") {}
};

// The mode also tells `scripted` and `ask` the direction: `AnyFile` means that a file is saved,
// the other modes that files are opened.
struct Question {
    QFileDialog::FileMode mode = QFileDialog::ExistingFile;
    Ks::IString filter, folder, title, name;
};

/// The extension that is added to a name without one: "v3d" for the filter "Designs (*.v3d *.zip)".
QString suffixOf(const QString& filter) {
    // The pattern needs word characters after "*.", so "All files (*)" gives an empty suffix, and
    // then nothing is added to a name.
    static const QRegularExpression first(R"(\*\.(\w+))");
    return first.match(filter).captured(1);
}

/// Whether the filters name this extension.
bool isNamed(const QString& filters, const QString& extension) {
    static const QRegularExpression between("[ ();]+");
    // "Designs (*.v3d *.zip)" is split into "Designs", "*.v3d", "*.zip" and an empty rest. Whole
    // parts are compared, so "V3D" is found, but "v3" is not.
    return filters.split(between).contains("*." + extension, Qt::CaseInsensitive);
}

/// Returns an error if something else would be written to a design's file. In the dialog, such a name gets
/// another extension.
Ks::Status checkKind(const std::filesystem::path& file, const Ks::IString& filters) {
    const Ks::IString extension = Ks::ToIString(file.extension());
    const bool takesAll = filters.find(L"(*)") != Ks::IString::npos;
    // The extension of a path begins with its dot, which `substr(1)` removes because `isNamed`
    // puts "*." in front. If "v3d" belongs to a document type, "Lamp.v3d" is an error for the
    // filter "Images (*.png)", but not for one that names "*.v3d" or contains "(*)".
    if (takesAll || !Ks::DocumentMgr::get()->documentType(extension) ||
        isNamed(Ks::toQString(filters), Ks::toQString(extension.substr(1))))
        return {};
    return Ks::StatusCode::makeError(L"This is the name of a design: " + Ks::ToIString(file));
}

/// A file dialog that adds the extension to names such as "Lamp 1.2" too. Qt takes "2" for an extension.
class Dialog : public QFileDialog {
public:
    using QFileDialog::QFileDialog;

protected:
    // With the default suffix "v3d", the name "Lamp 1.2" seems to have the extension "2". No
    // filter names it, so the name becomes "Lamp 1.2.v3d". "Lamp" is left to Qt, which adds the
    // default suffix itself. An existing folder such as "Parts.old" keeps its name, so that the
    // user can still go there. `ask` sets a default suffix only for a save, so names of files to
    // open stay as typed.
    void accept() override {
        auto* const name = findChild<QLineEdit*>("fileNameEdit");
        const QFileInfo file(directory(), name ? name->text() : QString());
        const bool isKnown = isNamed(nameFilters().join(' '), file.suffix());
        if (!file.suffix().isEmpty() && !defaultSuffix().isEmpty() && !isKnown && !file.isDir())
            name->setText(name->text() + '.' + defaultSuffix());
        // The base class reads the name field again and asks before it replaces a file, so the
        // name must be final by now.
        QFileDialog::accept();
    }
};

/// The file that a script has set beforehand. An empty answer cancels.
FileDialog::Filenames scripted(const Question& question) {
    const bool saving = question.mode == QFileDialog::AnyFile;
    Ks::IString answer;
    if (!ScriptedAnswers::get()->take(answer)) {
        ScriptedAnswers::refuse(!question.title.empty() ? question.title
                                : saving                ? L"Save a file"
                                                        : L"Open a file",
                                L"Test.Answer <file>");
        return {};
    }
    // An empty answer is still an answer, so the command fails as cancelled instead of being
    // refused for lack of one.
    if (answer.empty()) {
        Ks::TextCommandMgr::get()->fail(Ks::LongWork::cancelled().toString());
        return {};
    }
    // Made absolute first, so that the checks below and the caller get the same path.
    const auto file = Ks::FileUtil::fullPath(answer);
    if (saving) {
        Ks::Status status = Ks::FileUtil::checkFolder(file);
        status += checkKind(file, question.filter);
        if (status.isError()) {
            Ks::TextCommandMgr::get()->fail(status.toString());
            return {};
        }
    }
    return {Ks::ToIString(file)};
}

FileDialog::Filenames ask(const Question& question, Ks::IString* selectedFilter) {
    // A scripted answer bypasses everything below, so it changes neither the last folder nor
    // `selectedFilter`.
    if (ScriptedAnswers::get()->automated())
        return scripted(question);
    const bool saving = question.mode == QFileDialog::AnyFile;
    const auto text = [](const Ks::IString& wide) { return Ks::toQString(wide); };
    const auto folder =
        question.folder.empty() ? FileDialogUI::get()->getLastDirectoryOrDefault() : question.folder;
    // Guarded, since a window that is closed meanwhile deletes its dialogs.
    const QPointer<Dialog> dialog(
        new Dialog(QApplication::activeWindow(), text(question.title), text(folder), text(question.filter)));
    // The pointer becomes null if the window has already deleted the dialog, and deleting null
    // does nothing. So the dialog is deleted once, whichever return is taken.
    const auto end = qScopeGuard([&] { delete dialog; });
    dialog->setFileMode(question.mode);
    dialog->setAcceptMode(saving ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    if (saving) {
        // The default suffix has to change with the filter: after a switch to "Images (*.png
        // *.jpg)", a plain "Lamp" is saved as "Lamp.png".
        const auto follow = [&](const QString& filter) { dialog->setDefaultSuffix(suffixOf(filter)); };
        QObject::connect(dialog, &QFileDialog::filterSelected, dialog, follow);
        if (selectedFilter && !selectedFilter->empty())
            dialog->selectNameFilter(text(*selectedFilter));
        // The signal comes when the user picks a filter, so the suffix for the first one is set
        // here, after the caller's filter has been selected.
        follow(dialog->selectedNameFilter());
        dialog->selectFile(text(question.name));
    }
    // The order matters: the dialog may disappear during `exec`, so the pointer is tested
    // afterwards and before its next use.
    if (dialog->exec() != QDialog::Accepted || !dialog)
        return {};
    // A save also reads this text above, as the filter to begin with. For opening it is only a
    // result.
    if (selectedFilter)
        *selectedFilter = dialog->selectedNameFilter().toStdWString();
    // The user may have entered a path in another folder than the visible one.
    const QFileInfo first(dialog->selectedFiles().value(0));
    FileDialogUI::get()->lastDirectory(first.absolutePath().toStdWString());
    FileDialog::Filenames paths;
    for (const QString& path : dialog->selectedFiles())
        paths.push_back(path.toStdWString());
    return paths;
}

bool askForOne(const Question& question, Ks::IString& path, Ks::IString* selectedFilter) {
    const auto paths = ask(question, selectedFilter);
    if (paths.empty())
        return false;
    path = paths.front();
    return true;
}

bool givenPath(const CommandContext& context, Ks::IString& path) {
    const auto given = context.argumentAsString(CommandContext::pathArgumentName());
    // An empty argument counts as none, so the caller goes on to ask the user.
    if (given.empty())
        return false;
    // An absolute path, since the design's recovery copy stores it, and the next run of the program may have
    // another current folder.
    path = Ks::ToIString(Ks::FileUtil::fullPath(given));
    return true;
}

}  // namespace

bool FileDialog::getFilenameForOpen(const Ks::IString& filter, Ks::IString& path, const Ks::IString& folder,
                                    const Ks::IString& title, Ks::IString* selectedFilter) {
    return askForOne({QFileDialog::ExistingFile, filter, folder, title, {}}, path, selectedFilter);
}

bool FileDialog::getFilenamesForOpen(const Ks::IString& filter, Filenames& paths, const Ks::IString& folder,
                                     const Ks::IString& title, Ks::IString* selectedFilter) {
    auto chosen = ask({QFileDialog::ExistingFiles, filter, folder, title, {}}, selectedFilter);
    if (chosen.empty())
        return false;
    paths = std::move(chosen);
    return true;
}

bool FileDialog::getFilenameForSave(const Ks::IString& filter, Ks::IString& path, const Ks::IString& folder,
                                    const Ks::IString& title, Ks::IString* selectedFilter) {
    // Names of files in projects may contain slashes. Here these would lead to another folder.
    Ks::IString name = path;
    // Works on a copy, so a cancelled dialog leaves `path` as it was. "Lamps/Desk" is suggested as
    // "Lamps_Desk", so a folder must come in `folder` and not as a part of `path`.
    std::ranges::replace(name, L'/', L'_');
    return askForOne({QFileDialog::AnyFile, filter, folder, title, name}, path, selectedFilter);
}

/// Records the user's choice for a replay. Returns `chosen`.
static bool recorded(bool chosen, const Ks::IString& path) {
    // The path is stored under the name that `givenPath` reads, so a replay finds it and doesn't
    // ask again.
    if (chosen)
        CommandTranscript::addArgument(CommandContext::pathArgumentName(), path);
    else
        CommandTranscript::drop();
    return chosen;
}

bool FileDialog::getTranscriptableFilename(const Ks::IString& filter, Ks::IString& path,
                                           const CommandContext& context, const Ks::IString& title) {
    // A path from the context isn't recorded here. Otherwise `recorded` gets `path` by reference
    // and reads it only after the dialog has filled it in.
    return givenPath(context, path) || recorded(getFilenameForOpen(filter, path, {}, title), path);
}

bool FileDialog::completeTarget(Ks::IString& path) {
    try {
        // The check reports a bad target by an exception. `path` is then not assigned, and the
        // text of the exception is shown to the user.
        path = Ks::ToIString(Ks::TextCommandParameters({{path, true}}).parameterAsTarget(0));
        return true;
    } catch (const std::invalid_argument& reason) {
        MessageBox::error(Ks::Strings::sanitizeName(Ks::ToIString(reason.what())));
        return false;
    }
}

bool FileDialog::getTranscriptableFilenameForSaveAs(const Ks::IString& filter, const Ks::IString& title,
                                                    Ks::IString& path, const CommandContext& context,
                                                    Ks::IString* selectedFilter, const Ks::IString& folder) {
    // No dialog has checked a path from the context, so it must pass `completeTarget` first.
    if (givenPath(context, path))
        return completeTarget(path);
    return recorded(getFilenameForSave(filter, path, folder, title, selectedFilter), path);
}

bool FileDialog::getSpecialFilenameForOpen(const Ks::IString& filter, Ks::IString& path,
                                           const CommandContext& context, const Ks::IString& folder,
                                           const Ks::HString& key, const Ks::IString& title) {
    if (givenPath(context, path))
        return true;
    // Each kind has its own option: the key "Images" gives "LastDirectory.Images". If its folder
    // is empty, `ask` starts in the folder that all kinds share.
    auto& last = FileDialogOptionGroup::get()->option<Ks::IString>("LastDirectory." + key, folder);
    if (!getFilenameForOpen(filter, path, last(), title))
        return false;
    // This also stores the folder of a scripted answer. A path from the context has returned above
    // and leaves the folder as it is.
    last(QFileInfo(Ks::toQString(path)).absolutePath().toStdWString());
    return true;
}

FileDialogUI* FileDialogUI::get() {
    static auto* instance = new FileDialogUI;
    return instance;
}

Ks::IString FileDialogUI::getLastDirectoryOrDefault(bool closed) const {
    // A folder set for scripts takes precedence over the stored one. Whichever is used, it must
    // exist. Otherwise the documents folder follows, and the home folder if that is missing too.
    QString folder =
        Ks::toQString(scripts_.empty() ? FileDialogOptionGroup::get()->lastDirectory() : scripts_);
    if (folder.isEmpty() || !QDir(folder).exists())
        folder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    if (!QDir(folder).exists())
        folder = QDir::homePath();
    // A root such as "C:/" already ends in a slash and must not get a second one.
    if (closed && !folder.endsWith('/'))
        folder += '/';
    return folder.toStdWString();
}

void FileDialogUI::lastDirectory(const Ks::IString& folder) {
    FileDialogOptionGroup::get()->lastDirectory(folder);
}

}  // namespace Ku
