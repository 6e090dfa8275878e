#include "UI/Client/Web/PageAccess.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Data/Service/ServiceServer.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"

#include <QtWebEngineCore/QWebEngineCookieStore>
#include <QtWebEngineCore/QWebEngineProfile>
#include <QtWebEngineCore/QWebEngineUrlRequestInterceptor>

namespace Ku {

namespace {

using Request = QWebEngineUrlRequestInfo;

bool isCachedPicture(const QUrl& url) {
    static const QStringList pictures{"png", "jpg", "jpeg", "svg"};
    // Resolves links and "..", which must not lead out of the folders.
    const QFileInfo file(QFileInfo(url.toLocalFile()).canonicalFilePath());
    const auto isIn = [&file](const QDir& folder) {
        return folder.exists() && file.filePath().startsWith(folder.canonicalPath() + '/');
    };
    return pictures.contains(file.suffix(), Qt::CaseInsensitive) &&
           (isIn(Ks::PathInfo::cloudCacheDirectory()) ||
            isIn(Ks::PathInfo::userDataDirectory() / "Renderings"));
}

bool mayRead(const Request& request) {
    const QUrl url = request.requestUrl();
    const bool loadedByProgram = request.resourceType() == Request::ResourceTypeMainFrame &&
                                 request.navigationType() == Request::NavigationTypeTyped;
    // The cache contains files of other people. Pages may show them as pictures, but not run them.
    return loadedByProgram || FrameworkJavaScriptHandler::get()->isAllowed(url) ||
           (request.resourceType() == Request::ResourceTypeImage && isCachedPicture(url));
}

class FileGuard : public QWebEngineUrlRequestInterceptor {
public:
    using QWebEngineUrlRequestInterceptor::QWebEngineUrlRequestInterceptor;

    void interceptRequest(Request& request) override {
        if (!request.requestUrl().isLocalFile() || mayRead(request))
            return;
        request.block(true);
        Ks::appLog(Ks::LogType::warning, "A page may not read " + request.requestUrl().path().toStdString());
    }
};

/// On this machine, only the service gets cookies. Browsers send the cookies of a host to all its ports, and
/// any user of the machine can open a port.
bool mayUseCookies(const QWebEngineCookieStore::FilterRequest& request) {
    return request.origin.host() != "127.0.0.1" ||
           !Ks::ServiceServer::get()->authorization(request.origin.toEncoded().toStdString()).empty();
}

}  // namespace

void restrictPages(QWebEngineProfile& profile) {
    profile.setUrlRequestInterceptor(new FileGuard(&profile));
    profile.cookieStore()->setCookieFilter(mayUseCookies);
}

}  // namespace Ku
