/*
 * Answers which open documents belong together, and from that which ones a save stores and which
 * changes are lost when a design is closed. The basis is a depth-first walk along the links that
 * lists components before the designs that show them. The save list keeps this order, so that a
 * changed component can pull in its holders one level after another. For a component opened as a
 * reference, the walk is also used in reverse, to find the design on a tab that it belongs to.
 * UnsavedWork combines both results for one document.
 */
#include "Platform/Data/Documents/DocumentQueries.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/ChangesOfUser.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Service/LocalService.h"

#include <unordered_set>

namespace Ks::Utility {

static IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("Platform", key, otherwise);
}

IString toStringUnsavableReason(UnsavableReason reason) {
    switch (reason) {
        case UnsavableReason::none:
            return {};
        case UnsavableReason::openedForReference:
            return text("OpenedForReference", "Opened as a reference only");
        case UnsavableReason::reserved:
            return text("ReservedByOther", "Reserved by someone else");
        case UnsavableReason::readOnly:
            return text("ReadOnly", "Read-only");
        case UnsavableReason::readOnlyChild:
            return text("ReadOnlyChild", "A read-only design is part of it");
    }
    // Reached only by a value that no case lists. Without a default case, compilers can warn when
    // a new reason is missing above.
    return {};
}

// Reserved is tested first, so that a design to which both tests apply gets the more exact reason.
// The reason readOnlyChild never comes from here; getSavableDocuments puts it in for components.
UnsavableReason isDocumentSavable(const Document* document) {
    if (document->isReadOnly(ROType::reserved))
        return UnsavableReason::reserved;
    if (document->isReadOnly())
        return UnsavableReason::readOnly;
    return UnsavableReason::none;
}

// A milestone needs a save of its own even if the design has no changes.
bool mustBeSaved(const Document& document) {
    return document.isDirty() || !document.milestone().empty();
}

bool isSavedWithComponents(const Document& document) {
    return isDocumentSavable(&document) == UnsavableReason::none && !document.isOvertaken();
}

/// Whether a design must be saved too, so that its links lead to the new versions of changed components.
static bool isSavedAlong(const Document* holder, const std::vector<Document*>& changed) {
    const auto refersToChanged = [&](const auto& entry) {
        const LinkInfo& link = *entry.second;
        // Links that keep their geometry stay with a stored version, so a new version of the
        // component doesn't concern them.
        return !link.keepsGeometry() && std::ranges::find(changed, link.toDocument()) != changed.end();
    };
    // An ordinary file that has gone may be on a disk that was removed. What is saved doesn't wait for it.
    const auto isThere = [holder] {
        std::error_code ignored;
        // With the error code, exists doesn't throw, and a failed query counts as a file that has
        // gone. Files in the cloud cache or the recovery directory aren't checked.
        return !isPlainFile(*holder) || std::filesystem::exists(toPath(holder->path()), ignored);
    };
    // The last two look at the file, so they aren't called for each part of an assembly.
    return std::ranges::any_of(holder->linkMgr()->allLinkInfos(), refersToChanged) &&
           isSavedWithComponents(*holder) && isThere();
}

/// The removed components that still have unsaved changes. `components` are those that the document shows.
static std::vector<Document*> removedFrom(Document* document, const std::vector<Document*>& components) {
    // Looks at the removed components of the document and of each shown component, but not at
    // those of the removed ones. The result has no duplicates and never contains the document or a
    // component that is still shown somewhere in it.
    std::vector<Document*> removed;
    const auto add = [&](const Document* holder) {
        for (Document* const each : holder->linkMgr()->removedComponents()) {
            if (each != document && std::ranges::find(components, each) == components.end() &&
                std::ranges::find(removed, each) == removed.end())
                removed.push_back(each);
        }
    };
    std::ranges::for_each(components, add);
    add(document);
    return removed;
}

/// The components whose changes a save stores. Those of a removed one are saved with the design inside which
/// the user has made them.
static std::vector<Document*> componentsToSave(Document* document) {
    std::vector<Document*> components = getTopologicallySortedChildren(document, false);
    std::vector<Document*> removed = removedFrom(document, components);
    // Keeps a removed component if its top-level design is this one or one of the components,
    // which can be on a tab of its own as well. If it belongs to another open design, that design
    // saves it.
    std::erase_if(removed, [&, design = topLevelOf(document)](Document* component) {
        const Document* const shownIn = topLevelOf(component);
        return shownIn != design && std::ranges::find(components, shownIn) == components.end();
    });
    components.insert(components.end(), removed.begin(), removed.end());
    return components;
}

/// Whether those who open an assembly find this component without a new save. Nobody else would find one that
/// is in no project yet, since the upload of its first save was cancelled or refused.
static bool isStored(const Document& component) {
    // A file that exists is enough unless it is only on this computer; then the local service must
    // also have an item with its lineage.
    const auto file = toPath(component.path());
    std::error_code ignored;
    return std::filesystem::exists(file, ignored) &&
           (!CloudService::isOnlyHere(file) || LocalService::get()->item(ToHString(component.lineageId())));
}

/// Whether the save of an assembly leaves out the component's changes. A component that isn't stored is only
/// left out together with all designs that show it. `saved` are the assembly and its components.
static bool isLeftOut(const Document& component, const std::vector<Document*>& saved) {
    if (!ChangesOfUser::areLeftOut(component))
        return false;
    const auto showsIt = [&component](const Document* holder) {
        return std::ranges::any_of(holder->linkMgr()->allLinkInfos(),
                                   [&](const auto& link) { return link.second->toDocument() == &component; });
    };
    // The last entry of `saved` must be the assembly, which always counts as saved. Example: a
    // component that isn't stored is shown only by a subassembly. If the subassembly is left out,
    // so is the component; if the assembly shows the component too, its changes are kept.
    return isStored(component) || std::ranges::none_of(saved, [&](const Document* holder) {
               return showsIt(holder) && (holder == saved.back() || !isLeftOut(*holder, saved));
           });
}

// Returns the documents in the order in which they must be saved, with the document itself last.
// With `asLatest` it is included even if it is read-only or reserved, while its components are
// still checked.
std::vector<Document*> getSavableDocuments(Document* document, UnsavableDocuments& unsavable, bool asLatest) {
    std::vector<Document*> savable;
    const std::vector<Document*> components = componentsToSave(document);
    std::vector<Document*> all = components;
    all.push_back(document);
    for (Document* child : components) {
        // `savable` grows during the loop, and components come before their holders. If A shows B
        // and B shows C, a change in C adds C, then B because it refers to C, then A because it
        // refers to B. Unchanged holders that can't be saved are passed over without being
        // reported.
        if ((!child->isDirty() && !isSavedAlong(child, savable)) || isLeftOut(*child, all))
            continue;
        UnsavableReason reason = isDocumentSavable(child);
        // A component that was marked read-only itself keeps the plain reason; other read-only
        // ones get the reason that speaks of a part of the design.
        if (reason == UnsavableReason::readOnly && !child->isReadOnly(ROType::markedReadOnly))
            reason = UnsavableReason::readOnlyChild;
        if (reason == UnsavableReason::none)
            savable.push_back(child);
        else
            unsavable.emplace_back(child, reason);
    }
    // An unchanged document that can't take the new versions doesn't block its components. For
    // example, a read-only assembly with one changed, savable part yields just that part, and the
    // assembly isn't reported as unsavable. If no component can be saved, the code goes on and
    // reports it.
    if (!asLatest && !mustBeSaved(*document) && !savable.empty() && !isSavedWithComponents(*document))
        return savable;
    const UnsavableReason reason = asLatest ? UnsavableReason::none : isDocumentSavable(document);
    if (reason == UnsavableReason::none)
        savable.push_back(document);
    else
        unsavable.emplace_back(document, reason);
    return savable;
}

std::vector<Document*> getSavableDocuments(Document* document, bool asLatest) {
    UnsavableDocuments ignored;
    return getSavableDocuments(document, ignored, asLatest);
}

/// Sorts components in the order in which the design shows them.
static void sortAsShown(std::vector<Document*>& components, const Document& design) {
    // Each document gets the number of its first appearance: instances of A, B, A, C give A 0, B 1
    // and C 2. A second appearance changes nothing, since try_emplace keeps the first entry.
    std::map<const Document*, std::size_t> places;
    std::set<const Comp::Component*> seen;
    const std::function<void(const Comp::Component*)> visit = [&](const Comp::Component* component) {
        // Each internal component is entered once, however many instances it has, which also ends
        // the recursion.
        if (!component || !seen.insert(component).second)
            return;
        for (const auto* const instance : component->instances()) {
            if (const auto link = instance->linkInfo())
                places.try_emplace(link->toDocument(), places.size());
            else
                visit(instance->targetComponent());
        }
    };
    visit(Comp::rootComponentOf(design.activeAsset()));
    // Documents that no instance shows get a number above all others and so go to the end, where
    // the stable sort keeps their former order.
    std::ranges::stable_sort(components, {}, [&](const Document* each) {
        const auto found = places.find(each);
        return found == places.end() ? places.size() : found->second;
    });
}

/// The open designs that the document shows as components itself.
static std::vector<Document*> componentsOf(const Document& document) {
    // Two links to one document give two entries here; the walk in getTopologicallySortedChildren
    // drops the second.
    std::vector<Document*> components;
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        // Drawings and derived components keep the geometry of a stored version, so they don't depend on the
        // open design.
        if (link->toDocument() && !link->keepsGeometry())
            components.push_back(link->toDocument());
    }
    // New ones with the same name are numbered when they are saved. The names of their links are random.
    const auto isNew = [](const Document* component) { return component->path().empty(); };
    // A single new component needs no numbering, so the instances are looked through only from two
    // on. The whole list is then sorted, not just the new ones.
    if (std::ranges::count_if(components, isNew) > 1)
        sortAsShown(components, document);
    return components;
}

// Adds a component after everything that it shows. If A shows B and C, and both show D, the result
// for A is D, B, C. Removed components follow at the end, outside this order. Null gives an empty
// list.
std::vector<Document*> getTopologicallySortedChildren(Document* document, bool withRemoved) {
    std::vector<Document*> sorted;
    // The document counts as seen from the start, so it isn't in its own result even if a
    // component leads back to it, and circular links don't cause endless recursion.
    std::unordered_set<const Document*> seen{document};
    const std::function<void(Document*)> visit = [&](Document* from) {
        for (Document* const child : componentsOf(*from)) {
            if (!seen.insert(child).second)
                continue;
            visit(child);
            sorted.push_back(child);
        }
    };
    if (!document)
        return sorted;
    visit(document);
    if (withRemoved) {
        const std::vector<Document*> removed = removedFrom(document, sorted);
        sorted.insert(sorted.end(), removed.begin(), removed.end());
    }
    return sorted;
}

// A document opened as a reference is included only if a design that was opened otherwise shows
// it, directly or through other components.
std::set<const Document*> shownDocuments() {
    std::set<const Document*> shown;
    for (Document* const document : DocumentMgr::get()->openDocuments()) {
        if (document->openedForReference())
            continue;
        const auto components = getTopologicallySortedChildren(document);
        shown.insert(components.begin(), components.end());
        shown.insert(document);
    }
    return shown;
}

bool containsItself(Document* document) {
    // Only a component that has links itself can contain the design. Most assemblies have none of these.
    const auto mayLeadBack = [document](const auto& link) {
        const Document* const shown = link.second->toDocument();
        return shown && (shown == document || shown->linkMgr()->hasLinks());
    };
    // Tests only the direct links and so avoids the walk through the instances below. It can only
    // rule out a cycle, not prove one.
    if (std::ranges::none_of(document->linkMgr()->allLinkInfos(), mayLeadBack))
        return false;
    const Comp::Component* const root = Comp::rootComponentOf(document->activeAsset());
    std::set<const Comp::Component*> seen;
    // Looks for a way back to the root of this design only. A cycle among other components ends at
    // `seen` and doesn't count. Without a root the answer is false.
    const std::function<bool(const Comp::Component*)> leadsBack = [&](const Comp::Component* component) {
        return component && seen.insert(component).second &&
               std::ranges::any_of(component->instances(), [&](const Comp::ComponentInstance* instance) {
                   const Comp::Component* const shown = instance->targetComponent();
                   return shown && (shown == root || leadsBack(shown));
               });
    };
    return leadsBack(root);
}

bool isPlainFile(const Document& document) {
    const auto path = toPath(document.path());
    return document.isOnDisk() && !FileUtil::isBelow(path, PathInfo::cloudCacheDirectory()) &&
           !FileUtil::isBelow(path, PathInfo::crashRecoveryDirectory());
}

bool hasXRefs(Document* document) {
    return document && document->linkMgr()->hasLinks();
}

namespace {

/// Answers `topLevelOf` for many documents, and looks through each open design only once.
class TopLevels {
public:
    // Made for one series of questions: the open designs are copied at construction and their
    // components are remembered at the first use. Changes after that aren't noticed, so don't keep
    // an instance across opening, closing or editing.
    explicit TopLevels(bool withRemoved) : withRemoved_(withRemoved) {}

    Document* of(Document* document) {
        if (!document->openedForReference())
            return document;
        // The context document has priority if it is still open and really shows the component.
        // Otherwise the design that was opened first wins, and if none shows the component, it is
        // its own top level.
        if (Document* const context = document->contextDocumentForRWOpen().get(); shows(context, document))
            return context;
        const auto first = std::ranges::find_if(open_, [&](Document* open) { return shows(open, document); });
        return first == open_.end() ? document : *first;
    }

private:
    bool shows(Document* open, const Document* document) {
        if (!open || !open->isOpen() || open->openedForReference())
            return false;
        // The entry is made before its components are known, so an empty set is remembered too and
        // isn't computed again.
        const auto [entry, isNew] = components_.try_emplace(open);
        if (isNew) {
            const auto components = getTopologicallySortedChildren(open, withRemoved_);
            entry->second.insert(components.begin(), components.end());
        }
        return entry->second.contains(document);
    }

    const bool withRemoved_;
    const std::vector<Document*> open_ = DocumentMgr::get()->openDocuments();
    std::map<const Document*, std::unordered_set<const Document*>> components_;
};

}  // namespace

Document* topLevelOf(Document* document, bool withRemoved) {
    // Each call starts with an empty memory. In a loop over many documents, one TopLevels object
    // saves repeated walks.
    return TopLevels(withRemoved).of(document);
}

// Starts with the changed documents of the design and takes out those that another open design
// still holds and would save. Designs in `together` don't count as holders, because they are
// treated as going away with this one.
std::vector<Document*> lostWith(Document* design, const std::set<Document*>& together) {
    std::vector<Document*> lost = UnsavedWork(design).changed;
    // The latest version takes the place of the design in all tabs.
    const Document* const replaced =
        OperationContext::isOperationActive(OperationContext::eReopeningDocument) ? design : nullptr;
    std::erase_if(lost, [&](Document* each) {
        return each != replaced &&
               std::ranges::any_of(DocumentMgr::get()->openDocuments(), [&](Document* open) {
                   // The comparisons come first, because componentsToSave looks through a whole
                   // assembly.
                   return open != design && !together.contains(open) && !open->openedForReference() &&
                          StepOrder::isChangedInside(*each, *open) &&
                          std::ranges::count(componentsToSave(open), each) > 0;
               });
    });
    return lost;
}

// True for a changed design whose changes outlast its own tab, because another open design would
// still save them as those of a component.
bool keepsChanges(Document& design) {
    return design.isDirty() && !design.openedForReference() &&
           std::ranges::count(lostWith(&design), &design) == 0;
}

static std::function<Document*()>& provider() {
    // The function object is never destroyed, so it can still be called while other static objects
    // are destroyed at exit.
    static auto* function = new std::function<Document*()>;
    return *function;
}

void activeDocumentProvider(std::function<Document*()> function) {
    provider() = std::move(function);
}

Document* activeDocument() {
    // Without a provider, or if it returns null, the current document is the answer.
    // getDefaultDocument asks in the opposite order, so the two can differ.
    Document* const shown = provider() ? provider()() : nullptr;
    return shown ? shown : DocumentMgr::get()->currentDocument();
}

Document* getDefaultDocument(IString& error) {
    Document* const current = DocumentMgr::get()->currentDocument();
    Document* const document = current ? current : activeDocument();
    if (!document)
        error = text("NoDefaultDocument", "No design is open.");
    return document;
}

Document* getDocumentFromSessionWideId(const TextCommandParameters& parameters, int index, IString& error) {
    const IString& word = parameters[index];
    // Nine digits at most, so the largest value, 999999999, fits 32 bits and stoul can't throw.
    // Signs and spaces, which stoul would accept, are refused: "12" is a number here, but "-1" and
    // "1234567890" lead to the error.
    const bool isNumber =
        !word.empty() && word.size() < 10 &&
        std::all_of(word.begin(), word.end(), [](wchar_t c) { return c >= L'0' && c <= L'9'; });
    Document* document =
        isNumber ? DocumentMgr::get()->documentBySessionWideId(std::uint32_t(std::stoul(word))) : nullptr;
    if (!document)
        error = text("NoSuchDocument", "There is no open design with the number ") + word;
    return document;
}

}  // namespace Ks::Utility

namespace Ks {

UnsavedWork::UnsavedWork(Document* document) {
    // Mostly nothing is unsaved, and looking through a large assembly takes a moment.
    if (!document->isDirty() && DocumentMgr::get()->dirtyDocuments().empty())
        return;
    savable = Utility::getSavableDocuments(document, unsavable);
    if (document->isDirty())
        changed.push_back(document);
    Utility::TopLevels topLevels(true);
    for (Document* const component : Utility::getTopologicallySortedChildren(document)) {
        // A component on a tab of its own isn't counted, nor is one whose top level is another
        // design, even if this document shows it too. The shared TopLevels object keeps this loop
        // from walking each open design again for every component.
        if (component->isDirty() && component->openedForReference() &&
            topLevels.of(component) == topLevels.of(document))
            changed.push_back(component);
    }
}

bool UnsavedWork::isEmpty() const {
    // The lists can contain unchanged documents, such as a read-only design that was looked at as
    // a whole, so only changed entries count.
    return !canBeSaved() &&
           std::ranges::none_of(unsavable, [](const auto& each) { return each.first->isDirty(); });
}

bool UnsavedWork::isOnlyViewed() const {
    const auto isEdited = [](const Document* each) {
        return each->isDirty() && !StepOrder::areOfView(*each);
    };
    // Also true if nothing is changed at all; isEmpty tells the two cases apart.
    return std::ranges::none_of(savable, isEdited) &&
           std::ranges::none_of(unsavable, [&](const auto& each) { return isEdited(each.first); });
}

bool UnsavedWork::canBeSaved() const {
    // A list with entries isn't enough: getSavableDocuments also adds the document itself, and
    // holders of changed components, without changes of their own.
    return std::ranges::any_of(savable, &Document::isDirty);
}

}  // namespace Ks
