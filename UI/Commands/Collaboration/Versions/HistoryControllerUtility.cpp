#include "UI/Commands/Collaboration/Versions/HistoryControllerUtility.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Documents/DocumentMgr.h"

namespace Ku::Commands {

Ks::HString HistoryControllerUtility::getCurrentVersionState(const Ks::Document* document,
                                                             bool isGrandXrefDocument, bool isDirty,
                                                             const Ks::HString& subType) {
    if (subType == Ks::CloudFileUtility::ConfigurationSubType && !isGrandXrefDocument)
        return {};
    if (subType == Ks::CloudFileUtility::ConfiguredDesignSubType)
        return "CV_UNSUPPORTED";
    if (!Ks::DocumentMgr::get()->isValid(document))
        return {};
    if (document->isReadOnly() || isGrandXrefDocument)
        return "CV_UNSUPPORTED";
    if (!document->isCloud() || isDirty)
        return "CV_NEEDSAVE";
    if (Ks::CloudService::CloudFileStore::get()->isDocumentUploading(Ks::toPath(document->path())))
        return "CV_UPLOADING";
    return document->isCloudTipVersion() ? "" : "CV_HISTORICAL";
}

}  // namespace Ku::Commands
