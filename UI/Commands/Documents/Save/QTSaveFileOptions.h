#pragma once

#include "UI/Commands/Documents/Save/QTSaveFileOptionsCallback.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"
#include "UI/Commands/Widgets/QTCheckBox.h"

#include <QtWidgets/QComboBox>
#include <QtWidgets/QLineEdit>

namespace Ku {

/// The dialog for saves to projects and for exports. It asks for a name, a file type and a place, depending
/// on what the question offers.
class QTSaveFileOptions : public QTFolderBrowser {
    Q_OBJECT
public:
    /// The question has to outlive the dialog.
    static std::shared_ptr<QTSaveFileOptions> create(SaveQuestion& question);
    ~QTSaveFileOptions() override;

    /// Loads the projects and opens the proposed folder at once, for a dialog that is not shown.
    void loadProjectList();
    bool isCloudSaveChosen() const;
    bool isLocalSaveChosen() const;
    /// Returns the entered name without spaces at its end. A design without a name gets the date and time as
    /// its name.
    QString getEditedName() const;
    QString getFileType() const { return m_comboType ? m_comboType->currentText() : QString(); }
    bool hasSeveralFileTypes() const { return m_comboType && m_comboType->count() > 1; }
    /// Returns "dwg" for "DWG Files (*.dwg)".
    static QString extensionOf(const QString& fileType);
    /// Returns the name that the dialog proposes at first: `SaveQuestion::name`, without what file names
    /// can't contain.
    static Ks::IString proposedName(const SaveQuestion& question);
    /// Returns the path for a file on this computer.
    std::filesystem::path getLocalSavePath() const;
    /// Returns the new part number; empty if the copy shares that of the original design.
    QString getPartNumber() const;
    bool replaceAllInstances() const { return isChecked(m_replaceAllInstancesCheck); }
    bool isIncludeDrawingsChecked() const { return isChecked(m_IncludeDrawingsButton); }
    bool isIncludeConfigRulesChecked() const { return isChecked(m_IncludeConfigRulesButton); }
    bool isExportAsConfiguredDesignsChecked() const { return isChecked(m_ExportAsConfiguredDesignsButton); }

    void showFileFilterStatus(QTSaveFileOptionsCallback::StatusKind kind, const Ks::IString& richText,
                              bool block);
    void hideFileFilterStatus();

    /// Whether the user ticked Replace All Instances in the last dialog that offered it.
    static bool lastReplaceAllInstances();
    /// Makes the next export start with the first file type again. Called after a sign-out.
    static void resetLastExportTypeIndex();
    /// Makes the next dialogs start with the usual choices about drawings and instances. Called after a
    /// sign-out.
    static void forgetChoices();

protected:
    void connectEvents() override;
    void accept() override;
    QWidget* getQWidget() override { return m_editName; }
    void resizeEvent(QResizeEvent* event) override;

    bool setPath(FolderPath path) override;
    void saveUISize() override;
    void selectLastUsedProject() override;
    void initializeAfterContentError() override;
    void getLastFolderPath(std::vector<Ks::HString>& ids) override;
    bool shouldEnableActionButton() const override;
    void onFolderChanged() override { updateLabels(); }
    void onFolderSelected(std::shared_ptr<Folder>) override { updateLabels(); }
    void onProjectSelected(std::shared_ptr<Group> project, const int& projectCount) override;
    void updateLabels() override;
    void onSetOffline(bool offline) override;

    // These controls don't exist in every dialog, so their signals are connected where they are created.
    void on_checkLocalSave_clicked();
    void on_labelLocalSavePath_textChanged();
    void on_checkSaveIn_clicked();
    void on_BrowseLocalSave_clicked();

protected Q_SLOTS:
    void on_ExpandButton_clicked();
    void on_folderSelection_selectionChanged(const QItemSelection& selected,
                                             const QItemSelection& unselected);
    void on_editName_textChanged();
    void save();
    void dontSave();
    void fileTypeChanged(const QString& fileType);
    void configIndexChanged(int index);
    void partNumberTypeChanged(int index);

private:
    explicit QTSaveFileOptions(SaveQuestion& question);

    // ---- the parts of the dialog, from top to bottom
    void build();
    void beginSection();
    void buildConfigExport();
    void buildName();
    void buildFileTypes();
    void buildPartNumber();
    void buildLocation();
    void buildLocalTarget();
    void buildOptions();
    void buildButtons();
    QLabel* addLabel(const Ks::IString& text, const char* objectName = "");
    /// Adds a label for a warning or a note about the field above it. Hidden while there is no text.
    QLabel* addHint(const char* objectName, const char* look);
    static void showHint(QLabel* label, const QString& text);

    void proposeName(const Ks::IString& name);
    void fillFileTypes();
    void updateExportAsConfiguredDesigns(const QString& fileType);
    void askCallback();
    void updateTargets();
    void setCloudSaveEnabled(bool enabled);
    void setLocationExpanded(bool expanded);
    void showExpandIcon();
    void fitHeight();
    void rememberPlace();
    void explainOffline();
    static bool isChecked(const QCheckBox* box) { return box && box->isChecked(); }
    QString nameProblem() const;
    bool isNameTaken() const;
    QString localFolderProblem() const;
    /// Asks before a file is replaced. Returns false when the user refuses.
    bool mayWriteLocalFile();

    void updateIncludeDrawings();
    void setIncludeDrawings(const Ks::IString& text, const Ks::IString& tooltip, bool available);
    /// Visible when the service can't tell which drawings there are.
    QPointer<QLabel> m_drawingsErrorIcon;

    SaveQuestion& m_question;
    /// `m_contentLayout` is the section that is being built. `m_hideableUI` contains the lists of projects
    /// and folders.
    QPointer<QVBoxLayout> m_mainLayout, m_contentLayout;
    QPointer<QWidget> m_hideableUI;
    QPointer<QLineEdit> m_editName, m_partNumberEdit;
    QPointer<QLabel> m_labelNameWarning, m_hiddenFileLabelWarning, m_labelLocationWarning,
        m_labelLocalWarning;
    QPointer<QLabel> m_labelReminder, m_labelInstruction, m_labelFixedFolder;
    QPointer<QLabel> m_statusIcon, m_statusLabel;
    QPointer<QComboBox> m_comboType, m_configExportType, m_partNumberType;
    QPointer<QTPathControl> m_pahSaveIn;
    QPointer<ElideLabel> m_ExpandButton, m_labelLocalSavePath;
    QPointer<QCheckBox> m_checkSaveIn, m_checkLocalSave, m_ExportAsConfiguredDesignsButton,
        m_replaceAllInstancesCheck;
    QPointer<QPushButton> m_BrowseLocalSave;
    QPointer<QTCheckBox> m_IncludeDrawingsButton, m_IncludeConfigRulesButton;
    bool m_bBlockNextSave = false;
    /// The id of the listed file whose name was last copied to the name field. When the list is updated, the
    /// name isn't copied again, since the user may have changed it.
    QString m_fileOfName;
    /// The name for which the user has pressed Return while the service was still sending the place.
    std::optional<QString> m_nameWithoutPlace;
    /// The file that the user has agreed to replace.
    std::filesystem::path m_agreedPath;
};

}  // namespace Ku
