#pragma once

#include "Platform/Data/Documents/DocumentQueries.h"

/// The checks before a save. Each tells or asks the user what he has to know. When the save must not go on,
/// it returns false, with an error in the status for scripts.
///
/// | | Save to a project | Save of a file | Save at closing | Save As to a file |
/// |---|---|---|---|---|
/// | `checkSavable`: the user may change the design | yes | | | |
/// | `checkComponents`: all changed components can be saved too | yes | yes | | yes |
/// | `checkNewerVersions`: no newer work is replaced | yes | yes | yes | if it is the same file |
/// | `checkNewerComponents`: the same for components only | | | | yes |
/// | `checkStillInProject`: nothing that is saved was deleted | yes | yes | yes | |
///
/// At closing, the question about unsaved changes has already named what can't be saved.
namespace Ku::Commands::Utils {

/// Refuses a design that is read-only, unless only its components are saved.
bool checkSavable(const Ks::Document* document, Ks::Status& status);
/// Tells the user which changed components are left out. An automated run is refused instead. `isStored` says
/// that the design itself is stored in any case, even if it is read-only, as with Save As.
bool checkComponents(const Ks::Document* document, Ks::Status& status, bool isStored = false);
/// Asks about each design that would take the place of newer work, see `Document::isOvertaken`. Sets
/// `asLatest` if the user wants to save over a newer version of the design itself. Refuses changes to an
/// earlier version unless `asLatest` is set, and tells the user how to keep them. When repeated after other
/// dialogs, asks only about versions that others have saved meanwhile.
bool checkNewerVersions(const Ks::Document* document, bool& asLatest, Ks::Status& status,
                        bool isRepeated = false);
bool checkNewerComponents(const Ks::Document* document, Ks::Status& status, bool isRepeated = false);
/// Asks whether the save should bring deleted designs back.
bool checkStillInProject(Ks::Document* document, Ks::Status& status);

/// Called when a design was saved and will be closed. Returns false, and tells the user, when this would lose
/// changes of components that can't be saved. The user has already agreed to lose those of the `known` ones.
bool checkNothingElseLeftOut(Ks::Document* document, const Ks::Utility::UnsavableDocuments& known);

}  // namespace Ku::Commands::Utils
