#pragma once

#include "Platform/Base/Text.h"

#include <type_traits>

namespace Ks::Strings {

/// The element that a person means by `text`: the one with exactly this name, else the first with a name that
/// begins with it. Case doesn't matter. `names` lists the names of an element.
template <class Elements, class Names>
auto bestMatch(const Elements& elements, std::wstring_view text, const Names& names) {
    std::decay_t<decltype(*std::begin(elements))> beginning{};
    if (text.empty())
        return beginning;
    for (const auto& element : elements) {
        for (const IString& name : names(element)) {
            if (equalIgnoringCase(name, text))
                return element;
            if (!beginning && name.size() > text.size() &&
                equalIgnoringCase(name.substr(0, text.size()), text))
                beginning = element;
        }
    }
    return beginning;
}

}  // namespace Ks::Strings
