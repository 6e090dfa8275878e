#pragma once

#include "Platform/Base/Files.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <list>

namespace Ks::Store {

/// A new version of a design with everything that is stored with it. For a configured design, each row of its
/// table gets a member: an ordinary design in the hidden folder `configurationFolderId`.
class DesignVersion {
public:
    /// `converts` is the standard design that becomes the member of the first row. It keeps its lineage, so
    /// that designs and drawings that refer to it now refer to that row. `lineages` has the lineages that new
    /// members get, by the keys of their rows, since other designs in an archive, a copy or a project that
    /// has lost the members refer to them already.
    explicit DesignVersion(NewVersion version, HString converts = {},
                           std::map<HString, HString> lineages = {})
        : version_(std::move(version)), converts_(std::move(converts)), lineages_(std::move(lineages)) {}
    /// `files` are the temporary files of the version. They are deleted as soon as the store has them.
    DesignVersion(NewVersion version, std::list<TemporaryFile> files, std::map<HString, HString> lineages)
        : version_(std::move(version)), lineages_(std::move(lineages)), files_(std::move(files)) {}

    /// Writes the files of the members. This takes time, so call it before any transaction.
    Status prepare();
    /// Copies the files into the store. When several versions are stored in one transaction, call it for all
    /// of them before that.
    Status takeFiles(const HString& folderId);
    /// Does this for several versions at once, since most of the time goes into waiting for the disk. Returns
    /// the first error. After that, or when the user cancels, no further files are taken.
    static Status takeFiles(std::list<DesignVersion>& versions, const HString& folderId);
    /// Stores everything or nothing.
    Status store(const HString& folderId, Version& created);

private:
    Status storeWithMembers(Version& created);
    /// Whether the standard design has meanwhile become a member of another configured design.
    bool isOvertaken() const;

    NewVersion version_;
    HString converts_;
    std::map<HString, HString> lineages_;
    std::vector<NewVersion> members_;
    std::list<TemporaryFile> files_;
};

/// The members of a configured design, by the keys of their rows. Copies of a design have the same keys.
std::map<HString, Item> configurationsOf(const HString& designId);
/// The versions of the members that were stored with this version of a configured design, by the keys of
/// their rows. Some of these rows may have left the table since.
std::map<HString, Version> configurationsIn(const HString& designVersionUrn);
/// Returns the version of the member that a configured design shows, which is that of its active row. For any
/// other design, returns `urn`. This is a version, or a lineage for the newest one.
HString shownConfiguration(const HString& urn);
/// Returns the version of the configured design with which this version of a member was stored. Empty for any
/// other design, and for a version from before the member's design was converted.
HString configuredVersionOf(const HString& memberVersionUrn);
/// The id of the configured design whose members are in a folder. Empty for any other folder, and when the
/// design doesn't exist or is in the trash.
HString configuredDesignOf(const HString& folderId);

}  // namespace Ks::Store
