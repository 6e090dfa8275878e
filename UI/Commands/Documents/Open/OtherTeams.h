#pragma once

#include "Platform/Base/Text.h"

#include <filesystem>
#include <vector>

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// Whether the design is in a project, or contains one that is. Saved in another team, it could not be opened
/// by everybody there.
bool belongsToTeam(Ks::Document* document);
/// Whether the design belongs to another hub than the current one.
bool isInOtherTeam(const Ks::Document* document);
/// Returns "Team > Project" for messages. Empty when the place isn't known.
Ks::IString teamAndPlace(const Ks::Document* document);
std::vector<Ks::Document*> referencesInOtherTeams(Ks::Document* document);
/// Whether the design in this cached file shows components of other teams, so that Save As refuses it. Those
/// that the user has saved elsewhere don't count.
bool showsOtherTeams(const std::filesystem::path& file);

}  // namespace Ku::Commands
