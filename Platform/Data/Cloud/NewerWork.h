#pragma once

#include "Platform/Data/Documents/Links.h"

namespace Ks {

/// Newer work on a design than what another one shows, which is open. This is the place to ask whether
/// components, drawings and derived designs are up to date.
struct NewerWork {
    enum Remedy {
        /// Update References shows it, unless the open design is read-only.
        update,
        /// A design in between has taken older geometry. It has to be updated and saved first.
        updateBetween,
        /// It isn't in its project yet, or the project has lost it.
        store,
        /// The project has lost it, but the open design shows it.
        recover,
        /// The design is a configuration that was deleted from its table, so it will never change.
        replace,
        /// The design has to be restored, or the user needs access to it, as the reason says.
        restore,
        /// The user has chosen the older version, or the design that shows it is an earlier version or a
        /// deleted configuration. Or the design is missing, as the reason says.
        none
    };
    Remedy remedy = update;
    /// The link that shows the older state.
    std::shared_ptr<LinkInfo> link;
    /// The newest version of the design. This can be one that waits for its upload.
    HString urn;
    /// The name of the design with the newer work. For `updateBetween`, that of the one in between.
    IString name;
    /// What has to be done about it. Empty if the remedy says all.
    IString reason;
    /// The names of the designs that lead to it, from the open one.
    std::vector<IString> way;
    /// Why an update keeps the older version, if a user has chosen that or has opened an earlier version.
    IString whyFixed;

    /// Returns only what has the remedies `update`, `updateBetween` and `replace` and doesn't need a save
    /// that is refused to the user, so quickly that it can be called after each change. While the service is
    /// slow, doesn't look into designs that aren't open.
    static std::vector<NewerWork> forNotice(const Document& open);
    /// Returns everything, at all levels.
    static std::vector<NewerWork> all(const Document& open);
};

}  // namespace Ks
