#include "Platform/Base/UniqueString.h"

#include <shared_mutex>

namespace Ks {

const UniqueString* UniqueString::find(std::string_view name, bool create) {
    // Never destroyed, since static objects of other libraries may use names until the program has ended.
    static auto& mutex = *new std::shared_mutex;
    static auto& names = *new std::unordered_map<std::string_view, const UniqueString*>;
    {
        std::shared_lock lock(mutex);
        if (const auto found = names.find(name); found != names.end())
            return found->second;
    }
    if (!create)
        return nullptr;
    std::unique_lock lock(mutex);
    if (const auto found = names.find(name); found != names.end())
        return found->second;
    const auto* made = new UniqueString(name);
    names.emplace(made->name(), made);
    return made;
}

}  // namespace Ks
