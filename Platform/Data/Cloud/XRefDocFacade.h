#pragma once

#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/Records.h"

namespace Ks::Comp {

/// A design of a project as one that refers to it sees it: its versions, and which of them is used.
class XRefDocFacade {
public:
    /// A version, or the milestone that marks one.
    struct xRefDocVersionData {
        enum MilestoneKind { none = 0, milestone = 1, revision = 2 };
        int versionNumber = 0;
        HString versionUrn;
        /// Of the milestone.
        IString name;
        IString description;
        IString authorName;
        Store::Time createdTime = 0;
        MilestoneKind milestoneKind = none;
    };

    struct Page {
        std::vector<xRefDocVersionData> records;
        bool hasNext = false;
        /// Where the next page begins.
        int offset = 0;
    };

    /// For an inserted or derived design of a project; null for other objects.
    static std::shared_ptr<XRefDocFacade> of(const Entity* object);
    XRefDocFacade(Document* holder, const LinkInfo& link);

    const HString& getLineageUri() const { return lineage_; }
    /// -1 when it is not known.
    int getxRefDocCurrentVersion() const;
    /// A file of another program is translated anew whichever version is chosen, also the present one.
    bool isUpdatedAnyway() const;

    /// `pageSize` versions, the newest first, each behind its milestone; or as many milestones. From any
    /// thread.
    Status getxRefDocVersionsData(bool milestonesOnly, int pageSize, int offset, Page& page) const;
    void changeToVersion(int versionNumber, Status& status) const;

private:
    std::shared_ptr<LinkInfo> link() const;

    const PassiveRef<Document> holder_;
    const IString linkName_;
    const HString lineage_;
};

}  // namespace Ks::Comp
