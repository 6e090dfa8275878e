#include "UI/Client/Framework/UIOptionGroups.h"

namespace Ku {

#define GROUP(Group)                       \
    Group* Group::get() {                  \
        static auto* instance = new Group; \
        return instance;                   \
    }
GROUP(UIBaseOptionGroup)
GROUP(UIBaseOptionGroupDI)
GROUP(UIInternalOptionGroup)
GROUP(UIMainDashboardOptionGroup)
GROUP(UIInputDeviceOptionGroup)
#undef GROUP

std::vector<Ks::IString> UIBaseOptionGroup::singleUseGlobalOptionsKeyVec() const {
    std::vector<Ks::IString> keys;
    for (const Ks::JSONRef& key : Ks::JSONNode(singleUseKeys_()).children())
        keys.push_back(key.asIString());
    return keys;
}

bool UIBaseOptionGroup::singleUseGlobalOptionsKeyVecContains(const Ks::IString& key) const {
    const auto keys = singleUseGlobalOptionsKeyVec();
    return std::find(keys.begin(), keys.end(), key) != keys.end();
}

void UIBaseOptionGroup::addSingleUseGlobalOptionsToVec(const Ks::IString& key) {
    if (singleUseGlobalOptionsKeyVecContains(key))
        return;
    Ks::JSONNode keys(singleUseKeys_());
    keys.push_back(key);
    singleUseKeys_(keys.stringify());
}

void UIBaseOptionGroup::removeOldSingleUseGlobalOptionsKeysFromVec(const Ks::IString& key) {
    Ks::JSONNode keys("[]");
    for (const Ks::IString& other : singleUseGlobalOptionsKeyVec()) {
        if (other != key)
            keys.push_back(other);
    }
    singleUseKeys_(keys.stringify());
}

bool UIBaseOptionGroup::getEnvironmentVisited(const Ks::IString& environment, Ks::JSONNode& notes) const {
    const Ks::JSONNode all(environments_());
    const Ks::JSONRef found = all[Ks::ToHString(environment)];
    if (!found.isValid())
        return false;
    notes = Ks::JSONNode(found);
    return true;
}

void UIBaseOptionGroup::environmentVisited(const Ks::IString& environment) {
    Ks::JSONNode all(environments_());
    if (all.exists(Ks::ToHString(environment)))
        return;
    all[Ks::ToHString(environment)].makeEmptyObject();
    environments_(all.stringify());
}

void UIBaseOptionGroup::addEnvironmentKey(const Ks::IString& environment, const Ks::HString& key,
                                          const Ks::HString& value) {
    Ks::JSONNode all(environments_());
    all[Ks::ToHString(environment)][key] = value;
    environments_(all.stringify());
}

}  // namespace Ku
