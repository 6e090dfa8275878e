#pragma once

#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/Composition.h"

namespace Ks {

/// One stored version of a design with its components. The newest version has the newest components, except
/// where the user has chosen others. An earlier version has the components with which it was saved. No
/// documents are opened for this, so it can be used on any thread, independently of open versions. A file of
/// another program is converted.
class StoredDesign {
public:
    /// `urn` is a version, or a lineage for the newest version. An error has the code "INCOMPLETE" if a
    /// component is missing or can't be read, and "UNKNOWN_FORMAT" if there is no translator for the file.
    /// `shown` are the components that an open design shows, if the newest version is wanted as it is there.
    Status load(const HString& urn, const Store::Composition& shown = {});

    const Document& document() const { return *document_; }
    const IString& name() const { return name_; }
    bool isForeign() const { return isForeign_; }
    /// Creates a link to exactly this version.
    std::shared_ptr<LinkInfo> link(int linkType) const;

private:
    Document* loadComponent(const HString& urn, const Store::Composition& composition, Status& status);

    HString lineage_, version_;
    IString name_;
    bool isForeign_ = false;
    StrongRef<Document> document_;
    /// The components that the link follows: the newest ones, or those that an open design shows. Newer
    /// versions of them make it out of date.
    Store::Composition followed_;
    /// By version and composition: below an earlier version, a component can show other components than
    /// elsewhere.
    std::map<std::pair<HString, Store::Composition>, StrongRef<Document>> documents_;
};

}  // namespace Ks
