#pragma once

#include "Platform/Data/Service/Records.h"

namespace Ks::Store {

/// Which versions of its components a stored design shows, at all levels. The present state of a design has
/// the newest components. Each of its versions has those with which it was saved.
/// `EarlierVersions::shownThrough` also takes into account the versions that users have chosen for single
/// components.
class Composition {
public:
    /// All components in their newest versions.
    Composition() = default;
    /// The components with which this version was saved. The properties of the version have, as "shown",
    /// those that were neither the newest nor named by its references.
    static Composition savedIn(const HString& versionUrn);
    /// The versions that were the newest ones at this time.
    static Composition at(Time time);
    /// These versions, and the newest ones of all other components. With an empty list, everything is newest.
    static Composition of(const std::vector<HString>& versionUrns);

    bool isNewest() const { return !data_; }
    /// Returns the version of a component, or its lineage for the newest one.
    HString shown(const HString& lineageUrn) const;
    /// Returns the id of the upload that has yet to bring the component's version. Until then, `shown`
    /// returns an older one. Empty if the version has arrived.
    HString awaited(const HString& lineageUrn) const;
    /// Whether a component has yet to come with this upload.
    bool awaits(const HString& upload) const;
    /// Tells apart the files of designs that show different components. The same for equal compositions.
    HString id() const { return data_ ? data_->id : HString(); }
    bool operator==(const Composition& other) const { return id() == other.id(); }
    auto operator<=>(const Composition& other) const { return id() <=> other.id(); }

private:
    struct Data {
        HString id;
        /// The time at which components that aren't in `versions` were the newest; 0 for now.
        Time time = 0;
        /// The versions of components, or the ids of their uploads, by lineage.
        std::map<HString, HString> versions;
    };
    static Composition make(Data data);
    std::shared_ptr<const Data> data_;
};

}  // namespace Ks::Store
