/*
 * Works out which version of a component a stored design shows. The factory functions gather
 * chosen versions and a time, and `make` freezes them in shared constant data, so copies are cheap
 * and can't change each other. `shown` looks for a chosen version first, then goes by the time,
 * and at last returns the lineage, which stands for the newest version.
 */
#include "Platform/Data/Service/Composition.h"

#include "Platform/Base/Json.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks::Store {

Composition Composition::make(Data data) {
    Composition made;
    made.data_ = std::make_shared<const Data>(std::move(data));
    return made;
}

Composition Composition::savedIn(const HString& versionUrn) {
    const LocalService& service = *LocalService::get();
    const auto version = service.version(versionUrn);
    if (!version)
        return {};
    Data data{.id = versionUrn, .time = version->created};
    for (const Reference& reference : service.references(versionUrn)) {
        // References without a version number add nothing here, so such a component is found by
        // time.
        if (reference.kind == "XREF" && reference.toVersion)
            data.versions[reference.toItemId] = versionId(reference.toItemId, reference.toVersion);
    }
    const JSONNode properties(version->properties);
    // These entries are read after the references and replace theirs for the same component.
    for (const JSONRef& component : properties["shown"].children()) {
        const HString shown = component.asHString();
        // A component that was saved together with the design may have arrived later.
        const auto uploaded = isVersionId(shown) ? std::nullopt : service.version(shown);
        data.versions[component.name()] = uploaded ? uploaded->id : shown;
    }
    return make(std::move(data));
}

// Time 0 means now, so it gives the composition without data.
Composition Composition::at(Time time) {
    return time ? make({.id = std::to_string(time), .time = time}) : Composition();
}

Composition Composition::of(const std::vector<HString>& versionUrns) {
    Data data;
    for (const HString& version : versionUrns) {
        if (!isVersionId(version))
            continue;
        data.id += version + " ";
        data.versions[lineageOfVersion(version)] = version;
    }
    return data.versions.empty() ? Composition() : make(std::move(data));
}

HString Composition::shown(const HString& lineageUrn) const {
    if (!data_)
        return lineageUrn;
    if (const auto found = data_->versions.find(lineageUrn);
        found != data_->versions.end() && isVersionId(found->second))
        return found->second;
    if (data_->time) {
        // The first match is returned, which relies on versions being listed newest first. With
        // versions from times 30, 20 and 10, time 25 gives the one from 20.
        for (const Version& version : LocalService::get()->versions(lineageUrn)) {
            if (version.created <= data_->time)
                return version.id;
        }
    }
    return lineageUrn;
}

HString Composition::awaited(const HString& lineageUrn) const {
    if (!data_)
        return {};
    const auto found = data_->versions.find(lineageUrn);
    return found == data_->versions.end() || isVersionId(found->second) ? HString() : found->second;
}

bool Composition::awaits(const HString& upload) const {
    return data_ && std::ranges::any_of(data_->versions,
                                        [&](const auto& component) { return component.second == upload; });
}

}  // namespace Ks::Store
