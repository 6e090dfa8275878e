#pragma once

#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/Records.h"

namespace Ks::Comp {

/// The versions of a referenced design, and the version that the referring design uses.
class XRefDocFacade {
public:
    /// A version or a milestone.
    struct xRefDocVersionData {
        enum MilestoneKind { none = 0, milestone = 1, revision = 2 };
        int versionNumber = 0;
        HString versionUrn;
        /// The name of the milestone; empty for a version.
        IString name;
        IString description;
        IString authorName;
        Store::Time createdTime = 0;
        MilestoneKind milestoneKind = none;
    };

    struct Page {
        std::vector<xRefDocVersionData> records;
        bool hasNext = false;
        /// The offset of the next page.
        int offset = 0;
    };

    /// Returns null if the object isn't an inserted or derived design of a project.
    static std::shared_ptr<XRefDocFacade> of(const Entity* object);
    XRefDocFacade(Document* holder, const LinkInfo& link);

    const HString& getLineageUri() const { return lineage_; }
    /// Returns -1 when the version is unknown, or when the design shows it only until it is opened again.
    int getxRefDocCurrentVersion() const;
    /// Whether changing the version always updates the design, even if the present version is chosen. This
    /// applies to files of other programs, which are converted again.
    bool isUpdatedAnyway() const;

    /// Returns up to `pageSize` versions, beginning with the newest. A version with a name has two records:
    /// one for the milestone, then one for the version. With `milestonesOnly` there are only milestones. Can
    /// be called on any thread.
    Status getxRefDocVersionsData(bool milestonesOnly, int pageSize, int offset, Page& page) const;
    void changeToVersion(int versionNumber, Status& status) const;

private:
    std::shared_ptr<LinkInfo> link() const;

    const PassiveRef<Document> holder_;
    const IString linkName_;
    const HString lineage_;
};

}  // namespace Ks::Comp
