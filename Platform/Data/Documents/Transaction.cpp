#include "Platform/Data/Documents/Transaction.h"

#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/SavedView.h"
#include "Platform/Data/Documents/StepOrder.h"

#include <QtCore/QScopedValueRollback>

#include <functional>
#include <ranges>

namespace Ks {

namespace {

std::atomic<int> lastStepId = 0;
/// Of the step that was made, undone or redone last.
std::atomic<int> lastPosition = 0;

/// Where the design has stored whether an object is visible, by the object's id: in a configuration if the
/// table lists the object, or else in the object itself. The table has stored itself which row is active.
using ViewPlace = std::pair<const Entity*, EntityId>;

/// The places that the new value of a property has changed.
std::set<ViewPlace> changedPlaces(const Entity& entity, const HString& key, const Property& before,
                                  const Property& after) {
    if (key == "visible" || key == "active")
        return {{&entity, entity.id()}};
    if (key != "hidden" && key != "columns")
        return {};
    const auto ids = [](const Property& value) {
        const auto* const list = std::get_if<std::vector<double>>(&value);
        return list ? *list : std::vector<double>();
    };
    std::vector<double> changed = ids(before);
    for (const double id : ids(after)) {
        if (std::erase(changed, id) == 0)
            changed.push_back(id);
    }
    std::set<ViewPlace> places;
    for (const double id : changed) {
        if (key == "hidden")
            places.emplace(&entity, EntityId(id));
        else
            // The table lists the object since then, so each row has its own value.
            for (const Entity* const row : entity.children())
                places.emplace(row, EntityId(id));
    }
    return places;
}

struct Step : Transaction {
    using Transaction::Transaction;

    int position = id();
    /// Whether the step does more than show or hide objects, or activate a configuration.
    bool isEdit = false;
    /// What undoes the step if it is no edit.
    ViewState view;
    /// Where an edit has changed what is shown.
    std::set<ViewPlace> edited;
    /// Inside which design the user has made the step by editing in place.
    PassiveRef<Document> place;
    /// Whether the tab of its own design no longer reaches the step.
    bool isEnded = false;
};

/// The transaction that holds all steps. It knows after which step the design was saved.
class History : public Transaction {
public:
    explicit History(Document& document) : Transaction(0, nullptr, {}, {}), document_(document) {}
    static History& of(const TransactionMgr* manager) {
        return *static_cast<History*>(manager->sessionTransaction());
    }

    Document& document() const { return document_; }

    void beforeStep() {
        if (!document_.isDirty()) {
            savedAt_ = viewSavedAt_ = lastStep();
            saved_ = state();
            viewIsRecovered_ = false;
            recoverPlace({}, false);
        } else if (document_.changeCount() != explained_) {
            savedAt_.reset();  // undo can't reverse a change without a step
        }
        explained_ = document_.changeCount();
        changesInFormerSteps_ = changesInSteps_;
        wasDirty_ = document_.isDirty();
    }
    /// Called for each change that undo and redo can reverse, before the document counts it.
    void explain() {
        ++explained_;
        ++changesInSteps_;
        if (std::exchange(wasDirty_, true) && !document_.isDirty())
            savedAt_.reset();  // the design was saved during a step
    }
    void afterStep() {
        if (isSaved())
            document_.clearChange();
    }
    /// The document was recovered with a view that undo can't change back, but without other changes.
    void recoverView() {
        beforeStep();
        ++explained_;
        viewIsRecovered_ = true;
        document_.markDirty(false);
    }
    /// Changes what is shown without a step, so that undo and redo stay as they are. Returns the former
    /// state.
    ViewState show(const ViewState& state) {
        beforeStep();
        ViewState former;
        for (const auto& [object, key, value] : state) {
            if (object->isDeleted() || object->property(key) == value)
                continue;
            former.push_back({object, key, object->property(key)});
            object->set(key, value);
        }
        explained_ = document_.changeCount();
        return former;
    }
    /// Has to be called before the steps are dropped.
    void forgetSaved() {
        savedAt_.reset();
        dropped_ = lastStep();
    }
    void noteSaved() {
        viewSavedAt_ = lastStep();
        ++saves_;
    }
    StepOrder::State state() const {
        // What has changed in a running transaction belongs to no step yet.
        const bool isRunning = document_.transactionMgr()->currentTransaction();
        return {document_.changeCount() - (isRunning ? changesInFormerSteps_ : changesInSteps_), lastStep(),
                saves_};
    }
    void markReferring() {
        if (!document_.isDirty())
            saved_ = state();
        keepState([this] { document_.markDirty(false); });
    }
    void keepState(const std::function<void()>& change) {
        const auto others = [this] { return document_.changeCount() - changesInSteps_; };
        const std::uint64_t before = others();
        change();
        const std::uint64_t more = others() - before;
        changesInSteps_ += more;
        changesInFormerSteps_ += more;
    }
    bool isOnlyReferring() const { return state() == saved_; }
    /// Whether the design is as it was saved, or with `exceptView` differs only in what is shown.
    bool isSaved(bool exceptView = false) const {
        const auto are = [&](const Changes& steps, bool saved) {
            return std::ranges::all_of(steps, [&](const auto& change) {
                const auto& step = static_cast<const Step&>(*change->transaction());
                const bool isOfView = !step.view.empty();
                return (isOfView && exceptView) ||
                       (step.id() <= (isOfView ? viewSavedAt_ : *savedAt_)) == saved;
            });
        };
        return (exceptView || !viewIsRecovered_) && isExplained() && hasSavedStep() &&
               are(doneChanges(), true) && are(undoneChanges(), false);
    }
    /// Whether undoing the steps since the last save would bring back the saved state.
    bool isExplained() const { return savedAt_ && document_.changeCount() == explained_; }
    bool isUnsaved(const Step& step) const { return !savedAt_ || step.id() > *savedAt_; }
    /// As `StepOrder::lineageOfPlace`, for the changes with which the document was opened.
    const IString& recoveredPlace() const { return recoveredPlace_; }
    bool isRecoveredElsewhere() const { return recoveredElsewhere_; }
    void recoverPlace(const IString& lineage, bool alsoElsewhere) {
        recoveredPlace_ = lineage;
        recoveredElsewhere_ = alsoElsewhere;
    }
    int viewSavedAt() const { return viewSavedAt_; }
    void viewSavedAt(int step) { viewSavedAt_ = step; }
    int lastStep() const {
        return doneChanges().empty() ? dropped_ : doneChanges().back()->transaction()->id();
    }

private:
    /// Returns false if the last saved step was undone and then dropped, since the user has done another one.
    bool hasSavedStep() const {
        const auto contain = [this](const Changes& steps) {
            return std::ranges::any_of(
                steps, [this](const auto& change) { return change->transaction()->id() == *savedAt_; });
        };
        return *savedAt_ == dropped_ || contain(doneChanges()) || contain(undoneChanges());
    }

    Document& document_;
    std::optional<int> savedAt_;
    /// Less than `savedAt_` after a save that has left out what was only hidden.
    int viewSavedAt_ = 0;
    /// The change count that the document has if it was changed only in steps, which undo can reverse.
    std::uint64_t explained_ = 0;
    /// How many changes undo and redo could reverse when they were made, and how often a component was saved.
    std::uint64_t changesInSteps_ = 0;
    /// The same before the last step began.
    std::uint64_t changesInFormerSteps_ = 0;
    /// The last of the steps that can't be undone any more, or 0.
    int dropped_ = 0;
    int saves_ = 0;
    /// The state that the design has again when the user has undone all changes since its last save.
    StepOrder::State saved_{};
    bool wasDirty_ = false, viewIsRecovered_ = false, recoveredElsewhere_ = false;
    IString recoveredPlace_;
};

}  // namespace

/// The active design if this component is being edited inside it, or null.
static Document* placeOfEditing(const Document& component) {
    Document* const active = Utility::activeDocument();
    const Asset* const edited = EIPMgr::get()->editingAsset(active);
    return edited && edited->document() == &component ? active : nullptr;
}

TransactionMgr::TransactionMgr(Document* document) : document_(document), session_(new History(*document)) {}

TransactionMgr::~TransactionMgr() = default;

Transaction* TransactionMgr::start(IString userName, IString cmdKey) {
    if (open_.empty())
        History::of(this).beforeStep();
    lastId_ = lastStepId = ++lastPosition;
    Transaction* parent = open_.empty() ? session_.get() : open_.back().get();
    open_.push_back(new Step(lastId_, parent, std::move(userName), std::move(cmdKey)));
    return open_.back().get();
}

void TransactionMgr::commit() {
    if (open_.empty())
        return;
    if (open_.size() == 1) {
        std::set<HString> givenUp;
        for (const auto& edit : open_.front()->edits_) {
            for (const char* key : LinkUsers::properties) {
                if (!edit.removedFrom && edit.key != key)
                    continue;
                const Property& former = edit.removedFrom ? edit.entity->property(key) : edit.before;
                if (const auto* const link = std::get_if<HString>(&former))
                    givenUp.insert(*link);
            }
        }
        LinkUsers::removeUnusedLinks(*document_, givenUp);
        auto* const table = std::ranges::count(open_.front()->edits_, "visible", &Transaction::Edit::key)
                                ? ConfigurationTable::of(document_)
                                : nullptr;
        if (Entity* const row = table ? table->activeRow() : nullptr) {
            // As in other designs, it is no edit to hide or show something.
            const QScopedValueRollback isEdit(static_cast<Step&>(*open_.front()).isEdit);
            row->set("hidden", table->hiddenNow());
        }
    }
    const auto done = open_.back();
    open_.pop_back();
    if (done->edits_.empty())
        return;
    if (!open_.empty()) {
        auto& outer = open_.back()->edits_;
        outer.insert(outer.end(), done->edits_.begin(), done->edits_.end());
        static_cast<Step&>(*open_.back()).isEdit |= static_cast<Step&>(*done).isEdit;
        return;
    }
    done->committed_ = true;
    auto& step = static_cast<Step&>(*done);
    for (const auto& edit : done->edits_) {
        if (step.isEdit)
            step.edited.merge(changedPlaces(*edit.entity, edit.key, edit.before, edit.after));
        else if (edit.key != "hidden")  // follows from what is visible
            step.view.push_back({edit.entity, edit.key, edit.before});
    }
    if (document_->open_)
        step.place = placeOfEditing(*document_);
    session_->done_.push_back(done);
    session_->undone_.clear();
    announce(done->edits_);
}

void TransactionMgr::abort() {
    if (open_.empty())
        return;
    const auto dropped = open_.back();
    open_.pop_back();
    apply(*dropped, false);
    if (open_.empty())
        History::of(this).afterStep();
}

bool TransactionMgr::undo(int steps) {
    if (!open_.empty() || steps < 1 || steps > int(session_->done_.size()))
        return false;
    History::of(this).beforeStep();
    // While a step fetches a component, the user can undo further steps. So fewer steps may be left than at
    // the beginning.
    for (; steps > 0 && !session_->done_.empty(); --steps) {
        const auto change = session_->done_.back();
        session_->done_.pop_back();
        session_->undone_.insert(session_->undone_.begin(), change);
        static_cast<Step&>(*change).position = ++lastPosition;
        apply(*change->transaction(), false);
        announce(change->transaction()->edits_);
    }
    History::of(this).afterStep();
    return true;
}

bool TransactionMgr::redo(int steps) {
    if (!open_.empty() || steps < 1 || steps > int(session_->undone_.size()))
        return false;
    History::of(this).beforeStep();
    for (; steps > 0 && !session_->undone_.empty(); --steps) {
        const auto change = session_->undone_.front();
        session_->undone_.erase(session_->undone_.begin());
        session_->done_.push_back(change);
        static_cast<Step&>(*change).position = ++lastPosition;
        apply(*change->transaction(), true);
        announce(change->transaction()->edits_);
    }
    History::of(this).afterStep();
    return true;
}

/// Calls the function for all steps of a design that can be undone or redone.
static void forSteps(const Document& design, const std::function<void(Step&)>& function) {
    const Transaction& history = *design.transactionMgr()->sessionTransaction();
    for (const Changes* const steps : {&history.doneChanges(), &history.undoneChanges()}) {
        for (const auto& step : *steps)
            function(static_cast<Step&>(*step->transaction()));
    }
}

/// What was edited in place inside the design can then be undone only in the tabs of its components.
static void leaveToComponents(const Document& design) {
    for (const Document* const document : DocumentMgr::get()->openDocuments()) {
        forSteps(*document, [&](Step& step) {
            if (step.place.get() == &design)
                step.place = nullptr;
        });
    }
}

void TransactionMgr::trimUndo() {
    History::of(this).forgetSaved();
    session_->done_.clear();
    leaveToComponents(*document_);
}

void TransactionMgr::trimRedo() {
    session_->undone_.clear();
}

void TransactionMgr::renameLink(const HString& before, const HString& name) {
    const auto rename = [&](Property& property) {
        if (const auto* const link = std::get_if<HString>(&property); link && *link == before)
            property = name;
    };
    for (const Changes* const steps : {&session_->done_, &session_->undone_}) {
        for (const auto& step : *steps) {
            for (Transaction::Edit& edit : step->transaction()->edits_) {
                for (const char* key : LinkUsers::properties) {
                    if (edit.key == key) {
                        rename(edit.before);
                        rename(edit.after);
                    } else if (edit.entity->isDeleted() && edit.entity->get<HString>(key) == before) {
                        edit.entity->store(key, name);
                    }
                }
            }
        }
    }
}

void TransactionMgr::record(Transaction::Edit edit) {
    Asset* const asset = edit.asset();
    if (!open_.empty()) {
        static_cast<Step&>(*open_.back()).isEdit |= edit.key != "visible" && edit.key != "active";
        open_.back()->edits_.push_back(std::move(edit));
        History::of(this).explain();
    } else if (edit.key.empty() && document_->open_) {
        // Outside a transaction, a new or deleted object gets a step of its own, since later steps refer to
        // it.
        static_cast<Step&>(*start(edit.addedTo ? L"Create" : L"Delete")).isEdit = true;
        open_.back()->edits_.push_back(std::move(edit));
        History::of(this).explain();
        commit();
    } else {
        announce({edit});
    }
    asset->changed();
}

void TransactionMgr::apply(const Transaction& transaction, bool forward) {
    bool anyLink = false;
    const auto play = [&](const Transaction::Edit& edit) {
        Entity* const entity = edit.entity.get();
        if (edit.key == LinkMgr::changeProperty) {
            anyLink = true;
            if (const auto* const number = std::get_if<std::int64_t>(&edit.after))
                document_->linkMgr()->replay(*number, forward);
        } else if (!edit.key.empty()) {
            if (Asset* asset = entity->asset())
                asset->place(entity, edit.key, forward ? edit.after : edit.before);
            else
                entity->store(edit.key, forward ? edit.after : edit.before);
        } else if (Asset* into = forward ? edit.addedTo : edit.removedFrom) {
            into->insert(entity);
        } else {
            edit.asset()->extract(entity);
        }
    };
    const auto& edits = transaction.edits_;
    if (forward)
        std::for_each(edits.begin(), edits.end(), play);
    else
        std::for_each(edits.rbegin(), edits.rend(), play);
    const std::set<Asset*> assets = assetsOf(edits);
    for (Asset* asset : assets) {
        History::of(this).explain();
        asset->changed();
    }
    for (const auto& edit : edits) {
        const auto* const instance =
            edit.key == "name" ? query<Comp::ComponentInstance>(edit.entity.get()) : nullptr;
        if (instance)
            LinkUsers::nameUnsaved(*instance);
    }
    // The targets of links may have been closed or saved as other designs. They are opened after the step is
    // complete, since the user can continue while a component is fetched.
    if (Status ignored; anyLink)
        document_->linkMgr()->resolve(ignored);
    // The window shows the changed asset, since the user may be looking at another asset of this document.
    if (transaction.committed_ && !assets.empty()) {
        Asset* const active = document_->activeAsset();
        AssetEvent event(assets.contains(active) ? active : *assets.begin(), Event::after);
        AssetEventSource::get()->fireAssetActivatedInUndoRedo(event);
    }
}

std::set<Asset*> TransactionMgr::assetsOf(const std::vector<Transaction::Edit>& edits) {
    std::set<Asset*> assets;
    for (const auto& edit : edits) {
        if (Asset* asset = edit.asset())
            assets.insert(asset);
    }
    return assets;
}

void TransactionMgr::announce(const std::vector<Transaction::Edit>& edits) {
    if (!document_->open_)
        return;
    for (Asset* asset : assetsOf(edits)) {
        EntitiesChangedEvent event(asset);
        std::map<Entity*, bool> seen;  // whether it was added or removed
        for (const auto& edit : edits) {
            if (edit.asset() == asset)
                seen[edit.entity.get()] |= edit.key.empty();
        }
        for (const auto& [entity, cameOrWent] : seen) {
            const bool isGone = entity->isDeleted() || LinkedGeometry::isMissing(*entity);
            auto& list = isGone ? event.removed : cameOrWent ? event.added : event.changed;
            list.push_back(entity);
        }
        AssetEventSource::get()->fireEntitiesChanged(event);
    }
    const LinkMgr& links = *document_->linkMgr();
    std::set<IString> changedLinks;
    for (const auto& edit : edits) {
        const auto* const number = std::get_if<std::int64_t>(&edit.after);
        if (number && edit.key == LinkMgr::changeProperty)
            changedLinks.insert(links.nameOfChanged(*number));
    }
    links.announce(changedLinks);
}

SavedView::SavedView(Document& document) : document_(&document) {
    History& history = History::of(document.transactionMgr());
    if (document.transactionMgr()->currentTransaction() || !document.isDirty())
        return;
    since_ = history.viewSavedAt();
    const auto show = [&](const ViewState& state) {
        const ViewState former = history.show(state);
        users_.insert(users_.end(), former.begin(), former.end());
    };
    const ConfigurationTable* const table = ConfigurationTable::of(&document);
    // What the user has edited after he had hidden or shown it is saved as he has edited it.
    std::set<ViewPlace> edited;
    for (const auto& change : history.doneChanges() | std::views::reverse) {
        const auto& step = static_cast<const Step&>(*change->transaction());
        if (step.id() <= since_)
            break;
        edited.insert(step.edited.begin(), step.edited.end());
        if (step.view.empty())
            continue;
        Entity* row = table ? table->activeRow() : nullptr;
        const auto columns = table ? table->columns() : std::vector<DesignObject*>();
        ViewState former;
        for (const ViewValue& value : step.view | std::views::reverse) {
            const Entity* const object = value.object.get();
            const bool isInTable = std::ranges::count(columns, object) > 0;
            if (!edited.contains({isInTable ? row : object, object->id()}))
                former.push_back(value);
        }
        show(former);
        row = table ? table->activeRow() : nullptr;
        if (!row)
            continue;
        // The configurations may have been edited since the step, and these edits are saved.
        ViewState ofRow;
        if (!std::ranges::count(step.view, "active", &ViewValue::key))
            ofRow.push_back({row, "hidden", table->hiddenNow()});
        else
            for (DesignObject* const object : table->columns())
                ofRow.push_back({object, "visible", table->shows(row, object)});
        show(ofRow);
    }
}

SavedView::~SavedView() {
    TransactionMgr& manager = *document_->transactionMgr();
    if (users_.empty() || !document_->isOpen() || manager.currentTransaction())
        return;
    History::of(&manager).show({users_.rbegin(), users_.rend()});
    History::of(&manager).viewSavedAt(since_);
}

void SavedView::noteSaved(const Document& document) {
    History::of(document.transactionMgr()).noteSaved();
}

int StepOrder::last() {
    return lastStepId;
}

StepOrder::State StepOrder::stateOf(const Document& document) {
    return History::of(document.transactionMgr()).state();
}

void StepOrder::keepState(const Document& document, const std::function<void()>& change) {
    History::of(document.transactionMgr()).keepState(change);
}

void StepOrder::markReferring(Document& document) {
    History::of(document.transactionMgr()).markReferring();
}

bool StepOrder::isOnlyReferring(const Document& document) {
    return History::of(document.transactionMgr()).isOnlyReferring();
}

int StepOrder::position(const Transaction& step) {
    return static_cast<const Step&>(step).position;
}

Document& StepOrder::documentOf(const Transaction& step) {
    return static_cast<const History*>(step.parent())->document();
}

bool StepOrder::isReachedFrom(const Document& design, const Transaction& step) {
    const auto& known = static_cast<const Step&>(step);
    return known.place.get() == &design || (&documentOf(step) == &design && !known.isEnded);
}

bool StepOrder::isChangedInside(const Document& design, const Document& other) {
    const History& history = History::of(design.transactionMgr());
    const auto hasStep = [&](const Changes& steps, bool isUnsaved) {
        return std::ranges::any_of(steps, [&](const auto& change) {
            const auto& step = static_cast<const Step&>(*change->transaction());
            return step.place.get() == &other && history.isUnsaved(step) == isUnsaved;
        });
    };
    // To undo a saved step is a change, too. Changes with which the design was opened have no steps.
    return design.isDirty() &&
           (hasStep(history.doneChanges(), true) || hasStep(history.undoneChanges(), false) ||
            history.recoveredPlace() == other.lineageId());
}

Document* StepOrder::placeOfChanges(const Document& design) {
    Document* place = nullptr;
    for (Document* const open : DocumentMgr::get()->openDocuments()) {
        if (open != &design && isChangedInside(design, *open) &&
            std::ranges::count(Utility::getTopologicallySortedChildren(open, false), &design) &&
            (!place || design.contextDocumentForRWOpen().get() == open))
            place = open;
    }
    return place;
}

IString StepOrder::lineageOfPlace(const Document& design) {
    const Document* const place = placeOfChanges(design);
    return place ? place->lineageId() : History::of(design.transactionMgr()).recoveredPlace();
}

bool StepOrder::isChangedElsewhere(const Document& design, const Document& tab) {
    const History& history = History::of(design.transactionMgr());
    const IString& place = history.recoveredPlace();
    return history.isRecoveredElsewhere() || (!place.empty() && place != tab.lineageId()) ||
           std::ranges::any_of(history.doneChanges(), [&](const auto& change) {
               const auto& step = static_cast<const Step&>(*change->transaction());
               return history.isUnsaved(step) && step.place.get() != &tab;
           });
}

void StepOrder::recoverPlace(const Document& design, const IString& lineage, bool alsoElsewhere) {
    History::of(design.transactionMgr()).recoverPlace(lineage, alsoElsewhere);
}

void StepOrder::end(const Document& design) {
    leaveToComponents(design);
    forSteps(design, [](Step& step) { step.isEnded = true; });
}

void StepOrder::leaveOriginal(const Document& copy) {
    std::set<Document*> places;
    forSteps(copy, [&](Step& step) { places.insert(step.place.get()); });
    for (Document* const place : places) {
        if (!place || std::ranges::count(Utility::getTopologicallySortedChildren(place), &copy))
            continue;
        forSteps(copy, [place](Step& step) {
            if (step.place.get() == place)
                step.place = nullptr;
        });
        end(*place);
    }
}

bool StepOrder::isOutOfReach(const Transaction& step) {
    const auto& known = static_cast<const Step&>(step);
    return known.isEnded && !known.place.get();
}

bool StepOrder::areOfView(const Document& document) {
    const TransactionMgr& manager = *const_cast<Document&>(document).transactionMgr();
    const auto* const running = static_cast<const Step*>(manager.currentTransaction());
    return !(running && running->isEdit) && History::of(&manager).isSaved(true);
}

void StepOrder::recoverView(Document& document) {
    History::of(document.transactionMgr()).recoverView();
}

}  // namespace Ks
