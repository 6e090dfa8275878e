#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {
class DesignState;
class Document;
}  // namespace Ks

/// Tells users why a design can't be saved. The texts are rich text.
namespace Ku::Commands::Utils {

/// Shows a notice, in place of an earlier one with the same id.
void notify(const wchar_t* id, const Ks::IString& text);

/// If the design is read-only, tells the user why it can't be saved where it is and what to do, and returns
/// true.
bool tellWhyUnsavable(const Ks::Document* document);
/// Does the same for a user who has tried to save although that is disabled. If the design is an earlier
/// version or a file on this computer, or only components have changes, tells him that.
void tellWhySaveIsDisabled(const Ks::Document* document);

/// The changed components that can't be saved now.
std::vector<const Ks::Document*> unsavableComponents(const Ks::Document* document);
/// Says how the user can give a component, with his changes, a design of its own.
Ks::IString useSaveAsAndReplace();
/// Says how the user can keep his changes to components that can't be saved.
Ks::IString howToKeep(const std::vector<const Ks::Document*>& components);
/// Lists components that can't be saved, with the reasons and what helps. Save As of their assembly leaves
/// them out.
Ks::IString listOfUnsaved(const std::vector<const Ks::Document*>& components);
/// Returns this list for `unsavableComponents`. Empty if there are none.
Ks::IString leftOutComponents(const Ks::Document* document);
/// Tells the user about them. Returns false if there are none.
bool tellUnsavableComponents(const Ks::Document* document);

/// Returns the result of `distinctName`.
Ks::IString shownName(const Ks::Document* document);
/// Returns the name of the user who has reserved the design.
Ks::IString reservationHolder(const Ks::Document* document);
Ks::IString lockedText(const Ks::Document* document);
/// Returns why nobody can save to the design's place any more, such as "The project was deleted". Empty if
/// only this user can't save there.
Ks::IString whyPlaceIsClosed(const Ks::DesignState& state);
/// Says how to keep a design that can't be copied to another place, because it would refer to designs that
/// may not be used there.
Ks::IString useArchiveInstead();

}  // namespace Ku::Commands::Utils
