/*
 * Stores the structure type of a document in a custom flag and, where the design has settings,
 * also in their sub type. On reading, a sub type of 1 or 2 wins over the flag.
 */
#include "Platform/Data/Documents/DesignExperience.h"

#include "Platform/Data/Documents/AssetSettings.h"

namespace Ks {

static const HString prefix = "DesignExperience.";

StrongRef<DesignExperience> DesignExperience::create(Document* document) {
    if (!document)
        return {};
    if (document->getCustomFlag(prefix + "structure").empty())
        document->setCustomFlag(prefix + "structure", "2");
    return new DesignExperience(document);
}

StrongRef<DesignExperience> DesignExperience::find(Document* document) {
    const bool has = document && !document->getCustomFlag(prefix + "structure").empty();
    return has ? new DesignExperience(document) : nullptr;
}

// Sub types 1 and 2 stand for the types 0 and 1; with another value or without settings, the flag
// decides.
EDocumentStructureType DesignExperience::getDocumentStructureType() const {
    const auto* const settings = CommonData::CommonDataAssetSettings::of(document_->asset(0));
    const int subType = settings ? settings->DesignSubType() : 0;
    return EDocumentStructureType(subType == 1 || subType == 2 ? subType - 1 : number("structure"));
}

void DesignExperience::setDocumentStructureType(EDocumentStructureType type) {
    number("structure", int(type));
    auto* const settings = CommonData::CommonDataAssetSettings::of(document_->asset(0));
    // Hybrid has no sub type of its own: 0 makes the getter fall back to the flag, which was
    // written above.
    const int subType = type == EDocumentStructureType::hybrid ? 0 : int(type) + 1;
    if (!settings || settings->DesignSubType() == subType)
        return;
    // Changing the sub type must not make an unchanged document count as changed.
    const bool wasClean = !document_->isDirty();
    settings->DesignSubType(subType);
    if (wasClean)
        document_->clearChange();
}

// A missing flag reads as 0.
int DesignExperience::number(const HString& key) const {
    return std::atoi(document_->getCustomFlag(prefix + key).c_str());
}

void DesignExperience::number(const HString& key, int value) {
    document_->setCustomFlag(prefix + key, std::to_string(value));
}

}  // namespace Ks
