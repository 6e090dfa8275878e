#pragma once

#include "Platform/Base/Files.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <list>

namespace Ks::Store {

/// A new version with all that comes of it. For a configured design that is a member for each row of its
/// table: an ordinary design, in the hidden folder `configurationFolderId`.
class DesignVersion {
public:
    /// `converts` is the standard design that becomes the first row's member. It keeps its lineage, so that
    /// designs and drawings that refer to it now refer to that row. `lineages` are those that new members of
    /// these rows must get, since other designs name them already.
    explicit DesignVersion(NewVersion version, HString converts = {},
                           std::map<HString, HString> lineages = {})
        : version_(std::move(version)), converts_(std::move(converts)), lineages_(std::move(lineages)) {}

    /// Writes the members' files. It takes time, so it comes before any transaction.
    Status prepare();
    /// Has the service take in the files. Whoever stores several versions together does it for all of them
    /// before.
    Status takeFiles(const HString& folderId);
    /// Stores all of it or nothing.
    Status store(const HString& folderId, Version& created);

private:
    Status storeWithMembers(Version& created);
    /// Whether the design to convert has become a configuration of another design meanwhile.
    bool isOvertaken() const;

    NewVersion version_;
    HString converts_;
    std::map<HString, HString> lineages_;
    std::vector<NewVersion> members_;
    std::list<TemporaryFile> files_;
};

/// The members of a configured design, by the keys of their rows, which copies of the design share.
std::map<HString, Item> configurationsOf(const HString& designId);
/// The configured design whose members lie in a folder; empty for any other folder.
HString configuredDesignOf(const HString& folderId);

}  // namespace Ks::Store
