/*
 * Keeps the variants of a design as lists of entity ids and decides what happens to them on a
 * save. The table lists its columns, each row lists the columns it hides, and "active" holds the
 * id of the row that the design shows. Edits change these lists first, then `activate` carries the
 * active row over to the visibility of the objects. For a save, `saveState` picks the way, and
 * `takeSaveState` then either removes the table or marks the design as configured, and returns the
 * function that takes this back.
 */
#include "Platform/Data/Documents/ConfigurationTable.h"

#include "Platform/Data/Documents/ConfigMembers.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Service/Records.h"

namespace Ks {

namespace {

const EntityClass<ConfigurationTable> tableClass{"ConfigurationTable"};

/// A list of entity ids, in the form that a property can have.
using Ids = std::vector<double>;

bool lists(const Entity* holder, const char* key, const Entity* object) {
    return std::ranges::count(holder->get<Ids>(key), double(object->id())) > 0;
}

// Erases the id before adding it, so listing an object twice still leaves one entry.
void list(Entity* holder, const char* key, const Entity* object, bool listed) {
    Ids ids = holder->get<Ids>(key);
    std::erase(ids, double(object->id()));
    if (listed)
        ids.push_back(double(object->id()));
    holder->set(key, ids);
}

}  // namespace

ConfigurationTable* ConfigurationTable::of(const Document* document) {
    const Asset* const design = document ? document->findAsset(veltraAssetType) : nullptr;
    for (Entity* entity : design ? design->children(nullptr) : std::vector<Entity*>()) {
        if (auto* table = query<ConfigurationTable>(entity))
            return table;
    }
    return nullptr;
}

ConfigurationTable* ConfigurationTable::make(Document* document) {
    if (ConfigurationTable* table = of(document))
        return table;
    Asset* const design = document->findAsset(veltraAssetType);
    return design ? design->create<ConfigurationTable>(nullptr, L"Configurations") : nullptr;
}

Entity* ConfigurationTable::row(const IString& name) const {
    const auto all = rows();
    const auto found = std::ranges::find_if(all, [&](const Entity* each) { return each->name() == name; });
    return found == all.end() ? nullptr : *found;
}

// The active row is read before the new one is created: in an empty table, the new row would
// otherwise be taken as its own model. Only the hidden objects are copied; the key is new.
Entity* ConfigurationTable::addRow(const IString& name) {
    const Entity* const model = activeRow();
    Entity* const added = asset()->create("Configuration", this, name);
    added->set("key", Store::newId());
    if (model)
        added->set("hidden", model->property("hidden"));
    return added;
}

HString ConfigurationTable::keyOf(const Entity* row) {
    // Rows of older designs have no key.
    return row->get<HString>("key", std::to_string(row->id()));
}

// The stored id may belong to a row that is gone or to no row at all, so it counts only if its
// entity is a child of this table. Otherwise the first row is active, and an empty table gives
// null.
Entity* ConfigurationTable::activeRow() const {
    Entity* const chosen = asset()->entity(get<std::int64_t>("active"));
    if (chosen && chosen->parent() == this)
        return chosen;
    return rows().empty() ? nullptr : rows().front();
}

void ConfigurationTable::makeFirst(const HString& key) {
    // Until a row is activated, the first one counts as active.
    if (const Entity* const active = activeRow())
        set("active", active->id());
    // Relies on `parent(this)` putting a row at the end again. With rows A, B, C and the key of B,
    // A and then C move behind it, which gives B, A, C.
    for (Entity* const each : rows()) {
        if (keyOf(each) != key)
            each->parent(this);
    }
}

void ConfigurationTable::activate(const Entity* row) {
    set("active", row->id());
    for (DesignObject* object : columns())
        object->isVisible(shows(row, object));
}

// Needs at least one row. If the row hides 5 and 8, but the design now shows 5 and hides column 9,
// the result is 8 and 9.
Property ConfigurationTable::hiddenNow() const {
    const Entity* const row = activeRow();
    Ids ids = row->get<Ids>("hidden");
    bool isChanged = false;
    for (const DesignObject* object : columns()) {
        if (shows(row, object) == object->isVisible())
            continue;
        isChanged = true;
        // The object differs from the row, so its entry has to flip: if there was one to erase, it
        // is shown now, otherwise it is hidden now and gets one.
        if (std::erase(ids, double(object->id())) == 0)
            ids.push_back(double(object->id()));
    }
    return isChanged ? Property(ids) : row->property("hidden");
}

// Goes through the entities and not the ids, so ids without an object in the asset drop out, and
// the order is that of the entities.
std::vector<DesignObject*> ConfigurationTable::columns() const {
    const Ids ids = get<Ids>("columns");
    std::vector<DesignObject*> found;
    for (const auto& [id, entity] : asset()->entities()) {
        auto* const object = query<DesignObject>(entity.get());
        if (object && std::ranges::count(ids, double(id)))
            found.push_back(object);
    }
    return found;
}

bool ConfigurationTable::shows(const Entity* row, const DesignObject* object) const {
    return !lists(row, "hidden", object);
}

void ConfigurationTable::show(Entity* row, DesignObject* object, bool shown) {
    if (!lists(this, "columns", object)) {
        list(this, "columns", object, true);
        // This includes `row` itself, whose entry is then overwritten below.
        for (Entity* other : rows())
            list(other, "hidden", object, !object->isVisible());
    }
    list(row, "hidden", object, !shown);
    // The active row may be another one than `row`. Then the object keeps the visibility that the
    // active row gives it.
    activate(activeRow());
}

// The row belongs to the table, so it has to be applied before the table is removed.
void ConfigurationTable::reduceTo(const Entity* row) {
    activate(row);
    markConfigured(*asset()->document(), false);
    asset()->remove(this);
}

void ConfigurationTable::markConfigured(Document& document, bool configured) {
    document.setCustomFlag("IsConfiguredDesign", configured ? "true" : "");
}

int IConfigMemberUtil::saveState(Document* document, bool apiMode) {
    const ConfigurationTable* const table = ConfigurationTable::of(document);
    if (!table)
        return standard;
    if (document->isConfiguredDesign())
        return configured;
    const bool hasColumns = !table->columns().empty();
    // Here the table can be kept without a conversion. The user is asked only if it has no columns
    // yet, and scripts keep even such a table.
    if (!document->isCloud() || !document->isOnDisk())
        return apiMode || hasColumns ? configured : choose;
    // With columns, saving without the table is no choice: the user converts or cancels. Without
    // columns, `standard` remains possible.
    return apiMode ? convert : hasColumns ? mustConvert : mayConvert;
}

std::function<void()> IConfigMemberUtil::takeSaveState(Document* document, int state) {
    ConfigurationTable* const table = ConfigurationTable::of(document);
    if (!table || document->isConfiguredDesign())
        return [] {};
    TransactionMgr* const history = document->transactionMgr();
    if (state == standard) {
        // A step of its own lets a failed save bring the table back through undo.
        TransactionScope step(history, L"Delete");
        table->asset()->remove(table);
        step.commit();
        return [history, removal = history->sessionTransaction()->doneChanges().back()] {
            // Undoes only if the removal is still the last step, so that no later one is undone in
            // its place. Dropping redo afterwards keeps the removal from being repeated.
            const Changes& done = history->sessionTransaction()->doneChanges();
            if (!done.empty() && done.back() == removal && history->undo())
                history->trimRedo();
        };
    }
    ConfigurationTable::markConfigured(*document, true);
    // Other designs will refer to the rows, so the table must not disappear through undo or redo.
    history->trimUndo();
    history->trimRedo();
    return [document] { ConfigurationTable::markConfigured(*document, false); };
}

}  // namespace Ks
