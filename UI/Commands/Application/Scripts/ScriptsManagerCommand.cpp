#include "Platform/Base/AddIn.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/FolderEntries.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/FileCache.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QHeaderView>
#include <QtWidgets/QTreeWidget>

namespace fs = std::filesystem;

namespace Ku::Commands {

namespace {

/// Whether to leave out the loaded add-ins, as in the older form of this dialog, which showed only the
/// scripts.
constexpr Ks::Switch legacyScriptsDialog{"legacyScriptsDialog"};

fs::path startupFolder() {
    return Ks::PathInfo::scriptsDirectory() / "startup";
}

std::set<fs::path> filesIn(const fs::path& folder, const char* extension) {
    std::set<fs::path> files;
    for (const fs::path& entry : Ks::folderEntries(folder)) {
        if (entry.extension() == extension)
            files.insert(entry);
    }
    return files;
}

QString loadedAddIns() {
    QStringList names;
    for (const fs::path& library : filesIn(Ks::PathInfo::coreAddInDirectory(), ".so")) {
        const QString name = Ks::toQString(library.stem().string()).remove(QRegularExpression("^lib"));
        if (Ks::AddInMgr::get()->addInLoaded(name.toStdString()))
            names << name;
    }
    return names.join(", ");
}

/// Lists the user's Python scripts. The user can run one, and choose which of them start with the program.
class ScriptsDialog : public QTFrameWindow {
public:
    ScriptsDialog() : QTFrameWindow(Utility::UI::topLevelWidget()) {
        using namespace DialogParts;
        setObjectName("ScriptsDialog");
        auto* const column = addHeader(this, localizedQString("ScriptsTitle", "Scripts and Add-Ins"), 520);
        list_->setObjectName("scripts");
        list_->setHeaderLabels(
            {localizedQString("ScriptsName", "Script"), localizedQString("ScriptsStarts", "Starts")});
        list_->setRootIsDecorated(false);
        list_->header()->setStretchLastSection(false);
        list_->header()->setSectionResizeMode(0, QHeaderView::Stretch);
        list_->header()->resizeSection(1, 150);
        list_->setFixedHeight(220);
        column->addWidget(list_);
        empty_ =
            addText(column, localizedQString("ScriptsNone", "You have no scripts yet. Add a Python file."));
        startup_->setObjectName("startup");
        column->addWidget(startup_);
        if (!legacyScriptsDialog())
            addText(column, localizedQString("ScriptsAddIns", "Loaded add-ins: %1%",
                                             loadedAddIns().toHtmlEscaped().toStdWString()))
                ->setProperty("look", "caption");

        run_ = addOkAndCancel(column, localizedQString("ScriptsRun", "Run"));
        // All changes take effect at once, so there is nothing to cancel.
        findChild<QPushButton*>("cancel")->setText(localizedQString("ScriptsClose", "Close"));
        auto* const row = static_cast<QHBoxLayout*>(column->itemAt(column->count() - 1)->layout());
        QPushButton* const add = addButton(row, "add", localizedQString("ScriptsAdd", "Add..."));
        QPushButton* const folder =
            addButton(row, "folder", localizedQString("ScriptsFolder", "Open Folder"));
        row->insertWidget(0, add);
        row->insertWidget(1, folder);
        connect(add, &QPushButton::clicked, this, &ScriptsDialog::addScript);
        connect(folder, &QPushButton::clicked, this, [] { openFile(Ks::PathInfo::scriptsDirectory()); });
        connect(startup_, &QCheckBox::clicked, this, &ScriptsDialog::startWithProgram);
        connect(list_, &QTreeWidget::currentItemChanged, this, &ScriptsDialog::follow);
        connect(list_, &QTreeWidget::itemDoubleClicked, this, &QDialog::accept);
        fill({});
    }

    fs::path chosen() const {
        const QTreeWidgetItem* const item = list_->currentItem();
        return item ? item->data(0, Qt::UserRole).toString().toStdString() : std::string();
    }

private:
    void fill(const fs::path& current) {
        list_->clear();
        for (const fs::path& folder : {Ks::PathInfo::scriptsDirectory(), startupFolder()}) {
            const QString starts = folder == startupFolder()
                                       ? localizedQString("ScriptsAtStart", "With the program")
                                       : localizedQString("ScriptsByHand", "By hand");
            for (const fs::path& file : filesIn(folder, ".py")) {
                auto* const item = new QTreeWidgetItem(list_, {Ks::toQString(file.stem().string()), starts});
                item->setData(0, Qt::UserRole, Ks::toQString(file.string()));
                if (file == current)
                    list_->setCurrentItem(item);
            }
        }
        list_->sortItems(0, Qt::AscendingOrder);
        if (!list_->currentItem())
            list_->setCurrentItem(list_->topLevelItem(0));
        empty_->setVisible(list_->topLevelItemCount() == 0);
        follow();
    }

    void follow() {
        run_->setEnabled(!chosen().empty());
        startup_->setEnabled(!chosen().empty());
        startup_->setChecked(chosen().parent_path() == startupFolder());
    }

    /// Copies or moves a script into a folder. Never replaces an existing script.
    void put(const fs::path& file, const fs::path& folder, bool keepsOriginal) {
        const fs::path target = Ks::FileUtil::makePrivateFolder(folder) / file.filename();
        std::error_code error;
        Ks::Status status;
        if (fs::exists(target, error))
            error = std::make_error_code(std::errc::file_exists);
        else if (keepsOriginal)
            status = Ks::CloudService::copyFile(file, target);
        else
            fs::rename(file, target, error);
        if (error)
            status = Ks::FileUtil::failure(target, error.value());
        if (status.isError())
            MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
        // If a script with this name already exists when a copy is added, the existing one is selected.
        fill(status.isError() && !keepsOriginal ? file : target);
    }

    void addScript() {
        if (Ks::IString path; FileDialog::getFilenameForOpen(L"Python files (*.py)", path))
            put(Ks::toPath(path), Ks::PathInfo::scriptsDirectory(), true);
    }

    void startWithProgram(bool on) {
        put(chosen(), on ? startupFolder() : Ks::PathInfo::scriptsDirectory(), false);
        // The check box was disabled while the list was filled again, and has lost the keyboard focus.
        startup_->setFocus();
    }

    QTreeWidget* const list_ = new QTreeWidget;
    QCheckBox* const startup_ =
        new QCheckBox(localizedQString("ScriptsStartup", "Start this script with the program"));
    QLabel* empty_;
    QPushButton* run_;
};

class ScriptsManagerCmd : public Command {
public:
    using Command::Command;

protected:
    void onExecute(Ks::Status&) override {
        ScriptsDialog dialog;
        if (dialog.doModal() != QDialog::Accepted)
            return;
        CommandContext context = CommandContext::activeContext(CommandContext::programCode);
        context.addArgument(CommandContext::pathArgumentName(), Ks::ToIString(dialog.chosen()));
        CommandMgr::get()->executeCommand(L"RunScriptCommand", context);
    }
    void onPrepareAnalyticsReport(Ks::Analytics::Report& report, ETerminationReason reason) override {
        if (reason != cancelled)
            report.setOption(0, legacyScriptsDialog() ? L"0" : L"1", L"Version");
    }
};

class ScriptsManagerCmdDef : public SimpleCommand {
public:
    ScriptsManagerCmdDef()
        : SimpleCommand({.id = "ScriptsManagerCommand",
                         .name = localizedString("ScriptsManagerCommand", "Scripts and Add-Ins..."),
                         .icon = Resources::ScriptsMgr(),
                         .applies = [](const CommandContext& context) {
                             return !Ks::Utility::isAppStreamMachine() && context.assetSession();
                         }}) {
        if (Ks::Utility::isAppStreamMachine())
            setTooltip({localizedString(
                            "ScriptManagerCmdDisabledToolTip",
                            "Currently, Scripts and Add-Ins are not supported in the web browser.\nTo use "
                            "this feature, try the desktop version of Veltra."),
                        L" "});
    }

protected:
    bool onIsEIPSupported() const override { return Ks::GeneralOptionGroup::get()->inDevelopmentCode(); }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<ScriptsManagerCmd>(this, context);
    }
};
KU_ADDIN_MEMBER(ScriptsManagerCmdDef);

}  // namespace
}  // namespace Ku::Commands
