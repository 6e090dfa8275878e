#include "Application/Inbox.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

#include <QtCore/QDateTime>
#include <QtCore/QDir>
#include <QtCore/QUrl>
#include <QtCore/QUuid>

namespace Veltra {

namespace {

/// Links and files that were left earlier are not opened: a program that failed to start may have left them,
/// and the user no longer expects them. The limit is five minutes before the start of this process, not
/// before the moment of opening, since this process may have to wait long for another one to end.
const QDateTime oldest = QDateTime::currentDateTime().addSecs(-300);

/// The entry of a file that the running program has noticed, but keeps because it may be about to end.
constexpr const char* noticed = "noticed";

QDir folder() {
    QDir inbox(Ks::toQString((Ks::PathInfo::userDataDirectory() / "inbox").string()));
    // Sets the permissions only for a new folder, since that counts as a change, which would call the watcher
    // again and again.
    if (!inbox.exists() && inbox.mkpath("."))
        QFile::setPermissions(inbox.path(), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    return inbox;
}

QFileInfoList waiting() {
    return folder().entryInfoList({"*.json"}, QDir::Files, QDir::Time | QDir::Reversed);
}

}  // namespace

QString Inbox::absolute(const QString& target) {
    if (target.startsWith("file:"))
        return QUrl(target).toLocalFile();
    const bool isLink = target.contains("://") || target.startsWith("urn:");
    return isLink && !QFileInfo::exists(target) ? target : QFileInfo(target).absoluteFilePath();
}

QString Inbox::leave(const std::vector<std::string>& targets) {
    const Ks::JSONNode list;
    for (const std::string& target : targets)
        list["open"].push_back(absolute(Ks::toQString(target)).toStdString());
    const QString file = folder().filePath(QUuid::createUuid().toString(QUuid::Id128) + ".json");
    return Ks::FileUtil::writeFile(file.toStdString(), list.stringify()).isOk() ? file : QString();
}

bool Inbox::isNoticed(const QString& file) {
    return Ks::readJSONFile(file.toStdString())[noticed].asBool();
}

void Inbox::clear() {
    for (const QFileInfo& file : waiting())
        QFile::remove(file.filePath());
}

void Inbox::leaveToSuccessor() {
    for (const QFileInfo& file : waiting()) {
        // The next program opens only new files, and the user may have taken long to answer whether to save.
        std::error_code ignored;
        std::filesystem::last_write_time(file.filePath().toStdString(),
                                         std::filesystem::file_time_type::clock::now(), ignored);
        QFile::rename(file.filePath(), file.path() + "/next-" + file.fileName());
    }
}

Inbox::Inbox(bool opensFiles) : watcher_({folder().path()}) {
    const auto takeLater = [opensFiles] {
        Ks::Application::get()->tasks()->add(
            Ks::LambdaTask::make([opensFiles] { return take(opensFiles); }, "Inbox"));
    };
    QObject::connect(&watcher_, &QFileSystemWatcher::directoryChanged, takeLater);
    takeLater();
}

/// Shows the window, and opens the waiting links and files. Returns false, so that the task is repeated,
/// while something has to wait because the program may be about to end.
bool Inbox::take(bool opensFiles) {
    auto* const open = Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"EditFileFromUrlCommand");
    const bool isStaying = open && open->isApplicable();
    QWidget* const dialog = Ku::DialogScript::get()->current();
    const auto comeToFront = [dialog] {
        if (auto* const window = Ku::WorkspaceWindow::activeWorkspaceWindow())
            window->activateWindow();
        if (dialog) {
            dialog->raise();
            dialog->activateWindow();
        }
    };
    bool isComplete = true;
    for (const QFileInfo& file : waiting()) {
        const std::string path = file.filePath().toStdString();
        const Ks::JSONNode targets = Ks::readJSONFile(path);
        // The program that the user has started meanwhile waits until this one has ended, or until he cancels
        // the exit. He has to see the dialog on which that depends, such as the question whether to save.
        if (!isStaying) {
            isComplete = false;
            if (dialog && !targets[noticed].asBool()) {
                targets[noticed] = true;
                if (Ks::FileUtil::writeFile(path, targets.stringify()).isOk())
                    comeToFront();
            }
            continue;
        }
        if (targets["open"].size() > 0 && !opensFiles)
            continue;
        if (const bool isFresh = file.lastModified() > oldest; !QFile::remove(file.filePath()) || !isFresh)
            continue;
        comeToFront();
        for (const Ks::JSONRef& target : targets["open"].children()) {
            Ku::CommandContext context(Ku::CommandContext::programCode);
            context.addArgument("url", target.asIString());
            open->executeCommand(context);
        }
    }
    return isComplete;
}

}  // namespace Veltra
