#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Service/Records.h"

namespace Ks {
class Document;
}

/// Takes the saves that a design's project has refused along when the user saves the design elsewhere.
namespace Ks::CloudService {

/// Returns the saves of the file that will be discarded as soon as the design is saved elsewhere, in their
/// order. Empty if none of them was refused. Must be called on the user-interface thread.
std::vector<QueueItem> refusedSaves(const std::filesystem::path& file);

/// A design that was saved elsewhere, and the version of it that somebody looks for.
struct MovedDesign {
    CloudFile file;
    int number = 1;

    HString versionUrn() const { return Store::versionId(file.lineageUrn, number); }
};
/// These designs by the ids of the refused saves, which are their first versions, and by their former
/// lineages.
using MovedDesigns = std::map<HString, MovedDesign>;
/// Can be used on any thread, like the functions below.
MovedDesigns movedDesigns();

/// The team of a design, or of the folder that it will be in when its first save arrives; empty if they don't
/// exist.
HString teamOf(const HString& lineageUrn, const HString& folderUrn = {});
/// The team of a cached design, or the one that it had before its project was deleted.
HString teamOf(const CloudFile& file);
/// Whether an assembly in `team` can refer to `moved` in place of its component, from which that was made.
/// Into another team it follows only a component that is left in none, since its other members could not open
/// the design. An unknown team is empty.
bool mayFollow(const HString& team, const HString& component, const CloudFile& moved);
/// Returns the design to which an assembly in `team` refers in place of its component; null if there is none.
/// `id` is the refused save or the component's lineage.
const MovedDesign* findFollowed(const MovedDesigns& moved, const HString& id, const HString& team,
                                const HString& component);

/// Whether the project has refused the design in `file`, and no version there has the part number of
/// `design`. Then the user has entered it for the refused saves, or the design has never arrived. When it is
/// saved elsewhere, it keeps this number unless he chooses another one. Must be called on the user-interface
/// thread.
bool keepsPartNumber(const Document& design, const std::filesystem::path& file);

/// Puts these saves into the upload queue as versions of the new item `design`, which is open and has its
/// file there. Each keeps its own content, description and name. `areAll` says that no later version follows.
/// The file then contains the last one. `partNumber` is for that one, and for those that have a number of the
/// former item's versions. If it is empty, each keeps its own. Must be called on the user-interface thread.
Status storeElsewhere(const std::vector<QueueItem>& saves, Document& design, const IString& partNumber,
                      bool areAll);
/// Takes these versions out of the queue again, since the design could not be saved there. Those that have
/// arrived stay.
void withdraw(const std::filesystem::path& file);

}  // namespace Ks::CloudService
