/*
 * Reads, sets and creates the part numbers of designs and collects the properties that are stored
 * with each version. The number belongs to the root component; a document without one reads as
 * empty and ignores a new number. versionProperties writes the JSON in which isStored later looks
 * for a number.
 */
#include "Platform/Data/Documents/PartNumbers.h"

#include "Platform/Base/Json.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DesignExperience.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtCore/QDateTime>

#include <mutex>

namespace Ks::PartNumbers {

IString of(const Document& document) {
    const Comp::Component* const root = Comp::rootComponentOf(document.findAsset(veltraAssetType));
    return root ? root->partNumber() : IString();
}

void set(Document& document, const IString& number) {
    if (Comp::Component* const root = Comp::rootComponentOf(document.findAsset(veltraAssetType)))
        root->partNumber(number);
}

IString next() {
    static std::mutex mutex;
    static qint64 last = 0;
    const std::lock_guard lock(mutex);
    // Two calls in the same millisecond, or after the clock was set back, count on from the last
    // value: with the last at 1000 and the clock at 998, the result is 1001. The lock keeps
    // threads from getting the same one.
    last = std::max(last + 1, QDateTime::currentMSecsSinceEpoch());
    return QDateTime::fromMSecsSinceEpoch(last).toString("yyyy-MM-dd-HH-mm-ss-zzz").toStdWString();
}

bool isStored(const IString& number, const HString& lineageUrn) {
    // Looks through all versions, not only the newest.
    return std::ranges::any_of(LocalService::get()->versions(lineageUrn), [&](const Store::Version& version) {
        return JSONNode(version.properties)["partNumber"].asIString() == number;
    });
}

static const char* kindOf(Document& document) {
    const auto experience = DesignExperience::find(&document);
    const auto structure =
        experience ? experience->getDocumentStructureType() : EDocumentStructureType::hybrid;
    // Only an existing experience can give `part`, since the default is `hybrid`, so the pointer
    // is valid here.
    if (structure == EDocumentStructureType::part)
        return experience->getSubType() == DesignExperience::sheetMetal ? "sheetMetal" : "part";
    return structure == EDocumentStructureType::assembly ? "assembly" : nullptr;
}

HString versionProperties(Document& document) {
    static const auto& noVersions = *new std::vector<HString>;
    JSONNode properties("{}");
    if (const IString number = of(document); !number.empty())
        properties["partNumber"] = number;
    if (const char* const kind = kindOf(document))
        properties["designKind"] = kind;
    // Lists the versions that pinned links keep. Without any, "keeps" is absent.
    for (const auto& [name, link] : document.linkMgr()->allLinkInfos()) {
        for (const HString& version : EarlierVersions::isPinned(*link) ? link->keptVersions() : noVersions)
            properties["keeps"].push_back(version);
    }
    return properties.stringify();
}

}  // namespace Ks::PartNumbers
