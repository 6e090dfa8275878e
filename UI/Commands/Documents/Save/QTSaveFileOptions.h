#pragma once

#include "UI/Commands/Documents/Save/QTSaveFileOptionsCallback.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"
#include "UI/Commands/Widgets/QTCheckBox.h"

#include <QtWidgets/QComboBox>
#include <QtWidgets/QLineEdit>

namespace Ku {

/// The dialog of every save and export: a name, what kind of file, and where it goes. It shows what the
/// question offers and leaves the answer there.
class QTSaveFileOptions : public QTFolderBrowser {
    Q_OBJECT
public:
    /// The question has to outlive the dialog.
    static std::shared_ptr<QTSaveFileOptions> create(SaveQuestion& question);
    ~QTSaveFileOptions() override;

    /// Opens the place at once, for a dialog that is not shown.
    void loadProjectList();
    bool isCloudSaveChosen() const;
    bool isLocalSaveChosen() const;
    /// What the user entered, without blanks at its end. A design without a name is called after the time.
    QString getEditedName() const;
    QString getFileType() const { return m_comboType ? m_comboType->currentText() : QString(); }
    /// "dwg" for "DWG Files (*.dwg)".
    static QString extensionOf(const QString& fileType);
    /// Where a local file would go.
    std::filesystem::path getLocalSavePath() const;
    /// Empty: the design keeps the one that it shares.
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
    /// The next export starts with the first file type again, as after a sign-in.
    static void resetLastExportTypeIndex();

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

    // Not every question has these controls, so they are connected where they are made.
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

    // The parts of the dialog, from top to bottom.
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
    /// A line that says what is wrong with the field above it. Hidden until there is something to say.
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
    /// Whether something is saved that is not a design.
    bool isFileOfOthers() const;
    QString localFolderProblem() const;
    /// Asks before a file is replaced.
    bool mayWriteLocalFile();

    void updateIncludeDrawings();
    void setIncludeDrawings(const Ks::IString& text, const Ks::IString& tooltip, bool available);
    /// Shown when nobody knows which drawings there are.
    QPointer<QLabel> m_drawingsErrorIcon;

    SaveQuestion& m_question;
    /// `m_contentLayout` is the section that is being built, `m_hideableUI` has the projects and folders.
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
    /// The file in the list whose name was taken last.
    QString m_fileOfName;
    /// The file that the user has agreed to replace.
    std::filesystem::path m_agreedPath;
};

}  // namespace Ku
