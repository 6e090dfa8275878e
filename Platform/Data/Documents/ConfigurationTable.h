#pragma once

#include "Platform/Data/Documents/Components.h"

namespace Ks {

class Document;

/// The variants of a design. Each row is one of them, a child entity that carries its name. Each column is an
/// object of the design, which a row shows or hides. Saved and undone with the design.
class ConfigurationTable : public Entity {
    KS_INTERFACE("Ks::ConfigurationTable", ConfigurationTable, Entity)
public:
    /// Null for a design without one.
    static ConfigurationTable* of(const Document* document);
    /// The design's table; a new one is empty.
    static ConfigurationTable* make(Document* document);

    /// Whether it has configuration rules. A Save As may leave them out.
    EntityValue<bool> hasRules{this, "rules"};

    std::vector<Entity*> rows() const { return children(); }
    Entity* row(const IString& name) const;
    /// The new row starts as the active one is.
    Entity* addRow(const IString& name);
    /// What a row is known by in its project. Two people who add rows to the same version give them the same
    /// entity id, but never the same key.
    static HString keyOf(const Entity* row);
    Entity* activeRow() const;
    /// Makes the design look as the row says.
    void activate(const Entity* row);

    std::vector<DesignObject*> columns() const;
    bool shows(const Entity* row, const DesignObject* object) const;
    /// An object that is no column yet becomes one, and the other rows keep it as it is now.
    void show(Entity* row, DesignObject* object, bool shown);

    /// Makes it a configured design, or a standard one whose next save asks about the table.
    static void markConfigured(Document& document, bool configured);
    /// Turns the design into the ordinary design that a row describes. The table is gone afterwards.
    void reduceTo(const Entity* row);
};

}  // namespace Ks
