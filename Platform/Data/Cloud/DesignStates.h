#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"
#include "Platform/Data/Cloud/MissingXRef.h"

#include <bitset>
#include <set>

namespace Ks {

class Document;
class LinkInfo;
namespace Comp {
class ComponentInstance;
}

/// The conditions that restrict the use of a design. Several can apply at once; the user is told the most
/// serious one.
class DesignState {
public:
    /// Ordered by seriousness: first the conditions that make a design unavailable, then those that prevent
    /// saving, then the others.
    enum Condition {
        unknown,
        deleted,
        deletedProject,
        deletedFolder,
        archivedProject,
        inTrashedFolder,
        inTrash,
        noProjectAccess,
        noFolderAccess,
        notHere,
        notLoaded,
        sample,
        deletedConfiguration,
        configuration,
        beingConverted,
        readOnlyTeam,
        onlyReadable,
        locked,
        reserved,
        markedReadOnly,
        newerVersion,
        waitingForUpload,
        onlyCached,
        fine
    };
    enum class Remedy { none, restore, requestAccess, getLatest, findReferences };

    DesignState() = default;
    explicit DesignState(Condition only) { set(only); }
    /// The state of a reference that is missing for this reason.
    explicit DesignState(const MissingXRefUtil::MissingLinkData& missing);

    bool has(Condition condition) const { return conditions_[condition]; }
    void set(Condition condition, bool value = true) { conditions_[condition] = value; }
    Condition main() const;

    /// Whether the design is unavailable for the user, even if there is a cached copy.
    bool isMissing() const { return main() < notLoaded; }
    /// Whether nobody can bring the design back.
    bool isDeleted() const { return main() >= deleted && main() <= deletedFolder; }
    bool isInTrash() const { return main() == inTrash || main() == inTrashedFolder; }
    /// Whether the user can open the design, but not save it in its place.
    bool isReadOnly() const { return main() > notLoaded && main() < newerVersion; }
    std::optional<MissingXRefUtil::MissingLinkData> whyMissing() const;

    /// Explains the condition and what the user can do. Empty when there is no condition.
    IString reason() const;
    /// Whether this remedy solves the problem.
    bool isHelpedBy(Remedy remedy) const;
    /// The name of the icon that marks the design in trees and tabs; empty when it has none.
    HString icon() const;

    /// Returns the name that users see for the design, whose own name is `own`. For a configuration, it also
    /// contains the name of the configured design, as in "Rack (Wide)".
    IString shownName(const IString& own) const;

    // The following names are those that the user has seen last if the design was deleted since, or if he may
    // no longer see it. They are empty if he has never seen it, or if it wasn't looked up yet.
    /// The result of `shownName` for the design's name in its project.
    IString name;
    /// For a configuration, the name and the lineage of its configured design.
    IString configuredDesign;
    HString configuredDesignUrn;
    /// The names of the project and the folder in which users find the design.
    IString project, folder;
    int latestVersion = 0;
    /// Whether geometry from the design may be newer than all of its versions, since the project has lost the
    /// one from which it was taken.
    bool isOfLostVersion = false;
    /// The name of the other user who has reserved the design.
    IString holder;
    /// Whether the user has the right to restore the design.
    bool mayRestore = true;

private:
    std::bitset<fine> conditions_;
};

/// Determines the states of designs for lists, tabs, trees, banners, notices and error messages. Changes are
/// reported by `DesignStateEvent`. Offline, the last known data of the service are used. Can be used on any
/// thread, except the functions for open documents.
class DesignStates {
public:
    static DesignStates* get();

    /// Returns the state immediately. If the service would be slow, this is the last known state, or no
    /// condition for a design that wasn't looked up before. `DesignStateEvent` then reports the answer.
    DesignState of(const HString& lineageUrn);
    DesignState of(const Document& open);
    /// The name that users see for an open design. That of an earlier version ends with its number.
    IString shownName(const Document& open);
    /// The name that users see for the design to which a link leads, whether it is loaded or not.
    IString shownName(const LinkInfo& link);
    /// The state of a component, drawing view or derived body, as the design with this link shows it.
    DesignState of(const LinkInfo& link);
    /// Returns the versions that a drawing view or derived component shows although there is newer work: of
    /// its source, and of the components of that at any depth. A save that waits for its upload counts.
    /// Leaves out designs that aren't available, unless `evenMissing` is set. To find out what an open design
    /// shows, ask `NewerWork`.
    std::vector<HString> overtakenVersions(const LinkInfo& link, bool evenMissing = false);
    /// The state of the design that an instance shows. A component that isn't linked has no conditions.
    DesignState of(const Comp::ComponentInstance& instance);
    /// The lineages of the designs on which that state depends.
    static std::vector<HString> lineagesOf(const Comp::ComponentInstance& instance);
    /// Like `of`, but returns the present state even if the service is slow. On a thread with a
    /// `LocalServiceActor`, which does the service's own work, the same as `inService`.
    DesignState ask(const HString& lineageUrn);
    /// For the service's own work, such as showing a public link: the state for the user of the thread's
    /// `LocalServiceActor`. Leaves out what only this computer knows, such as cached copies.
    static DesignState inService(const HString& lineageUrn);
    /// Returns the conditions that apply to all designs in a folder.
    static DesignState ofPlace(const HString& projectId, const HString& folderId);
    static bool isReservedByOther(const HString& lineageUrn, IString& holder);
    /// Restores a design from the trash or an archived project, as `Store::restore` does. If the service
    /// doesn't know the design yet, because its upload is missing, restores the folder in which it was saved.
    static Status restore(const HString& lineageUrn);

private:
    DesignStates();
    struct Data;
    Data* const data_;
};

/// The states of these designs may have changed. An empty set means all designs.
class DesignStateEvent : public Event {
public:
    explicit DesignStateEvent(std::set<HString> lineages) : Event(after), lineages(std::move(lineages)) {}
    bool concerns(const HString& lineage) const { return lineages.empty() || lineages.contains(lineage); }
    const std::set<HString> lineages;
};

class DesignStateEventSite : public EventSite {
public:
    virtual void designStatesChanged(DesignStateEvent&) {}
};

class DesignStateEventSource : public EventSource<DesignStateEventSite> {
public:
    static DesignStateEventSource* get();
    void fireDesignStatesChanged(DesignStateEvent& event) {
        fire(&DesignStateEventSite::designStatesChanged, event);
    }
};

}  // namespace Ks
