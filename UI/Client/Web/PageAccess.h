#pragma once

class QWebEngineProfile;

namespace Ku {

/// Limits what the pages of a profile can reach. They read only the files of the program, of installed
/// components and of allow-listed pages, and cached pictures. The cookie with the service's key goes to the
/// service alone.
void restrictPages(QWebEngineProfile& profile);

}  // namespace Ku
