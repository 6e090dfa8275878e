/*
 * Finds the missing components that leave gaps in a picture of a design, and turns them into one
 * error. `checkPicture` gets their links from `missingInPicture`, reduces these to distinct names
 * and lets `listOf` shorten them for the message. If no link is found, it returns a default
 * `Status`.
 */
#include "Platform/Data/Cloud/PictureChecks.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/Links.h"

#include <boost/format.hpp>

namespace Ks::MissingXRefUtil {

std::vector<std::shared_ptr<LinkInfo>> missingInPicture(const Document& document) {
    // Mostly no design is missing, and the links tell that much sooner than thousands of components.
    if (!buComputeNeeded(&document))
        return {};
    std::vector<std::shared_ptr<LinkInfo>> missing;
    std::set<const Comp::Component*> seen;
    const std::function<void(const Comp::Component*)> search = [&](const Comp::Component* component) {
        // A component placed many times is searched once, so its missing links aren't collected
        // again for each placement.
        if (!component || !seen.insert(component).second)
            return;
        for (const auto* const instance : component->instances()) {
            // This also skips what lies below a hidden instance, unless a visible one leads to the
            // same component.
            if (!instance->isVisible())
                continue;
            if (const auto* const shown = instance->targetComponent())
                search(shown);
            else if (const auto link = instance->linkInfo())
                missing.push_back(link);
        }
    };
    search(Comp::rootComponentOf(document.activeAsset()));
    return missing;
}

Status checkPicture(const Document& document) {
    // Several links can have the same shown name, which the message should give once.
    std::set<IString> names;
    for (const auto& link : missingInPicture(document))
        names.insert(DesignStates::get()->shownName(*link));
    if (names.empty())
        return {};
    return StatusCode::makeError(StringTable::getLocalizedString(
                                     "KsData", "PictureLacksComponents",
                                     "Nothing was written, because these components can't be shown now: ") +
                                 listOf({names.begin(), names.end()}, L", "));
}

IString listOf(const std::vector<IString>& lines, const IString& separator) {
    constexpr std::size_t most = 8;
    IString list;
    for (std::size_t i = 0; i < std::min(lines.size(), most); ++i)
        list += (i ? separator : L"") + lines[i];
    // Ten lines give the first eight and then "and 2 more"; exactly eight are listed without this
    // ending.
    if (lines.size() > most)
        list += separator +
                (boost::wformat(StringTable::getLocalizedString("KsData", "MoreLines", "and %1% more")) %
                 (lines.size() - most))
                    .str();
    return list;
}

}  // namespace Ks::MissingXRefUtil
