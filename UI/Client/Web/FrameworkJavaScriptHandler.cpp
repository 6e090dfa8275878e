/*
 * Tests whether a page's address lies in an allowed place, and registers the handler that opens
 * clicked links through the system. Local files are tried against three fixed folders and then,
 * like other addresses, against a list that grows at run time. Local paths are resolved on disk,
 * while other addresses are only compared as text.
 */
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/OS.h"

#include <QtCore/QUrl>

namespace Ku {

namespace {

// A file stands for the folder that contains it. The result is empty if the path can't be
// resolved.
QString realFolder(const QString& path) {
    const QFileInfo info(path);
    const QString folder = info.isDir() ? info.canonicalFilePath() : info.canonicalPath();
    return folder.isEmpty() ? folder : folder + '/';
}

bool isBelow(const QUrl& url, const QUrl& place) {
    if (url.scheme() != place.scheme() || url.host() != place.host() || url.port() != place.port())
        return false;
    if (url.isLocalFile()) {
        // Resolves links and "..", which must not lead out of the folder.
        const QString folder = realFolder(place.toLocalFile());
        // A file that does not exist has an empty canonical path and is refused. The slash that
        // ends the folder keeps "/Pages2/a.html" from matching "/Pages".
        return !folder.isEmpty() && QFileInfo(url.toLocalFile()).canonicalFilePath().startsWith(folder);
    }
    const auto folderOf = [](const QUrl& address) {
        // The added letter keeps the last folder, since cleanPath drops a final slash: "/a/b/"
        // becomes "/a/b/x" and gives "/a/b/", while "/a/b.html" gives "/a/".
        const QString path = QDir::cleanPath(address.path() + "x");
        return path.left(path.lastIndexOf('/') + 1);
    };
    return folderOf(url).startsWith(folderOf(place));
}

}  // namespace

FrameworkJavaScriptHandler* FrameworkJavaScriptHandler::get() {
    static auto* instance = new FrameworkJavaScriptHandler;
    return instance;
}

FrameworkJavaScriptHandler::FrameworkJavaScriptHandler() {
    on("linkClicked", [](const Ks::JSONNode& link) {
        return Ks::OS::platformShellOpen(link["url"].asIString(link.asIString()));
    });
}

void FrameworkJavaScriptHandler::addAllowListedPageUrl(const Ks::IString& url) {
    const auto address = Ks::ToHString(url);
    if (!address.empty() && std::find(allowed_.begin(), allowed_.end(), address) == allowed_.end())
        allowed_.push_back(address);
}

bool FrameworkJavaScriptHandler::isAllowed(const QUrl& url) const {
    const auto text = [](const std::filesystem::path& path) { return QString::fromStdString(path.string()); };
    if (url.isLocalFile()) {
        const QString program = QCoreApplication::applicationDirPath();
        for (const QString& folder :
             {text(Ks::PathInfo::coreAddInDirectory()), program + "/../VeltraCDEHostApps",
              text(Ks::PathInfo::userDataDirectory() / "Pages")}) {
            if (isBelow(url, QUrl::fromLocalFile(folder)))
                return true;
        }
    }
    return std::any_of(allowed_.begin(), allowed_.end(), [&](const Ks::HString& allowed) {
        return isBelow(url, QUrl(QString::fromStdString(allowed)));
    });
}

}  // namespace Ku
