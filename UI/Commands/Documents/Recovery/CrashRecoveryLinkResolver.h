#pragma once

#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Links.h"

namespace Ks {

/// While this object exists, the links of a recovered design lead to the recovery copies of its components,
/// which were made together with its own copy. `copies` has all of them, by the paths of their files.
class CrashRecoveryLinkResolver : public LinkResolverBase {
public:
    using Copies = std::map<IString, AutoSavedFileInfo>;
    explicit CrashRecoveryLinkResolver(Copies copies);

    bool onGetFullPath(const std::shared_ptr<LinkInfo>& link, IString& path) override;

    /// Makes the opened copies of components replace their original files. Call this only after `design` was
    /// opened. If `design` can't be opened, the components are closed again and their copies are kept. The
    /// recovered changes of the components belong to `design`, and are discarded when it is closed without
    /// saving.
    void takeAllOver(Document* design) const;

private:
    const Copies copies_;
    /// The copies as they are stored, which also name original files that are missing now.
    const Copies stored_;
    std::vector<std::pair<StrongRef<Document>, AutoSavedFileInfo>> opened_;
};

/// Makes the document replace the original file of the copy, so that the next save writes there. `original`
/// is the path of that file now, while `copy.oriSourceFile` is its path when the copy was made. It is empty
/// if there is no such file.
void takeOver(Document* document, const AutoSavedFileInfo& copy, const IString& original);

}  // namespace Ks
