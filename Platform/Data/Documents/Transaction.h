#pragma once

#include "Platform/Base/Object.h"
#include "Platform/Base/Ref.h"
#include "Platform/Data/Documents/Entity.h"

#include <set>
#include <vector>

namespace Ks {

class Document;
class Transaction;

/// One step in the history of a design.
class Change : public Object, public RefCounted {
    KS_INTERFACE("Ks::Change", Change)
public:
    enum EChangeType { ordinary = 0 };
    virtual Transaction* transaction() { return nullptr; }
};

using Changes = std::vector<StrongRef<Change>>;

/// Changes that are undone and redone together. The session transaction contains all others.
class Transaction : public Change {
    KS_INTERFACE("Ks::Transaction", Transaction, Change)
public:
    Transaction(int id, Transaction* parent, IString userName, IString cmdKey)
        : id_(id), parent_(parent), userName_(std::move(userName)), cmdKey_(std::move(cmdKey)) {}

    Transaction* transaction() override { return this; }
    int id() const { return id_; }
    Transaction* parent() const { return parent_; }
    /// The name in the lists for undo and redo.
    const IString& userName() const { return userName_; }
    /// The id of the command that made the changes, "TextCommand" for some text commands, or empty.
    const IString& cmdKey() const { return cmdKey_; }
    EChangeType type() const { return ordinary; }
    bool isCommitted() const { return committed_; }

    /// Steps in the order in which they were done; the last is undone first.
    const Changes& doneChanges() const { return done_; }
    /// Steps that were undone; the first is redone first.
    const Changes& undoneChanges() const { return undone_; }

private:
    friend class TransactionMgr;
    struct Edit {
        StrongRef<Entity> entity;
        /// Empty when the entity itself was added to the design or removed from it.
        HString key{};
        Property before{};
        Property after{};
        Asset* addedTo = nullptr;
        Asset* removedFrom = nullptr;

        Asset* asset() const { return addedTo ? addedTo : removedFrom ? removedFrom : entity->asset(); }
    };

    const int id_;
    Transaction* const parent_;
    const IString userName_;
    const IString cmdKey_;
    bool committed_ = false;
    Changes done_;
    Changes undone_;
    std::vector<Edit> edits_;
};

/// The history of a document. Outside a transaction, a new or deleted object of an open document gets a step
/// of its own; other changes can't be undone.
class TransactionMgr {
public:
    explicit TransactionMgr(Document* document);
    ~TransactionMgr();

    Document* document() const { return document_; }
    Transaction* sessionTransaction() const { return session_.get(); }
    /// The transaction that records now, or null.
    Transaction* currentTransaction() const { return open_.empty() ? nullptr : open_.back().get(); }

    /// Transactions nest: an inner one that is committed becomes part of the outer one.
    Transaction* start(IString userName, IString cmdKey = {});
    void commit();
    /// Undoes what the current transaction has changed.
    void abort();

    bool canUndo() const { return open_.empty() && !session_->done_.empty(); }
    bool canRedo() const { return open_.empty() && !session_->undone_.empty(); }
    bool undo(int steps = 1);
    bool redo(int steps = 1);
    void trimUndo();
    void trimRedo();
    /// Renames a link in the history too, so that undo and redo restore it with the new name.
    void renameLink(const HString& before, const HString& name);

private:
    friend class Asset;
    friend class Entity;
    void record(Transaction::Edit edit);
    void apply(const Transaction& transaction, bool forward);
    void announce(const std::vector<Transaction::Edit>& edits);
    static std::set<Asset*> assetsOf(const std::vector<Transaction::Edit>& edits);

    Document* const document_;
    StrongRef<Transaction> session_;
    std::vector<StrongRef<Transaction>> open_;
    int lastId_ = 0;
};

/// A transaction for a scope. Unless it was committed, the end of the scope undoes it.
class TransactionScope {
public:
    TransactionScope(TransactionMgr* manager, IString userName, IString cmdKey = {}) : manager_(manager) {
        manager_->start(std::move(userName), std::move(cmdKey));
    }
    ~TransactionScope() {
        if (manager_)
            manager_->abort();
    }
    TransactionScope(const TransactionScope&) = delete;
    TransactionScope& operator=(const TransactionScope&) = delete;
    void commit() { std::exchange(manager_, nullptr)->commit(); }

private:
    TransactionMgr* manager_;
};

}  // namespace Ks
