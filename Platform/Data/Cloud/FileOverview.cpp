/*
 * Finds a file by its lineage and opens its web address; for an unknown file, `BaseAuth` isn't
 * asked at all.
 */
#include "Platform/Data/Cloud/FileOverview.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ks::CloudBrowser {

bool Utilities::openFileOverview(const HString& lineage) {
    const auto file = Browser::get()->getFileById(lineage);
    return file && BaseAuth::globalInstance()->openOnWeb(ToIString(file->webUrl()));
}

}  // namespace Ks::CloudBrowser
