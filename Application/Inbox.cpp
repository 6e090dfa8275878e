#include "Application/Inbox.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "UI/Client/Framework/CommandMgr.h"

#include <QtCore/QDir>
#include <QtCore/QUrl>
#include <QtCore/QUuid>

namespace Veltra {

namespace {

QDir folder() {
    QDir inbox(Ks::toQString((Ks::PathInfo::userDataDirectory() / "inbox").string()));
    // Setting the permissions counts as a change, so doing it each time would wake the watcher without end.
    if (!inbox.exists() && inbox.mkpath("."))
        QFile::setPermissions(inbox.path(), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    return inbox;
}

/// The program that takes a file has another working folder.
QString absolute(const QString& target) {
    if (QFileInfo::exists(target))
        return QFileInfo(target).absoluteFilePath();
    return target.startsWith("file:") ? QUrl(target).toLocalFile() : target;
}

}  // namespace

bool Inbox::leave(const std::vector<std::string>& targets) {
    const Ks::JSONNode list;
    for (const std::string& target : targets)
        list["open"].push_back(absolute(Ks::toQString(target)).toStdString());
    const QString name = QUuid::createUuid().toString(QUuid::Id128) + ".json";
    return !targets.empty() &&
           Ks::FileUtil::writeFile(folder().filePath(name).toStdString(), list.stringify()).isOk();
}

Inbox::Inbox() : watcher_({folder().path()}) {
    // What a program that failed to start has left must not surprise the user at some later start.
    const QDateTime oldest = QDateTime::currentDateTime().addSecs(-300);
    const auto takeLater = [=] { Ks::Application::get()->tasks()->add([=] { take(oldest); }, "Inbox"); };
    QObject::connect(&watcher_, &QFileSystemWatcher::directoryChanged, takeLater);
    takeLater();
}

void Inbox::take(const QDateTime& oldest) {
    for (const QFileInfo& file :
         folder().entryInfoList({"*.json"}, QDir::Files, QDir::Time | QDir::Reversed)) {
        const Ks::JSONNode targets = Ks::readJSONFile(file.filePath().toStdString());
        if (const bool isFresh = file.lastModified() > oldest; !QFile::remove(file.filePath()) || !isFresh)
            continue;
        for (const Ks::JSONRef& target : targets["open"].children()) {
            Ku::CommandContext context(Ku::CommandContext::programCode);
            context.addArgument("url", target.asIString());
            Ku::CommandMgr::get()->executeCommand(L"EditFileFromUrlCommand", context);
        }
    }
}

}  // namespace Veltra
