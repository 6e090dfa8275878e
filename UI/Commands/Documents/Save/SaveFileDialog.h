#pragma once

#include "UI/Commands/Documents/Save/SaveTargets.h"

#include <optional>

namespace Ks {
class Document;
}

namespace Ku {

class CommandContext;
class QTSaveFileOptionsCallback;

/// What can be said about the export of a configured design.
struct ConfigExport {
    enum Type { none = 0, configuredDesign = 1, activeConfiguration = 2 };
    Type type = none;
    bool isConfiguredDesign = false;
    bool isConfigurableAssembly = false;
    /// Its configured components can become configured designs of their own.
    bool offerConfiguredDesigns = false;
    bool asConfiguredDesigns = false;
    Ks::IString activeConfigurationName;
};

/// One question where to save: what is known and offered, and then the answer.
struct SaveQuestion {
    Ks::IString title;
    /// The proposed name.
    Ks::IString name;
    SaveFileDialogCloud cloud;
    SaveFileDialogLocal local;
    /// File types, as in "PNG (*.png);;JPEG (*.jpg *.jpeg)". None for designs, which have one.
    Ks::IString filters;
    /// The chosen one.
    Ks::IString fileType;
    /// Names a target for scripts, and is told the one that the user chose.
    CommandContext* context = nullptr;
    /// Without it, the place is the one where the dialog would open.
    bool show = true;
    bool isExport = false;
    bool offerDontSave = false;
    bool offerPartNumber = false;
    // Offered when they hold a value, which becomes the user's choice.
    std::optional<bool> replaceAllInstances, includeDrawings, includeConfigurationRules;
    ConfigExport configExport;
    /// The design that is saved.
    Ks::Document* document = nullptr;
    /// The member of a configured design that is saved alone.
    Ks::IString configurationId;
    /// Comments on the chosen file type.
    QTSaveFileOptionsCallback* callback = nullptr;
};

/// Where in the projects something is saved: what is known before the question, and the user's answer.
struct CloudPlace {
    Ks::IString title;
    /// The folder to begin in: the URN of a related design's place.
    Ks::IString relatedLocation;
    std::shared_ptr<Ks::CloudBrowser::Folder> folder;
    Ks::IString name;
    Ks::IString extension;
    Ks::IString description;
    /// Texts such as "milestone:Release 1".
    std::vector<Ks::IString> options;
    Ks::IString partNumber;

    bool show = true;
    bool offerDrawings = false;
    bool offerDontSave = false;
    bool offerPartNumber = false;
    bool offerConfigurationRules = false;
    Ks::Document* document = nullptr;
    /// The member of a configured design that is saved alone.
    Ks::IString configurationId;

    /// "NonCadAssetType" for files of other programs.
    Ks::IString assetType{};
    /// The user's answers about what goes along.
    bool includeDrawings = false;
    bool includeConfigurationRules = false;
};

/// Asks where to save.
class SaveFileDialog {
public:
    enum Result { dontSave = 0, confirmed = 1, cancelled = -1, notPossible = -2 };

    static int saveDialog(SaveQuestion& question);
    static int getFileNameAndProject(CloudPlace& place);
    /// There is no project to save to at the moment.
    static void showErrorMessage();

    SaveFileDialog() = delete;
};

}  // namespace Ku
