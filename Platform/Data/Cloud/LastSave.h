#pragma once

#include "Platform/Data/Cloud/RefusedSaves.h"

#include <set>

namespace Ks {
class Document;
}

namespace Ks::CloudService {

/// Where the last save of a design is. Whoever needs the user's newest work in its project asks here, and
/// not the upload queue, the marks beside cached files or the job list.
struct LastSave {
    enum Place {
        /// The newest version in the project is this save or a later one.
        inProject,
        /// It waits for its upload or is being uploaded. Offline it waits until the user is online again.
        onItsWay,
        /// It is only on this computer, since the project has refused it.
        refused,
        /// It is only on this computer. Its upload was cancelled, or the program was killed before it.
        notSent
    };
    Place place = inProject;
    /// The newest version in the project; empty if there is none.
    HString versionUrn;

    bool isInProject() const { return place == inProject; }
    /// Tells the user where the save is, and what helps. Empty if it is in the project.
    IString reason() const;
};

/// The key of a cached design that was saved elsewhere because its project has refused it. Has the ids of the
/// refused saves, which the design contains.
constexpr const char* movedSaves = "movedSaves";
/// The key of such a design that was refused there before it had arrived, and was saved elsewhere again. Has
/// the ids of the saves that were refused first, with the numbers of their versions.
constexpr const char* movedAgain = "movedAgain";
/// The key of such a design that has its former lineage.
constexpr const char* movedFrom = "movedFrom";

/// Changes to components that could only be saved elsewhere. An assembly that was saved with them shows them
/// when it is opened, but its project doesn't have that until it is saved again. Can be used on any thread.
class ChangesElsewhere {
public:
    bool isEmpty() const { return moved_.empty(); }
    bool isLackedBy(const HString& versionUrn) const;

private:
    const MovedDesigns moved_ = movedDesigns();
};

/// `urn` is the design or one of its versions. Can be called on any thread.
LastSave lastSaveOf(const HString& urn);
/// Returns the design with which this one is saved: for a configuration, its configured design, also while
/// the conversion waits for its upload. Can be called on any thread.
HString savedWith(const HString& lineage);
/// Waits up to ten seconds for a running upload before it answers. If the user cancels the wait, `status`
/// gets an error. Must be called on the user-interface thread.
LastSave awaitLastSave(const HString& urn, Status& status);
/// Why an upload has not ended yet: what the last attempt has met, or which colleague holds it back. Empty if
/// nothing has gone wrong.
IString troubleOf(const QueueItem& upload);
/// Whether the upload of a file will bring the design's next version, which no open design shows yet.
bool isRenewedByFile(const HString& lineage);
/// Waits up to ten seconds for each upload before whose end the design or one of its components can't be
/// shown in its newest state: that of a file, or of a save without changes that is older than the work of
/// others. A script would go on with the older state unnoticed, so it waits as long as they can arrive. If a
/// file doesn't arrive although the user is online, `status` gets an error then, unless the caller asks about
/// the design itself later. A replay goes on, as the user did.
void awaitNewerWork(const HString& urn, Status& status, bool isAskedLater = false);
/// Returns the open document of the design's working copy, which saves go to; null if it isn't open. Must be
/// called on the user-interface thread, like the following functions.
Document* openWorkingCopy(const HString& urn);
/// Returns where the last save of the design or of one of its components is, and what helps. It can also be a
/// recovery copy, if its project has lost it. Empty if all are in their projects, and show the changes with
/// which they were saved. A configuration is saved with its configured design.
IString missingSave(const HString& urn);
/// Returns which newest work on the design or its components isn't shown when the design is opened here,
/// since its project has lost it, and what helps. Empty if there is none, or if it is open.
IString lostWork(const HString& urn);
/// Waits up to ten seconds for each running upload that `missingSave` would report.
void awaitMissingSaves(const HString& urn, Status& status);
/// Returns why the project doesn't have all of the user's work on a design and its components: something is
/// unsaved, hasn't arrived, or became a separate copy. Empty if it has everything. Without `hiddenToo`, it
/// doesn't matter if the user has only hidden something, or activated another configuration.
IString whatProjectLacks(const HString& urn, bool hiddenToo = true);
/// Returns a component of the saved design, at any depth, that is in the trash or can't be had for another
/// reason. Empty if there is none.
HString missingComponent(const HString& lineage);

}  // namespace Ks::CloudService
