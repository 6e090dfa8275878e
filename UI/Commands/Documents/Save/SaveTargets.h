#pragma once

#include "Platform/Data/Cloud/Objects.h"

namespace Ku {

enum class SaveDialogSubdialogIntent {
    notOffered = 0,
    /// The user chooses it with a check box.
    optional = 1,
    always = 2
};

/// Somewhere a file can be saved to: how it is offered, and what the user chose.
struct SaveTarget {
    explicit SaveTarget(SaveDialogSubdialogIntent intent) : intent(intent) {}

    bool isChosen() const {
        return accepted && (intent == SaveDialogSubdialogIntent::always ||
                            (intent == SaveDialogSubdialogIntent::optional && chosen));
    }

    SaveDialogSubdialogIntent intent;
    /// The state in which its check box appears.
    bool checkedByDefault = false;
    /// The dialog was confirmed.
    bool accepted = false;
    bool chosen = false;
};

/// A file on this computer.
struct SaveFileDialogLocal : SaveTarget {
    explicit SaveFileDialogLocal(SaveDialogSubdialogIntent intent) : SaveTarget(intent) {}
    explicit SaveFileDialogLocal(bool offered = false)
        : SaveTarget(offered ? SaveDialogSubdialogIntent::optional : SaveDialogSubdialogIntent::notOffered) {}
    /// Whether to save there.
    bool enabled() const { return isChosen() && !path.empty(); }

    Ks::IString path;
};

/// An item of a project.
struct SaveFileDialogCloud : SaveTarget {
    explicit SaveFileDialogCloud(const Ks::IString& defaultName = {})
        : SaveTarget(SaveDialogSubdialogIntent::always), defaultName(defaultName) {}
    bool enabled() const { return isChosen() && !name.empty(); }
    /// What the import of a file wants to know. Null without a project and a folder.
    std::shared_ptr<Ks::JSONNode> importDocumentArgs() const;

    Ks::IString defaultName;
    std::shared_ptr<Ks::CloudBrowser::Group> project;
    std::shared_ptr<Ks::CloudBrowser::Folder> folder;
    /// Without the extension, which is in `type`.
    Ks::IString name;
    Ks::IString type;
    Ks::IString assetType;
    Ks::IString description;
    /// The lineage of an item that the file becomes a version of; empty for a new item.
    Ks::HString itemId;
    Ks::IString partNumber;
    /// What the caller wants to be told about the save: "milestone:Release 1".
    std::vector<Ks::IString> options;
};

}  // namespace Ku
