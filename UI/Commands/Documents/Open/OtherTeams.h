#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {
class Document;
}

namespace Ku::Commands {

/// Whether the design belongs to another hub than the one that the user works in.
bool isInOtherTeam(const Ks::Document* document);
/// "Team > Project" for people; empty when the place isn't known.
Ks::IString teamAndPlace(const Ks::Document* document);
std::vector<Ks::Document*> referencesInOtherTeams(Ks::Document* document);

}  // namespace Ku::Commands
