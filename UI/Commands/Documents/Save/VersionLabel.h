#pragma once

#include "UI/Commands/Documents/Save/SaveSteps.h"

namespace Ku::Commands::Utils {

/// The description and the milestone of the versions that a save makes.
struct VersionLabel {
    Ks::IString description;
    /// The description of components that are saved together with the design.
    Ks::IString componentDescription;
    bool isMilestone = false;
    bool isDefaultName = false;
    Ks::IString milestoneName;
    /// By lineage, whether a design that is saved becomes a milestone too.
    std::map<Ks::IString, bool> milestoneDocuments;

    /// Takes the caller's description, or else asks the user. Returns false when he cancels or the design
    /// can't be saved any more.
    bool choose(Ks::Document* document, const DocumentUtils::SaveOptions& options, ConfigurationState state,
                Ks::Status& status);
    /// Labels the designs that are saved. Adds the label to the arguments of the running command.
    void apply(Ks::Document* document, const std::vector<Ks::Document*>& saved,
               CommandContext* context) const;

private:
    bool ask(Ks::Document* document, const DocumentUtils::SaveOptions& options, ConfigurationState state,
             const Ks::IString& usual);
};

/// The lineages of the designs whose new versions get a name, as the arguments "extUrn", "extUrn2" and so on.
/// Empty if all of them do. A recording needs them, since a save without dialogs gives the name to all.
std::vector<std::pair<const Ks::UniqueString*, Ks::IString>> namedAmong(
    const std::vector<Ks::Document*>& saved);

}  // namespace Ku::Commands::Utils
