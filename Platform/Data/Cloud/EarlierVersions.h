#pragma once

#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/Records.h"

#include <set>

/// The cache keeps one working copy of a design, which saves go to, and beside it read-only copies of earlier
/// versions and of what earlier versions of other designs show. On the user-interface thread.
namespace Ks::EarlierVersions {

/// What the cache knows of an open design, as the version that the document shows: a colleague's newer one
/// may have come into the cache since. Null for a design that isn't there.
std::unique_ptr<CloudService::CloudFile> openVersion(const Document& document);
/// Whether the document is a read-only copy of a version that has later ones.
bool isEarlierVersion(const Document& document);
/// What its design is called now: the name of an earlier version ends in a number.
IString designName(const Document& document);
/// Whether the file lies beside the working copy of its design. From any thread.
bool isBesideWorkingCopy(const std::filesystem::path& path);
/// The file to show a cached version from. The working copy changes with every save and download, so a
/// version in it that has later ones gets a copy of its own, and the newest one on request. Empty when that
/// can't be written.
std::filesystem::path apartFromWorkingCopy(const std::filesystem::path& cached, bool evenNewest = false);

/// An error while the design's working copy is open beside this version, with changes that would be lost, or
/// when a component of this version has come to contain the design.
Status checkCanBecomeLatest(Document& document);
/// Runs `save` with the document in the place of the working copy, and closes that if it is open. After a
/// failure the document is the earlier version again.
bool saveAsLatest(Document& document, Status& status, const std::function<bool()>& save);

/// Whether the link stays at the version that the user chose. Others follow the newest one.
bool isPinned(const LinkInfo& link);
/// Has the link stay at this version.
void pin(LinkInfo& link, const HString& versionUrn);
/// Has it follow the newest version again, with the version that it named before.
void unpin(LinkInfo& link, const IString& formerVersionUrn);
/// The earlier versions of components that an earlier version of a design shows, a copy of it goes on
/// showing.
void pinEarlierComponents(const Document& copy);
/// Once that copy is saved, it follows its other components.
void followNewestComponents(Document& copy);
/// When an earlier version was saved; 0 for the newest one. From any thread.
Store::Time momentOf(const HString& versionUrn);
/// The version of a component, or its lineage for the newest one, that a stored design shows through this
/// link. An earlier version shows its components as they were at its moment, and they theirs: `moment` is
/// then that for what lies below. From any thread.
HString shownVersion(const LinkInfo& link, Store::Time& moment);
/// Where an earlier version finds its components as they were then; offline, as far as they are on this
/// computer. Null for the newest one.
std::shared_ptr<RelationshipGraph> componentsOfThen(const HString& versionUrn);
/// Opens a version for the designs that show it. Null, with the reason, when exactly this one can't be had.
Document* openForReference(const HString& versionUrn, Status& status);
/// Others may have saved components since they were opened here. Everybody who shows one shows its newest
/// version then, but for those lineages and for what the user works on. Answers whether there were any.
bool renewComponents(Document& design, Status& status, std::set<IString> except = {});
/// The link that lets a design show another version of a component; null, with the reason, when that can't
/// be. The user can go on during the download.
std::shared_ptr<LinkInfo> linkTo(Document& holder, const LinkInfo& link, const HString& versionUrn,
                                 Status& status);
/// Has a design show another version of a component, as one step of its history. Choosing the newest one
/// makes it follow again.
Status show(Document& holder, const LinkInfo& link, const HString& versionUrn);

}  // namespace Ks::EarlierVersions
