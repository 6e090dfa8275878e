#pragma once

#include "UI/Commands/Documents/Save/SaveTargets.h"

#include <optional>

namespace Ks {
class Document;
}

namespace Ku {

class CommandContext;
class QTSaveFileOptionsCallback;

/// What the export dialog offers for a design with configurations or with configured components, and what the
/// user has chosen there. For other designs, nothing is set.
struct ConfigExport {
    enum Type { none = 0, configuredDesign = 1, activeConfiguration = 2 };
    Type type = none;
    bool isConfiguredDesign = false;
    bool isConfigurableAssembly = false;
    /// Whether its configured components can be exported as configured designs.
    bool offerConfiguredDesigns = false;
    bool asConfiguredDesigns = false;
    Ks::IString activeConfigurationName;
};

/// The question where to save something: what is known and offered and, after the dialog, the user's answer.
struct SaveQuestion {
    Ks::IString title;
    /// The proposed name.
    Ks::IString name;
    SaveFileDialogCloud cloud;
    SaveFileDialogLocal local;
    /// The file types to choose from, as in "PNG (*.png);;JPEG (*.jpg *.jpeg)". Empty if there is no choice,
    /// for example when a design is saved in a project.
    Ks::IString filters;
    /// The chosen file type.
    Ks::IString fileType;
    /// The arguments of the command. A script gives the target there. For recordings, the path is added if
    /// the user has chosen a file on this computer.
    CommandContext* context = nullptr;
    /// If false, no dialog is shown, and the result is the place that it would propose.
    bool show = true;
    bool isExport = false;
    bool offerDontSave = false;
    bool offerPartNumber = false;
    // Options that are offered if they have a value. The value then becomes the user's choice.
    std::optional<bool> replaceAllInstances, includeDrawings, includeConfigurationRules;
    ConfigExport configExport;
    /// The design that is saved.
    Ks::Document* document = nullptr;
    /// The name of the configuration, if only one of a configured design is saved.
    Ks::IString configurationId;
    /// Supplies the notes that the dialog shows about the chosen file type; null for a dialog without notes.
    QTSaveFileOptionsCallback* callback = nullptr;
};

/// A place in the projects where something is saved: what is known before the question, and then the user's
/// answer.
struct CloudPlace {
    Ks::IString title;
    /// The URN of the folder where the dialog starts if `folder` is null.
    Ks::IString relatedLocation;
    std::shared_ptr<Ks::CloudBrowser::Folder> folder;
    Ks::IString name;
    Ks::IString extension;
    Ks::IString partNumber;

    bool show = true;
    bool offerDrawings = false;
    bool offerDontSave = false;
    bool offerPartNumber = false;
    bool offerConfigurationRules = false;
    Ks::Document* document = nullptr;
    /// The name of the configuration, if only one of a configured design is saved.
    Ks::IString configurationId;

    /// "NonCadAssetType" for files of other programs, and empty for designs.
    Ks::IString assetType{};
    /// Whether the user wants to copy the drawings and the configuration rules too.
    bool includeDrawings = false;
    bool includeConfigurationRules = false;
};

/// Asks where to save.
class SaveFileDialog {
public:
    enum Result { dontSave = 0, confirmed = 1, cancelled = -1, notPossible = -2 };

    static int saveDialog(SaveQuestion& question);
    static int getFileNameAndProject(CloudPlace& place);
    /// Stores a picture where the user has confirmed `question`. All pictures of a design are proposed under
    /// its name, so one with this name gets a number. Only a name that the user has entered can be that of a
    /// picture to replace.
    static void importPicture(const std::filesystem::path& file, SaveQuestion question, Ks::Status& status);
    /// Tells the user that nothing can be saved now, because the chosen folder isn't available.
    static void showErrorMessage();

    SaveFileDialog() = delete;
};

}  // namespace Ku
