#pragma once

#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"
#include "UI/Commands/Widgets/QTCheckBox.h"

namespace Ku {

/// Lets the user choose the folder into which designs are put. If a filter is set, he chooses files instead.
/// Make it with `create`, change its settings, and call `doModal`, which returns 0 if nothing was chosen.
class QTDestinationsDlg : public QTFolderBrowser {
    Q_OBJECT
public:
    enum ActionType {
        eSelect = 0,
        eMove = 1,
        eCopy = 2,
        eOpen = 3,
        eInsert = 4,
        eOpenLocal = 5,
        eSelectDocument = 6,
        eReplace = 7,
        eInsertDocument = 8,
        eInsertItem = 9,
        eCustom = 10
    };
    using DocumentCategory = Ks::CloudBrowser::AggregatorUIHelperInterface::DocumentCategory;
    using CustomAction = Ks::CloudBrowser::AggregatorUIHelperInterface::CustomAction;

    static std::shared_ptr<QTDestinationsDlg> create(ActionType action, QTFolderBrowserInfo info = {},
                                                     const DocumentCategory& category = {});
    ~QTDestinationsDlg() override;

    // ---- settings, for use before the dialog is shown
    /// The items to copy or move, as a JSON list.
    void setItems(const Ks::HString& json) { m_items = json; }
    /// Makes the dialog list files, from which the user chooses. Without a filter, he chooses a folder.
    /// `extensions` are those of the files, for example "png;jpg", or "*" for all files. Dialogs for opening,
    /// inserting or replacing designs ignore them, but need a filter too. Once set, it can't be changed.
    void setFilter(const Ks::HString& extensions);
    void wantToAddProjectAndFolder(bool value) { m_wantToAddProjectAndFolder = value; }
    /// The folder that is open at first. The dialogs for opening and inserting designs prefer the folder in
    /// which the user has last chosen a design.
    void setFolderUrn(const Ks::HString& urn) { m_folderUrn = urn; }
    void allowLocalSelect(bool value) { m_allowLocalSelect = value; }
    void enableMultiSelect(bool value) { m_bMultiSelection = value; }
    void allowCreateCopy(bool value) { m_allowCreateCopy = value; }
    void setReplacedId(const Ks::HString& id) { m_replacedId = id; }
    void setCustomAction(CustomAction action) { m_customAction = std::move(action); }
    /// Whether the user can include the drawings of a copied design.
    void enableIncludeDrawingsCheckbox(bool value) { m_includeDrawingsEnabled = value; }
    /// Whether a warning icon beside the check box shows that a service for copying drawings is unavailable.
    void enableIncludeDrawingsCheckBoxIcon(bool value) { m_showIncludeDrawingsIcon = value; }
    void setCheckboxTooltipText(const Ks::IString& text);

    // ---- the user's choice
    const Files& getFiles() const { return m_files; }
    /// Whether the user wants to choose a file of this computer instead.
    bool callForLocalOpen() const { return m_callForLocalOpen; }
    bool checkOnCreateCopy() const { return m_createCopy && m_createCopy->isChecked(); }
    bool replaceAll() const { return m_replaceAll && m_replaceAll->isChecked(); }
    bool isIncludeDrawingsChecked() const { return m_includeDrawings && m_includeDrawings->isChecked(); }
    bool isIncludePartNumbersChecked() const {
        return m_includePartNumbers && m_includePartNumbers->isChecked();
    }
    bool hasReferences() const { return m_hasReferences; }
    const Ks::HString& getSourcePrjId() const { return m_sourcePrjId; }
    /// Returns the members of `Folder::mergedProjectJson` for the chosen folder, and "move", which is true if
    /// the items are moved. If the user has cancelled, returns "canceled" instead of the folder.
    Ks::IString getMergedProjectJson();

    /// Fires an event with the state of the check box for drawings, for validations. Only during a replay.
    void fetchDialogDetails() const;

    int doModal();
    void reject() override;

public Q_SLOTS:
    /// Clicks the button with this object name. Only during a replay.
    void autoButtonClick(const QString& objectName);

protected:
    QTDestinationsDlg(QWidget* parent, ActionType action, QTFolderBrowserInfo info,
                      DocumentCategory category);
    virtual bool wantToShowNewProjectBtn() const { return m_wantToAddProjectAndFolder; }

    // ---- the content of the lists
    bool canAddGroup(const std::shared_ptr<Group>& project) const override;
    bool canAddDocument(std::shared_ptr<File> file) override;
    void initializeAfterContentError() override;
    void onFilledFolderContent(const FileColl& files, const FolderColl& folders) override;
    void hideInfoOverlay() override;
    void onSetOffline(bool offline) override;
    void getLastFolderPath(std::vector<Ks::HString>& ids) override;

    // ---- the selection
    bool shouldEnableActionButton() const override;
    void onFileSelected(const Files& files) override;
    bool initializeProjectList(bool firstRun, bool fromCache) override;
    void onFolderSelected(std::shared_ptr<Folder> folder) override;
    void onFolderChanged() override;
    void updateLabels() override;
    void on_folderTable_cellDoubleClicked(int row, int column) override;
    void resizeEvent(QResizeEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

private Q_SLOTS:
    void _cancel(const QString& reason, bool referenced, int used, int users);

private:
    // The first function checks whether the items can be copied or moved. If they can, or if there are no
    // items, the second one lists the projects. Otherwise `_cancel` tells the user why not.
    void _setupData();
    void _continue(const QString& sourceProjectId, bool hasReferences);

    struct Action;
    const Action& action() const;

    void build();
    QLayout* buildButtons();
    void buildCopyOptions(QHBoxLayout* row);

    bool hasLocalButton() const;
    /// Whether files of this computer can only be uploaded with the hub's web pages.
    bool uploadsOnTheWeb() const;
    void openFromThisComputer();

    bool isDestination() const { return m_filterExtensions.empty(); }
    static bool hasSamples(ActionType action);
    bool isListed(const File& file) const;
    /// Disables the files that can't be chosen together with the first of the selected `files`, as
    /// `findCompanions` of the custom action decides.
    void dimSelectedFiles(const Files& files);
    void resetDimmedFiles();
    /// Disables the files that aren't on this computer while the program is offline.
    void dimMissingFiles();
    void enableRow(int row, bool enabled);
    void choose();
    void setLastFolderPath(const FolderPath& path) const;
    void logStart() const;
    void tellCancelled() const;
    Ks::JSONNode items() const { return Ks::JSONNode(m_items); }
    static int totalDrawingCount(const Ks::JSONRef& items);
    Ks::IString includeDrawingsText() const;

    ActionType m_action;
    const DocumentCategory m_category;
    Ks::HString m_items, m_folderUrn, m_replacedId, m_sourcePrjId;
    /// Where items with references can go: the id of the only possible project, and the address of the only
    /// possible hub. Empty if any is possible.
    Ks::HString m_onlyProjectId, m_requiredServer;
    std::set<Ks::HString> m_filterExtensions;
    CustomAction m_customAction;
    Files m_files;
    FileColl m_folderFiles;
    bool m_wantToAddProjectAndFolder = false;
    bool m_allowLocalSelect = false;
    bool m_allowCreateCopy = false;
    bool m_hasReferences = false;
    bool m_callForLocalOpen = false;
    bool m_includeDrawingsEnabled = false;
    bool m_showIncludeDrawingsIcon = false;
    Ks::IString m_checkboxTooltip;
    QPointer<QCheckBox> m_replaceAll, m_createCopy, m_includePartNumbers;
    QPointer<QStackedWidget> m_pages;
    QPointer<QTCheckBox> m_includeDrawings;
    QPointer<QLabel> m_overlayLabel, m_drawingsIcon, m_whyNot;
    QPointer<QPushButton> m_cancelButton;
};

}  // namespace Ku
