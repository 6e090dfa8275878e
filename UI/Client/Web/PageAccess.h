#pragma once

class QWebEngineProfile;

namespace Ku {

/// Limits what the pages of a profile can access. Of the files on this computer, they can only read cached
/// pictures, renderings, and the files of the program, of installed components and of the pages on the list
/// of `FrameworkJavaScriptHandler`. The cookie with the service's key is only sent to the service.
void restrictPages(QWebEngineProfile& profile);

}  // namespace Ku
