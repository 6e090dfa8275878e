#include "Platform/Data/Cloud/FileOverview.h"

#include "Platform/Base/OS.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ks::CloudBrowser {

bool Utilities::openFileOverview(const HString& lineage) {
    const auto file = Browser::get()->getFileById(lineage);
    const HString address = file ? file->webUrl() : HString();
    IString signedAddress;
    return !address.empty() && BaseAuth::globalInstance()->signUrl(ToIString(address), signedAddress) &&
           OS::platformShellOpen(signedAddress);
}

}  // namespace Ks::CloudBrowser
