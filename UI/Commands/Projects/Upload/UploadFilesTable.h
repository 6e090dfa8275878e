#pragma once

#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Commands/Projects/Upload/UploadFileTypes.h"

#include <QtGui/QIcon>
#include <QtWidgets/QTableWidget>

class QRadioButton;

namespace Ku {

/// The files that the user has chosen, one in each row, with a button to remove it. If there are several
/// assemblies, the user selects the top-level one here.
class UploadFilesTable : public QTableWidget {
    Q_OBJECT
public:
    explicit UploadFilesTable(const UploadFileTypes& types);

    /// Adds files. For a folder, adds the files in it and in its subfolders, except hidden ones and links.
    void add(const FileDialog::Filenames& paths);
    /// In the order of the rows.
    UploadFiles files() const;
    void chooseTop(int row);
    void showTopChoices(bool shown) { setColumnHidden(topColumn, !shown); }
    /// Marks the names of these files, and no others.
    void markRed(const std::set<Ks::IString>& paths);

Q_SIGNALS:
    /// Emitted when the list of files has changed, or the user has selected the top-level assembly.
    void changed();

private:
    enum Column { topColumn, nameColumn, typeColumn, iconColumn, sizeColumn, removeColumn, columns };

    void addFile(const Ks::IString& path, const Ks::IString& subfolders = {});
    void addFolder(const Ks::IString& path);
    void addRow(const UploadFile& file);
    QTableWidgetItem* outcomeOf(const UploadFile& file) const;
    void updateGeometries() override;
    void scrollContentsBy(int dx, int dy) override;
    void addVisibleButtons();
    void addRemoveButton(int row);
    QString pathIn(int row) const;
    void sortRows();
    QRadioButton* topChoice(int row) const;

    const UploadFileTypes types_;
    const QIcon designIcon_, configuredDesignIcon_, storedAsItIsIcon_;
    /// The files by their paths, which are also stored in the rows.
    std::map<QString, UploadFile> files_;
};

}  // namespace Ku
