#pragma once

#include "Platform/Data/Documents/Components.h"

namespace Ks {

class Document;

/// The variants of a design. Each row is a variant: a child entity with the variant's name. Each column is an
/// object of the design, which a row shows or hides. The table is saved and undone with the design.
class ConfigurationTable : public Entity {
    KS_INTERFACE("Ks::ConfigurationTable", ConfigurationTable, Entity)
public:
    /// The table of a design; null when it has none.
    static ConfigurationTable* of(const Document* document);
    /// The table of a design. If it has none, it gets an empty one.
    static ConfigurationTable* make(Document* document);

    /// Marks the design as having configuration rules. The program itself has no such rules: only a sample
    /// and the text command `Configurations.Rules` set this mark, and Save As can leave it out.
    EntityValue<bool> hasRules{this, "rules"};

    std::vector<Entity*> rows() const { return children(); }
    Entity* row(const IString& name) const;
    /// Adds a row that is a copy of the active one.
    Entity* addRow(const IString& name);
    /// The key by which a row's configuration is found in the project. When two people add rows to the same
    /// version, these have the same entity id, but never the same key.
    static HString keyOf(const Entity* row);
    Entity* activeRow() const;
    /// Makes the row with this key the first one. Nothing changes if there is none.
    void makeFirst(const HString& key);
    /// Shows and hides the objects of the design as the row says.
    void activate(const Entity* row);
    /// What the "hidden" property of the active row has to be, so that the row shows what the design shows.
    /// Each step that shows or hides something sets it, so that the configuration is stored as the user sees
    /// it.
    Property hiddenNow() const;

    std::vector<DesignObject*> columns() const;
    bool shows(const Entity* row, const DesignObject* object) const;
    /// Shows or hides an object in a row. An object that was no column becomes one, and the other rows keep
    /// its current state.
    void show(Entity* row, DesignObject* object, bool shown);

    /// Sets what `Document::isConfiguredDesign` returns. A design with a new table isn't marked yet: when it
    /// is saved, `IConfigMemberUtil::takeSaveState` marks it or removes the table.
    static void markConfigured(Document& document, bool configured);
    /// Turns the design into an ordinary one that looks like the row, without a table.
    void reduceTo(const Entity* row);
};

}  // namespace Ks
