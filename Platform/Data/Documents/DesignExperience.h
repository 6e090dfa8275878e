#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks {

enum class EDocumentStructureType { part = 0, assembly = 1, hybrid = 2 };

/// The kind of design that the user has chosen. It is saved with the document; designs that were made without
/// a choice have none.
class DesignExperience : public RefCounted {
public:
    /// Returns the document's object, and makes it if there is none.
    static StrongRef<DesignExperience> create(Document* document);
    static StrongRef<DesignExperience> find(Document* document);

    EDocumentStructureType getDocumentStructureType() const;
    /// Sets the kind of a new design. `DesignSubType` in its settings gets it too: 1 for a part, 2 for an
    /// assembly, 0 for a hybrid. Later conversions change only `DesignSubType`.
    void setDocumentStructureType(EDocumentStructureType type);
    static constexpr int sheetMetal = 1;
    /// The kind of part: 0 standard, 1 sheet metal. If the user has not chosen one, it is 64 for a design
    /// with parts and assemblies, or else 32.
    int getSubType() const { return number("subType"); }
    void setSubType(int subType) { number("subType", subType); }

private:
    explicit DesignExperience(Document* document) : document_(document) {}
    int number(const HString& key) const;
    void number(const HString& key, int value);

    const StrongRef<Document> document_;
};

}  // namespace Ks
