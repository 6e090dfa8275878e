#pragma once

#include <QtCore/QUrl>

#include <functional>

namespace Ks {

/// A web site that the program shows by itself. While the object lives, `OS::platformShellOpen` hands it the
/// addresses of its host, on the user-interface thread, and no browser is started.
class LocalSite {
public:
    using Show = std::function<void(const QUrl&)>;

    LocalSite(QString host, Show show);
    ~LocalSite();
    LocalSite(const LocalSite&) = delete;
    LocalSite& operator=(const LocalSite&) = delete;

    /// Returns false for the address of another site.
    static bool show(const QUrl& address);

private:
    const QString host_;
};

}  // namespace Ks
