#include "UI/Client/Web/BrowserStorage.h"

#include "Platform/Base/Files.h"
#include "UI/Client/Web/PageAccess.h"
#include "UI/Client/Web/WebBrowserSettings.h"

#include <QtWebEngineCore/QWebEngineCookieStore>
#include <QtWebEngineCore/QWebEngineProfile>

#include <map>

namespace Ku {

namespace {

using Profiles = std::map<Ks::HString, std::unique_ptr<QWebEngineProfile>>;

Profiles& profiles() {
    static auto* all = new Profiles;
    return *all;
}

Ks::HString folderName(const Ks::HString& hash) {
    return hash.empty() ? "common"
                        : QCryptographicHash::hash(QByteArray::fromStdString(hash), QCryptographicHash::Sha1)
                              .toHex()
                              .toStdString();
}

/// Returns the folder, if it doesn't exist, and the folders above it that don't exist, the innermost first.
std::vector<std::filesystem::path> missingFolders(std::filesystem::path folder) {
    std::vector<std::filesystem::path> missing;
    std::error_code ignored;
    for (; folder.has_relative_path() && !std::filesystem::exists(folder, ignored);
         folder = folder.parent_path())
        missing.push_back(folder);
    return missing;
}

/// Makes a profile that stores its data in `folder`. Qt first uses a folder with the application's name, so
/// this name is replaced meanwhile by the path of our folder.
std::unique_ptr<QWebEngineProfile> makeProfile(const QString& name, const QString& folder) {
    // The first profile starts the web engine, which tells the application's name to its processes. So one is
    // made before the name is replaced.
    [[maybe_unused]] static const bool hasStarted = (QWebEngineProfile(), true);
    const QDir standard(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation));
    const std::vector<std::filesystem::path> missing = missingFolders(standard.path().toStdString());
    const QString application = QCoreApplication::applicationName();
    QCoreApplication::setApplicationName(standard.relativeFilePath(folder));
    auto profile = std::make_unique<QWebEngineProfile>(name);
    QCoreApplication::setApplicationName(application);
    profile->setPersistentStoragePath(folder + '/' + name);
    // The engine has made these folders on its way to ours. Only empty ones are removed.
    std::error_code ignored;
    for (const std::filesystem::path& each : missing)
        std::filesystem::remove(each, ignored);
    return profile;
}

}  // namespace

BrowserStorage* BrowserStorage::get() {
    static auto* instance = new BrowserStorage;
    return instance;
}

QWebEngineProfile* BrowserStorage::profile(const WebBrowserSettings& settings) {
    const auto key = settings.privateCookieStorage ? Ks::HString() : folderName(settings.cacheHash);
    auto& profile = profiles()[key];
    if (profile)
        return profile.get();
    if (key.empty()) {
        profile = std::make_unique<QWebEngineProfile>();
        profile->setHttpCacheType(QWebEngineProfile::NoCache);
    } else {
        const auto folder = Ks::PathInfo::userDataDirectoryLocal() / "web";
        profile = makeProfile(QString::fromStdString(key), QString::fromStdString(folder.string()));
        profile->setHttpCacheType(QWebEngineProfile::MemoryHttpCache);
        profile->setPersistentCookiesPolicy(QWebEngineProfile::AllowPersistentCookies);
    }
    restrictPages(*profile);
    if (profiles().size() == 1) {
        // Deleted by a post routine, since profiles must be destroyed before the web engine ends.
        qAddPostRoutine([] { profiles().clear(); });
    }
    return profile.get();
}

void BrowserStorage::clearAll() {
    for (const auto& [key, profile] : profiles()) {
        profile->cookieStore()->deleteAllCookies();
        // The private profile has no cache. After an attempt to clear it, pages could no longer load there.
        if (!profile->isOffTheRecord())
            profile->clearHttpCache();
        profile->clearAllVisitedLinks();
    }
}

}  // namespace Ku
