#pragma once

#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Links.h"

namespace Ks {

/// While it lives, references of a recovered design lead to the recovery copies that were made with it.
class CrashRecoveryLinkResolver : public LinkResolverBase {
public:
    explicit CrashRecoveryLinkResolver(const IString& contextFolder);

    bool onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) override;

    /// Call it only once the design is open: should that fail, its references close again and their copies
    /// stay. Their changes were made inside `design`, and go when it is closed without saving.
    void takeAllOver(Document* design) const;

private:
    const std::map<IString, AutoSavedFileInfo> copies_;
    std::vector<std::pair<StrongRef<Document>, AutoSavedFileInfo>> opened_;
};

/// A recovery copy takes the place of its file: the next save goes there. `original` is empty without one.
void takeOver(Document* document, const AutoSavedFileInfo& copy, const IString& original);

}  // namespace Ks
