#pragma once

#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/Composition.h"

#include <set>

/// The cache has one working copy of each design, which saves go to. In addition it has read-only copies of
/// earlier versions and of components that earlier versions of other designs show. Functions that don't say
/// "any thread" are only called on the user-interface thread.
namespace Ks::EarlierVersions {

/// Returns the cached record of an open design, with the version that the document shows. The cache may
/// already contain a newer version by another user. Null for a design that isn't in the cache.
std::unique_ptr<CloudService::CloudFile> openVersion(const Document& document);
/// The same for a file whose document was opened with the version `url` and the content `base`.
std::unique_ptr<CloudService::CloudFile> openVersion(const IString& path, const IString& url,
                                                     const HString& base);
/// Returns the number of the design's newest version, and 0 for an unknown design. On the user-interface
/// thread, versions that others have saved since the program went offline don't count. Can be called on any
/// thread.
int newestVersion(const HString& lineageUrn);
/// Whether the user's newest work on a design is later than this version: there is a newer one, a last save
/// that isn't in the project, an open working copy with unsaved changes, or a component that is newer than
/// the one with which this version was saved. Changes to an older version aren't later work.
bool hasLaterWork(const HString& versionUrn);
/// Whether this is the newest version, and the user has unsaved changes to an older one. Then it is opened
/// read-only beside these changes, so that he can compare them.
bool isBesideOlderWork(const HString& versionUrn);
/// Whether the document is such a copy of the newest version, also after the changes were saved or dropped.
bool isForComparison(const Document& document);
/// Whether the cached file has a version for which `hasLaterWork` is true, but not the later work itself.
bool isEarlier(const CloudService::CloudFile& file);
/// Whether the document is a read-only copy of such a version.
bool isEarlierVersion(const Document& document);
/// Returns the present name of the design for users. The document name of an earlier version ends with its
/// number. Can be called on any thread for a document that isn't open.
IString designName(const Document& document);
/// Whether the open design is its newest version, or becomes it with an upload that still waits.
bool isLatest(const Document& document);
/// Whether the file is a separate copy and not the working copy of its design. Can be called on any thread.
bool isBesideWorkingCopy(const std::filesystem::path& path);
/// Whether somebody has saved a newer version since this working copy was opened.
bool isOutdated(const Document& document);
/// Whether the user works on the design: it has a tab, or there are unsaved changes in it or its components.
/// As long as he does, the newest version can't replace the open one.
bool isInWork(Document& document);
/// Returns the file from which a cached version can be shown. Saves and downloads change the working copy, so
/// an earlier version in it is copied to a separate file. With `versionUrn`, the working copy is always
/// replaced by a copy of that version, which may be the newest one. An assembly has a file for each
/// `composition` in which it is open, since an open file has one document; the one with which it was saved
/// needs none. Empty, with an error, when the copy can't be written. Can be called on any thread.
std::filesystem::path apartFromWorkingCopy(const std::filesystem::path& cached, Status& status,
                                           const HString& versionUrn = {},
                                           const Store::Composition& composition = {});
/// Returns the working copy of a cached design, which later downloads replace. If this computer has only
/// separate copies of the design, makes it from this one. Empty if it can't be written.
std::filesystem::path workingCopy(const std::filesystem::path& cached);

/// Returns an error if the design's working copy is another document with unsaved changes, or if a component
/// contains the design, in the version that the document shows or in the newest one.
Status checkCanBecomeLatest(Document& document);
/// Runs `save` after making the document the working copy of its design. If the former working copy is open,
/// it is closed. If `save` fails, the document becomes the earlier version again.
bool saveAsLatest(Document& document, Status& status, const std::function<bool()>& save);

/// What a stored design shows through a link, and why.
struct ShownDesign {
    enum Reason { newest, asSaved, chosen };
    Reason reason = newest;
    /// A version, or the lineage for the newest one.
    HString urn;
    /// Which components that design shows in its turn.
    Store::Composition below;
};
/// Says which design a link leads to in a stored design with this composition: the version that a user has
/// chosen or from which geometry was taken, the one with which the design was saved, or the newest. Can be
/// called on any thread, like the functions up to `unpin`.
ShownDesign shownThrough(const LinkInfo& link, const Store::Composition& composition);
/// Does this for everything that a stored version refers to. Can be called on any thread.
std::vector<std::pair<Store::Reference, ShownDesign>> shownBy(const HString& versionUrn,
                                                              const Store::Composition& composition);
/// Goes through everything that stored designs show, level by level, and calls `visit` once for each version
/// and composition. `visit` returns the version whose own components follow, or an empty text to leave them
/// out.
void visitShown(std::vector<ShownDesign> designs,
                const std::function<HString(const Store::Reference&, const ShownDesign&)>& visit);
/// Returns a stored version, followed by those of its components at all levels that have no chosen version.
std::vector<HString> followedFrom(const HString& versionUrn, const Store::Composition& composition);
/// Notes that a new version, which is stored without opening its design, shows the newest components. The
/// versions that its references name only hold for its own ones, not for those below them. `together` has the
/// numbers of the newest versions of designs that are stored together with it, by their lineages.
void showNewest(Store::NewVersion& version, const std::map<HString, int>& together = {});
/// Returns what the components of a version are when it is opened: those with which an earlier version was
/// saved, and the newest ones for the newest version.
Store::Composition compositionOf(const HString& versionUrn);
/// Returns the components that an open document shows now, and missing ones as they were saved with it; those
/// of a working copy are the newest.
Store::Composition compositionIn(const Document& document);
/// Whether there is a newer version of the design.
bool isEarlier(const HString& versionUrn);

/// Whether a version was saved with other components than the newest ones, apart from those for which the
/// user has chosen a version.
bool hasNewerComponents(const HString& versionUrn);
/// Whether an open design shows other components, newer or older, than those with which it was saved. Saving
/// it would make a version with them. In an earlier version, deleted components don't count, since everybody
/// sees others in their place.
bool showsOtherComponents(const Document& document);
/// Returns the versions of components with which an open design was saved, but in whose place it shows
/// others. For a component that wasn't there at that time, this is its lineage.
std::vector<HString> versionsNotShown(const Document& document);
/// Returns the newest versions of components in whose place an open design shows older copies, since they
/// can't be downloaded. Components that the user is working on or may not have any more don't count, nor do
/// those whose lineages are in `except`.
std::vector<HString> newerVersionsNotShown(Document& document, const std::set<IString>& except);
/// Returns the versions of components that a stored version would show, but that were deleted since, and the
/// lineages of those whose save with it hasn't arrived.
std::vector<HString> deletedComponents(const HString& versionUrn, const Store::Composition& composition);
/// Tells the user that others are shown in the place of these versions. Can be called on any thread.
void tellNotShown(const std::vector<HString>& versions);

/// Whether the link is fixed to one version. Other links to components follow the newest version.
bool isPinned(const LinkInfo& link);
/// Fixes the link to this version. Its own components are those of `shown`, or those with which it was saved.
void pin(LinkInfo& link, const HString& versionUrn, std::vector<HString> shown = {});
/// Makes the link follow the newest version again. `formerVersionUrn` is the link's `versionUrn` from before
/// `pin`.
void unpin(LinkInfo& link, const IString& formerVersionUrn);
/// Fixes the link to the component that an earlier version shows, unless that and its own components are the
/// newest.
void pinAsSaved(LinkInfo& link, const ShownDesign& shown);
/// Fixes the links of an earlier version, or of its copy, to the components that it shows, unless those and
/// their own components are the newest.
void pinEarlierComponents(const Document& document);
/// Has to be called after Save As has made a new design from an earlier version. Links that are not fixed
/// even after `pinEarlierComponents` show the newest version of their component, but in a read-only copy.
/// They get the working copy instead, so that they follow later versions.
void followNewestComponents(Document& copy);
/// Returns the newest version of the separate design that got the user's changes to an open component, since
/// somebody else had converted that. Empty if there is none.
HString separateCopyOf(const Document& component);
/// Has to be called after an open assembly got links to such separate designs. Its last save has them in the
/// project already, so the assembly lacks nothing of that version any more.
void followedSeparateCopies(Document& document);
/// Returns the versions of all components that follow their newest ones and that the design shows now, by
/// lineage. For a save that waits for its upload, this is the id of the upload.
std::map<HString, HString> shownNow(const Document& document);
/// Whether an open design shows this version, or a save that waits for its upload does.
bool isShownHere(const HString& versionUrn);
/// Returns the graph of a version with these components, or with those with which it was saved. Offline, the
/// graph only has components that are on this computer. Null if the version isn't available, and for the
/// newest components. `status` only reports that the user has cancelled, and then the graph is null too.
std::shared_ptr<RelationshipGraph> componentsOfThen(const HString& versionUrn,
                                                    const Store::Composition& composition, Status& status);
std::shared_ptr<RelationshipGraph> componentsOfThen(const HString& versionUrn, Status& status);
/// Opens a version as a component of other designs. Returns null, with an error, when exactly this version
/// isn't available, or when it would replace an older one that the user is working on.
Document* openForReference(const HString& versionUrn, Status& status);
/// The same for the version to which a link is fixed, with the components that it shows there.
Document* openPinned(const LinkInfo& link, Status& status);
/// Downloads the newest versions of the components from projects that a file of this computer shows. Designs
/// in projects are downloaded together with theirs. Returns an error if the user cancels.
Status fetchComponentsOf(const Document& file);
/// Downloads the newest versions of those components that other users have changed since they were opened.
/// Call this before you open these versions one after the other, so that they are downloaded together.
/// Returns false if the user cancels. If he closes the design, the remaining versions aren't downloaded.
bool fetchNewerComponents(Document& design);
/// Replaces open components by their newest versions, if other users have saved them since. All open designs
/// with these components show the new versions. Components whose lineages are in `except` stay, and so do
/// those for which `isInWork` is true, with an error. If the user cancels, the remaining ones stay too.
/// Returns whether there were newer versions.
bool renewComponents(Document& design, Status& status, std::set<IString> except = {});
/// Creates a link with which a design can show another version of a component, but doesn't add it. Returns
/// null, with an error, if that isn't possible, and without one if the user has meanwhile closed the design.
std::shared_ptr<LinkInfo> linkTo(Document& holder, const LinkInfo& link, const HString& versionUrn,
                                 Status& status);
/// Makes a design show another version of a component, as one step that can be undone. If this is the newest
/// version, the link follows the newest version again. If it did so before, this is an update, see
/// `StepOrder::end`.
Status show(Document& holder, const LinkInfo& link, const HString& versionUrn);

}  // namespace Ks::EarlierVersions
