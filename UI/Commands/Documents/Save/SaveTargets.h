#pragma once

#include "Platform/Data/Cloud/Objects.h"

namespace Ku {

enum class SaveDialogSubdialogIntent {
    notOffered = 0,
    /// The user decides with a check box whether to save to this place.
    optional = 1,
    always = 2
};

/// A place where a file can be saved, with how it is offered and what the user has chosen.
struct SaveTarget {
    explicit SaveTarget(SaveDialogSubdialogIntent intent) : intent(intent) {}

    bool isChosen() const {
        return accepted && (intent == SaveDialogSubdialogIntent::always ||
                            (intent == SaveDialogSubdialogIntent::optional && chosen));
    }

    SaveDialogSubdialogIntent intent;
    /// The initial state of its check box.
    bool checkedByDefault = false;
    /// Whether the dialog was confirmed.
    bool accepted = false;
    bool chosen = false;
};

/// A file on this computer, as the target of a save.
struct SaveFileDialogLocal : SaveTarget {
    explicit SaveFileDialogLocal(SaveDialogSubdialogIntent intent) : SaveTarget(intent) {}
    explicit SaveFileDialogLocal(bool offered = false)
        : SaveTarget(offered ? SaveDialogSubdialogIntent::optional : SaveDialogSubdialogIntent::notOffered) {}
    /// Whether to write the file.
    bool enabled() const { return isChosen() && !path.empty(); }

    Ks::IString path;
};

/// An item of a project, as the target of a save.
struct SaveFileDialogCloud : SaveTarget {
    explicit SaveFileDialogCloud(const Ks::IString& defaultName = {})
        : SaveTarget(SaveDialogSubdialogIntent::always), defaultName(defaultName) {}
    bool enabled() const { return isChosen() && !name.empty(); }
    /// Returns the arguments for the import of a file, or null if the project or the folder is missing.
    std::shared_ptr<Ks::JSONNode> importDocumentArgs() const;

    Ks::IString defaultName;
    std::shared_ptr<Ks::CloudBrowser::Group> project;
    std::shared_ptr<Ks::CloudBrowser::Folder> folder;
    /// Without the extension, which is in `type`.
    Ks::IString name;
    Ks::IString type;
    Ks::IString assetType;
    Ks::IString description;
    /// The lineage of the item that gets the file as a new version. Empty for a new item.
    Ks::HString itemId;
    Ks::IString partNumber;
};

}  // namespace Ku
