#pragma once

#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/Records.h"

namespace Ks {

/// One version of a design as its project holds it. As in the window, the newest version shows the newest
/// components, unless the user chose others, and an earlier one shows those that it was saved with. None of
/// them is opened, so it may be read on any thread, whatever version the user works on. A file of another
/// program is translated.
class StoredDesign {
public:
    /// By version, or by lineage for the newest one. Errors with the code "INCOMPLETE" are about a component,
    /// those with "UNKNOWN_FORMAT" about a file that can't be translated.
    Status load(const HString& urn);

    const Document& document() const { return *document_; }
    const IString& name() const { return name_; }
    bool isForeign() const { return isForeign_; }
    /// A new link to this very version.
    std::shared_ptr<LinkInfo> link(int linkType) const;

private:
    /// The moment belongs to the earlier version above it, if there is one.
    Document* loadComponent(const HString& urn, Store::Time moment, Status& status);

    HString lineage_, version_;
    IString name_;
    bool isForeign_ = false;
    StrongRef<Document> document_;
    /// By version and moment: below an earlier version, a component can show other components than elsewhere.
    std::map<std::pair<HString, Store::Time>, StrongRef<Document>> documents_;
};

}  // namespace Ks
