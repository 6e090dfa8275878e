#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/MissingXRef.h"

#include <bitset>
#include <set>

namespace Ks {

class Document;
class LinkInfo;
namespace Comp {
class ComponentInstance;
}

/// What is up with a design. Several things can be; people are told the most serious one.
class DesignState {
public:
    /// The most serious first: what keeps people from having the design, then from saving it, then the rest.
    enum Condition {
        unknown,
        deleted,
        deletedProject,
        archivedProject,
        inTrashedFolder,
        inTrash,
        noProjectAccess,
        noFolderAccess,
        accessRequested,
        notHere,
        notLoaded,
        sample,
        configuration,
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
    /// Of a reference that is missing for this reason.
    explicit DesignState(const MissingXRefUtil::MissingLinkData& missing);

    bool has(Condition condition) const { return conditions_[condition]; }
    void set(Condition condition, bool value = true) { conditions_[condition] = value; }
    Condition main() const;

    /// Whether the user can't have it, though there may be a copy.
    bool isMissing() const { return main() < notLoaded; }
    bool isInTrash() const { return main() == inTrash || main() == inTrashedFolder; }
    /// Whether the user can have it, but not save it where it is.
    bool isReadOnly() const { return main() > notLoaded && main() < newerVersion; }
    std::optional<MissingXRefUtil::MissingLinkData> whyMissing() const;

    /// What happened, and what to do now. Empty when there is nothing to say.
    IString reason() const;
    /// Whether this is a way out.
    bool isHelpedBy(Remedy remedy) const;
    /// Names the picture that marks the design in trees and tabs; empty when it needs none.
    HString icon() const;

    /// As its project has it, if the user may know.
    IString name;
    int latestVersion = 0;
    /// Who has reserved it.
    IString holder;
    /// Whether the user has the right to bring it back.
    bool mayRestore = true;

private:
    std::bitset<fine> conditions_;
};

/// The one place that knows what is up with designs: lists, tabs, trees, banners, notices and refusals ask
/// here, and hear of changes by `DesignStateEvent`. Without a connection, everything is as the service said
/// last. From any thread, but for what is open.
class DesignStates {
public:
    static DesignStates* get();

    /// What is known now, at once. A service that takes its time is asked in the background.
    DesignState of(const HString& lineageUrn);
    DesignState of(const Document& open);
    /// Of a component, drawing view or derived body, as the design with the link shows it.
    DesignState of(const LinkInfo& link);
    /// Of what an instance shows, as far as that is a design of its own.
    DesignState of(const Comp::ComponentInstance& instance);
    /// The same after asking the service, for those who are about to refuse something.
    DesignState ask(const HString& lineageUrn);
    /// What holds for all designs in a folder.
    static DesignState ofPlace(const HString& projectId, const HString& folderId);
    static bool isReservedByOther(const HString& lineageUrn, IString& holder);

    /// Brings a design back, with the folder or project that went away with it.
    static Status restore(const HString& lineageUrn);

private:
    DesignStates();
    struct Data;
    Data* const data_;
};

/// The states of these designs may have changed; those of all designs when none is named.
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
