#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/Records.h"

namespace Ks {
class Document;
}

/// Handles changes that were made to a design elsewhere while a save of it waited for its upload.
namespace Ks::CloudService {

/// Versions that a save replaces as the latest one without containing them.
struct PassedVersions {
    /// The number of the newest one; 0 if there are none.
    int newest = 0;
    /// Whether the user has saved all of them himself, on another computer.
    bool areOwn = true;
};
/// Looks for them between `base`, the version that the save is based on, and `end`. `base` is 0 if the design
/// had no version yet, or if its project has lost all that the save is based on.
PassedVersions passedVersions(const QueueItem& save, const HString& lineageUrn, int base,
                              int end = std::numeric_limits<int>::max());

/// Notes in the data of a new save what it was made from: `version`, and the earlier saves that still wait
/// for their upload. This never changes, whatever becomes of those saves and of the cached file.
void describeBase(const JSONRef& data, const std::vector<QueueItem>& waiting, int version);
/// Returns the newest version that the save contains, 0 if there is none. `cached` is the one that the cache
/// names. That counts for a save without the data above, and if it is older, since the project has lost the
/// newer ones.
int baseOf(const QueueItem& save, int cached);

/// Whether the save contains changes of the user that have not arrived yet. Otherwise he has changed only
/// components, and the design was saved along, so that its links lead to their new versions.
bool hasChanges(const QueueItem& save);
/// Whether a design that was only saved along has been changed, converted or deleted elsewhere meanwhile.
/// Then its save is dropped, since it has nothing that the project lacks. `base` is the version that it is
/// based on.
bool isNeedless(const QueueItem& save, int base);

/// Whether the project has refused the design, and its save can be dropped. Nobody has to wait or to be asked
/// for a design that has no changes of its own, unless it shows components that have not arrived either.
bool isNeedless(const QueueItem& save, int base, const Status& refusal);

/// Called before a needless save leaves the queue. Assemblies that were saved together with it then show the
/// version that it was made from, `base`, which differs from it only in its links.
void replaceByBase(const QueueItem& save, int base);

/// For `Store.Colleague convert`: converts a stored standard design to a configured design. The standard
/// design becomes its first configuration.
Status convertToConfiguredDesign(const Store::Item& item);
/// Returns the user who has converted the design of this save to a configuration; empty when it wasn't
/// converted.
IString converterOf(const QueueItem& save);
/// Changes a save so that it creates a new design in the folder where the old one was, since a configuration
/// can't be saved. All saves of the same design and user get the same new design, even after a restart.
QueueItem asSeparateCopy(QueueItem save);
/// Called for the upload of such a separate copy. Gives the design an identity of its own, and a part number
/// if it still has one of the original. Writes it to `file`. If that fails, the version keeps its content
/// unchanged, so that the user's changes are not lost.
void makeOwnDesign(Store::NewVersion& version, const HString& original, const std::filesystem::path& file);
/// The names of stored designs that lead to a converted design instead of the separate copy with the user's
/// changes, and don't get the copy with a save that still waits.
struct DesignsWithoutCopy {
    std::set<IString> assemblies;
    /// Drawings and derived designs. They keep their source, so they never show the copy.
    std::set<IString> madeFromOriginal;
};
DesignsWithoutCopy designsWithoutCopy(const HString& original);
/// The designs in other teams that have the changes to components with which an assembly was saved, each with
/// the name of its team. The assembly doesn't refer to them.
std::set<IString> changesInOtherTeams(const QueueItem& save);
/// Called when an assembly is opened whose save still waits, or recovered as it was before the upload of its
/// last save has led links elsewhere. If a colleague has converted a component, and the user's changes to it
/// have already arrived as a separate copy, the assembly shows this copy. Returns whether links were changed,
/// which have to be resolved then.
bool followSeparateCopies(Document& opened);
/// Whether an open design shows this version, although its URL may still name the one before its last upload.
/// The version of an assembly may differ in the links that the upload has led to separate copies. Then the
/// assembly must show these copies already.
bool showsVersion(const Document& open, const HString& versionUrn);
/// Whether an open assembly lacks nothing of its newest version but the links that the upload has led to
/// separate copies. The next save leads them there again, so it takes the place of no other work.
bool lacksOnlyLinks(const Document& open);
/// Whether an open design has everything that its newest version has, except perhaps such links.
bool hasNewestWork(const Document& open);
/// Whether the version is one of these saves in the queue. Shortly before its end, an upload has already
/// brought the version, but the open document doesn't know its number yet.
bool isArriving(const HString& versionUrn, const std::vector<QueueItem>& saves);
/// Sets the new version in the open document of a cached file whose save has arrived.
void followArrival(const std::filesystem::path& file);
/// Makes an assembly refer to the separate copies that its components have become after they were saved
/// together with it, and to the designs as which the user has saved them elsewhere. Writes it to `file`.
/// Returns false if nothing has changed.
bool followSeparateCopies(Store::NewVersion& version, const std::filesystem::path& file);

}  // namespace Ks::CloudService
