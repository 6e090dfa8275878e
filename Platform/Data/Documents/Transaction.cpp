#include "Platform/Data/Documents/Transaction.h"

#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentEvents.h"

namespace Ks {

TransactionMgr::TransactionMgr(Document* document)
    : document_(document), session_(new Transaction(0, nullptr, {}, {})) {}

TransactionMgr::~TransactionMgr() = default;

Transaction* TransactionMgr::start(IString userName, IString cmdKey) {
    Transaction* parent = open_.empty() ? session_.get() : open_.back().get();
    open_.push_back(new Transaction(++lastId_, parent, std::move(userName), std::move(cmdKey)));
    return open_.back().get();
}

void TransactionMgr::commit() {
    if (open_.empty())
        return;
    const auto done = open_.back();
    open_.pop_back();
    if (done->edits_.empty())
        return;
    done->committed_ = true;
    done->done_.clear();
    done->undone_.clear();
    if (!open_.empty()) {
        putBack(*done);
        open_.back()->done_.push_back(done);
        open_.back()->undone_.clear();
        return;
    }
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
}

/// Of the steps of an open transaction the edits are the outer one's. An undone step takes its own with it, and all
/// that came after them.
void TransactionMgr::takeOut(Transaction& step) {
    auto& outer = open_.back()->edits_;
    const auto first = outer.begin() + std::ptrdiff_t(step.firstEdit_);
    step.edits_.assign(first, outer.end());
    outer.erase(first, outer.end());
}

void TransactionMgr::putBack(Transaction& step) {
    auto& outer = open_.back()->edits_;
    step.firstEdit_ = outer.size();
    outer.insert(outer.end(), step.edits_.begin(), step.edits_.end());
}

bool TransactionMgr::undo(int steps) {
    Transaction& all = *controllingTransaction();
    if (steps < 1 || steps > int(all.done_.size()))
        return false;
    for (; steps > 0; --steps) {
        const auto change = all.done_.back();
        all.done_.pop_back();
        all.undone_.insert(all.undone_.begin(), change);
        if (!open_.empty())
            takeOut(*change->transaction());
        apply(*change->transaction(), false);
        announce(change->transaction()->edits_);
    }
    return true;
}

bool TransactionMgr::redo(int steps) {
    Transaction& all = *controllingTransaction();
    if (steps < 1 || steps > int(all.undone_.size()))
        return false;
    for (; steps > 0; --steps) {
        const auto change = all.undone_.front();
        all.undone_.erase(all.undone_.begin());
        all.done_.push_back(change);
        if (!open_.empty())
            putBack(*change->transaction());
        apply(*change->transaction(), true);
        announce(change->transaction()->edits_);
    }
    return true;
}

void TransactionMgr::trimUndo() {
    session_->done_.clear();
}

void TransactionMgr::trimRedo() {
    session_->undone_.clear();
}

void TransactionMgr::record(Transaction::Edit edit) {
    Asset* const asset = edit.asset();
    if (!open_.empty()) {
        open_.back()->edits_.push_back(std::move(edit));
        open_.back()->undone_.clear();
    } else if (edit.key.empty() && document_->open_) {
        // Later steps rely on the objects that are there, so objects never come or go outside the history.
        start(edit.addedTo ? L"Create" : L"Delete");
        open_.back()->edits_.push_back(std::move(edit));
        commit();
    } else {
        announce({edit});
    }
    asset->changed();
}

void TransactionMgr::apply(const Transaction& transaction, bool forward) {
    const auto play = [forward](const Transaction::Edit& edit) {
        Entity* const entity = edit.entity.get();
        if (!edit.key.empty()) {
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
    for (Asset* asset : assetsOf(edits))
        asset->changed();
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
        std::map<Entity*, bool> seen;  // whether it came or went
        for (const auto& edit : edits) {
            if (edit.asset() == asset)
                seen[edit.entity.get()] |= edit.key.empty();
        }
        for (const auto& [entity, cameOrWent] : seen) {
            auto& list = entity->isDeleted() ? event.removed : cameOrWent ? event.added : event.changed;
            list.push_back(entity);
        }
        AssetEventSource::get()->fireEntitiesChanged(event);
    }
}

}  // namespace Ks
