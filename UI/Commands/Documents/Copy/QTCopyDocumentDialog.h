#pragma once

#include "Platform/Data/Cloud/CopySummary.h"
#include "Platform/Data/Cloud/Objects.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

class QCheckBox;
class QLabel;
class QLineEdit;
class QVBoxLayout;

namespace Ku {

/// Copies one design, with or without its components and drawings. Before that, shows what would be copied,
/// reused and left out. OK starts the copy.
class QTCopyDocumentDialog : public QTFrameWindow {
public:
    /// `request` is the list for `Browser::doCopyMove`, with the design as its only item. The dialog also
    /// reads "isConfigDesign" there, which is true for a configured design, and what `isCopyBlocked` needs.
    QTCopyDocumentDialog(const Ks::JSONNode& request, const Ks::HString& versionUrn,
                         std::shared_ptr<Ks::CloudBrowser::File> file);

    // For recording and replaying scripts. A box that was checked and then disabled still counts as checked.
    bool isChildComponentCheckBoxChecked() const;
    bool isCopyDrawingsCheckBoxChecked() const;
    void clickCopyChildComponentCheckbox() const;
    void clickCopyDrawingsCheckbox() const;
    void autoButtonClick(const QString& objectName) const;
    /// Why a copy leaves out components or drawings that it should include; empty if it has all that there
    /// are.
    Ks::IString whyIncomplete(bool components, bool drawings) const;
    const std::shared_ptr<Ks::CloudBrowser::Folder>& destination() const { return m_destination; }
    /// Returns false when the copy can't go to this folder.
    bool setDestination(const std::shared_ptr<Ks::CloudBrowser::Folder>& folder);

private:
    /// A check box, and an icon that tells why the option is busy or disabled.
    struct Option {
        QCheckBox* box = nullptr;
        QLabel* icon = nullptr;
        /// Whether the summary already contains the data for this option.
        bool generated = false;
        bool applies() const;
        void disable(const char* picture = nullptr, const QString& why = {}) const;
    };
    struct Row {
        QLabel *count = nullptr, *icon = nullptr;
        void show(int number, const QString& warning = {}) const;
    };
    /// A heading with a total, and rows below it that can be hidden.
    struct Section {
        QPushButton* header = nullptr;
        QWidget* list = nullptr;
        Row addRow(const QString& name) const;
    };

    void addOption(QVBoxLayout* column, Option& option, const char* objectName, const QString& text,
                   const QString& tooltip, const QString& busyTooltip);
    void addDestination(QVBoxLayout* column);
    static Section addSection(QVBoxLayout* column, const char* objectName);

    void _onDestinationClicked();
    void generateCopySummary();
    void _toggleCheckBoxesVisibility() const;
    void _validateXrefsAndManageCheckboxVisibility() const;
    void _validateDrawingsAndManageCheckboxVisibility() const;
    void _updateWidgets() const;
    void updateOkButton() const;
    void _onOkClicked();
    void _onCancelClicked();
    void fetchDialogDetails() const;
    Ks::IString shownName() const;

    const Ks::JSONNode m_copyRequest;
    const std::shared_ptr<Ks::CloudBrowser::File> m_file;
    Ks::CloudBrowser::CopySummary m_copySummary;
    std::shared_ptr<Ks::CloudBrowser::Folder> m_destination;
    /// How many changes of options the summary doesn't show yet. OK is disabled while there are any.
    int m_computing = 0;

    Option m_components, m_drawings;
    QLineEdit* m_destinationText = nullptr;
    Section m_copied, m_reused, m_leftOut;
    Row m_designsRow, m_drawingsRow, m_libraryRow, m_otherProjectsRow, m_inaccessibleRow;
    QPushButton *m_okButton = nullptr, *m_cancelButton = nullptr;
};

}  // namespace Ku
