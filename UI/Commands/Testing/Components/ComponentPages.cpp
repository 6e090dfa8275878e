// Three simple pages that exist only for the validations in Testing/Validators: the parts list, the
// properties and the extension manager.

#include "UI/Commands/Testing/Components/ComponentPages.h"

#include "Platform/Base/AddIn.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Xml.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/LinkUsers.h"
#include "Platform/Data/Documents/ProductData.h"
#include "Platform/Data/Documents/Transaction.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/FirstLaunch/PageWindowController.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QUrl>
#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>

namespace fs = std::filesystem;

namespace Ku {
namespace {

using Commands::localizedString;
using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::Status;
using Ks::Comp::Component;
namespace ProductData = Ks::ProductData;

/// A table with buttons below it, which `Pages/common/sheet.js` draws.
struct Sheet {
    // One line of the table, with its cells in the order of `columns`.
    struct Row {
        std::vector<IString> cells;
        /// The objects in the design that are selected together with the row.
        std::vector<Ks::ObjectPath> places;
    };
    struct Button {
        // The page names a button by this text when it is pressed, so the titles in one sheet must
        // differ. Of two equal ones, only the first would be found.
        IString title;
        // Does the work of the button. The text of the returned status goes back to the page as
        // `error`.
        std::function<Status()> press;
        bool isEnabled = true;
    };

    IString heading;
    std::vector<IString> columns;
    std::vector<Row> rows;
    std::vector<Button> buttons;
    /// The text that is shown instead of a table without rows.
    IString whenEmpty;
};

// Returns the root component of the active design. The sheets treat null as "no design is open".
Component* activeRoot() {
    return Ks::Comp::rootComponentOf(ActiveAssetUtils::asset());
}

// Has no columns, rows or buttons, so that the text is all there is to show.
Sheet withoutDesign() {
    return {.whenEmpty = localizedString("SheetNoDesign", "No design is open.")};
}

// ---- the parts list

struct Part {
    IString name, partNumber, description;
    // One path from the root for each use, so the number of places is the quantity.
    std::vector<Ks::ObjectPath> places;
};

/// Collects the components of all levels. Each is listed once, with all places where it is used.
class PartsCollector {
public:
    explicit PartsCollector(const Component& root) { visit(root, {}); }
    std::vector<Part> parts;

private:
    // Goes through the instances depth first, and parts are listed in the order in which they are
    // first met. A component is entered again at each place where it is used, so quantities
    // multiply through the levels. If the root contains A twice and A contains B once, B is
    // reached through both instances of A, and both parts end with two places.
    void visit(const Component& component, const Ks::ObjectPath& path) {
        // Stops at a component that contains itself. Without this, the recursion would be endless.
        if (!open_.insert(&component).second)
            return;
        for (Ks::Comp::ComponentInstance* instance : component.instances()) {
            const Component* const target = instance->targetComponent();
            // An instance without a target is its own key and so gets its own row. For a new key,
            // parts.size() is the index that the part gets from the push_back below.
            const auto [entry, isNew] = indexes_.try_emplace(
                target ? static_cast<const Ks::Entity*>(target) : instance, parts.size());
            if (isNew)
                parts.push_back(target ? Part{target->name(), target->partNumber(), target->description()}
                                       : Part{Ks::LinkUsers::shownName(*instance)});
            parts[entry->second].places.push_back(path.child(instance));
            if (target)
                visit(*target, path.child(instance));
        }
        // The component is open only while its own instances are visited. If it stayed in the set,
        // its parts would be missed at the next place where it is used.
        open_.erase(&component);
    }
    // Maps a component, or an instance without a target, to its index in `parts`. An index stays
    // valid when the vector grows during the recursion, which a pointer to a part would not.
    std::map<const Ks::Entity*, std::size_t> indexes_;
    /// The components between the root and the one that is being visited.
    std::set<const Component*> open_;
};

// Puts each cell in quotes, doubles the quotes inside it and ends the line with CR LF. The cells
// =A1 and 5" bolt become "'=A1","5"" bolt". A negative number such as -5 also gets the apostrophe.
HString csvLine(const std::vector<IString>& cells) {
    QStringList fields;
    for (const IString& cell : cells) {
        QString text = Ks::toQString(cell).replace(u'"', "\"\"");
        // The apostrophe prevents a spreadsheet from running the text as a formula.
        if (!text.isEmpty() && QStringView(u"=+-@").contains(text.front()))
            text.prepend(u'\'');
        fields.push_back('"' + text + '"');
    }
    return fields.join(u',').toStdString() + "\r\n";
}

// Asks for a file, writes the table to it and stores the outcome as a job that a validator can
// read. Cancelling isn't an error: nothing is written, the job says "cancelled" and a default
// status is returned.
Status exportAsCsv(const Sheet& sheet) {
    HString text = csvLine(sheet.columns);
    for (const Sheet::Row& row : sheet.rows)
        text += csvLine(row.cells);
    IString path = sheet.heading + L".csv";
    // `path` goes in as the suggested name and is used afterwards as the chosen file.
    const bool isChosen =
        FileDialog::getFilenameForSave(localizedString("PartsListFilter", "Tables (*.csv)"), path);
    const Status status = isChosen ? Ks::FileUtil::writeFile(Ks::toPath(path), text) : Status();

    const JSONNode job;
    job["name"] = Ks::toPath(path).filename().string();
    // Cancelling is tested first, because the status is then a default one and says nothing about
    // a file.
    job["status"] = !isChosen ? "cancelled" : status.isOk() ? "complete" : "failed";
    if (isChosen && status.isOk())
        job["downloadLink"] = QUrl::fromLocalFile(Ks::toQString(path)).toString().toStdString();
    CDEDataCollector::get()->setInterfaceTestResult(L"materialized-bom-export", job.stringify());
    return status;
}

Sheet partsList() {
    const Component* const root = activeRoot();
    if (!root)
        return withoutDesign();
    Sheet sheet{
        .heading = root->name(),
        .columns = {localizedString("SheetName", "Name"), localizedString("SheetQuantity", "Quantity"),
                    localizedString("SheetPartNumber", "Part Number"),
                    localizedString("SheetDescription", "Description")},
        .whenEmpty = localizedString("PartsListEmpty", "This design has no components.")};
    const PartsCollector collector(*root);
    for (const Part& part : collector.parts)
        sheet.rows.push_back(
            {{part.name, std::to_wstring(part.places.size()), part.partNumber, part.description},
             part.places});
    // The lambda copies the sheet before its buttons are assigned, so the copy holds the table
    // without buttons. It exports the rows of this sheet even if the design changes later. Without
    // rows, the button is disabled.
    sheet.buttons = {{localizedString("PartsListExport", "Export"),
                      [table = sheet] { return exportAsCsv(table); }, !sheet.rows.empty()}};
    return sheet;
}

// ---- the properties

/// Returns the file with the last item number. It isn't in the common temporary folder, where other users of
/// the machine could write to it.
fs::path itemNumberFile(const HString& action) {
    return Ks::PathInfo::userDataDirectoryLocal() / "temp" / (action + ".xml");
}

/// Creates a button that changes the design and stores the new item number for the validator.
Sheet::Button numbering(const HString& action, const IString& title, void (*change)(Component&),
                        bool isEnabled) {
    // Copies all parameters, since the button is pressed after this function has returned.
    const auto press = [=] {
        // SheetController::press() builds the sheet anew just before it calls this, and
        // properties() creates the button only if there is a root component.
        Component& root = *activeRoot();
        // The change is one transaction with the title of the button. The item number is read
        // after the commit, so the note contains what the change has left in the design.
        Ks::TransactionScope step(ActiveAssetUtils::getActiveDocument()->transactionMgr(), title);
        change(root);
        step.commit();

        Ks::XMLDocument note;
        // The root is named after the action, and its child "fileNameValue" carries
        // "itemNumberValue". lastItemNumber() looks for the same names, so both places have to be
        // changed together.
        note.setRoot(note.createNode(action));
        note.root().pushBack(note.createNode("fileNameValue"))["itemNumberValue"] =
            ProductData::itemNumber(root);
        std::error_code ignored;
        // An error is ignored here, because the status of the write below is the one that the page
        // receives.
        fs::create_directories(itemNumberFile(action).parent_path(), ignored);
        return Ks::FileUtil::writeFile(itemNumberFile(action), note.formattedXml());
    };
    // A read-only document disables the button, whatever the caller asks for. This needs an active
    // document, so call it only when a design is open.
    return {title, press, isEnabled && !ActiveAssetUtils::getActiveDocument()->isReadOnly()};
}

Sheet properties() {
    const Component* const root = activeRoot();
    if (!root)
        return withoutDesign();
    const IString number = ProductData::itemNumber(*root);
    const bool isReleased = ProductData::isReleased(*root);
    Sheet sheet{
        .heading = root->name(),
        .columns = {localizedString("SheetProperty", "Property"), localizedString("SheetValue", "Value")},
        .rows = {{{localizedString("SheetName", "Name"), root->name()}},
                 {{localizedString("SheetPartNumber", "Part Number"), root->partNumber()}},
                 {{localizedString("SheetDescription", "Description"), root->description()}},
                 {{localizedString("SheetItemNumber", "Item Number"), number}},
                 {{localizedString("SheetState", "State"),
                   isReleased ? localizedString("SheetReleased", "Released")
                              : localizedString("SheetWorking", "Working")}}}};
    // Collects one line per property for the clipboard, with a tab between name and value, so that
    // it can be pasted into two columns. The text is fixed when the sheet is built.
    IString text;
    for (const Sheet::Row& row : sheet.rows)
        text += row.cells[0] + L"\t" + row.cells[1] + L"\n";
    const auto copy = [text] {
        QGuiApplication::clipboard()->setText(Ks::toQString(text));
        return Status();
    };
    // A number can be assigned only while there is none, and a design can be released only once.
    // After either action, the next sheet shows the button disabled.
    sheet.buttons = {numbering("assignItemNumber", localizedString("AssignItemNumber", "Assign Item Number"),
                               ProductData::assignItemNumber, number.empty()),
                     numbering("quickRelease", localizedString("QuickRelease", "Quick Release"),
                               ProductData::release, !isReleased),
                     {localizedString("CopyProperties", "Copy"), copy}};
    return sheet;
}

// ---- the extension manager

Sheet extensions() {
    // Modules and configurations are collected in one pass and matched by name afterwards, since
    // the directory order is arbitrary. libSheet.so gives the module "Sheet", and
    // Configuration/Sheet.xml would be its description. A configuration without a module isn't
    // listed.
    std::set<HString> modules;
    std::map<HString, fs::path> configurations;
    std::error_code ignored;
    // With an error code, the iterator doesn't throw. If the folder can't be opened, it equals
    // `end` immediately, and an error on the way ends the loop with the modules found so far.
    for (fs::recursive_directory_iterator entry(Ks::PathInfo::coreAddInDirectory(), ignored), end;
         entry != end; entry.increment(ignored)) {
        const fs::path& path = entry->path();
        const HString stem = path.stem().string();
        if (path.extension() == ".so")
            modules.insert(stem.starts_with("lib") ? stem.substr(3) : stem);
        else if (path.parent_path().filename() == "Configuration")
            configurations[stem] = path;
    }
    Sheet sheet{.heading = localizedString("ExtensionsHeading", "Installed modules"),
                .columns = {localizedString("SheetName", "Name"), localizedString("SheetState", "State"),
                            localizedString("SheetVersion", "Version"),
                            localizedString("SheetDescription", "Description")},
                .whenEmpty = localizedString("ExtensionsEmpty", "No module is installed.")};
    for (const HString& name : modules) {
        // If a module has no configuration, the name of its file is shown.
        Ks::XMLDocument configuration;
        Status unread;
        // For a module without a configuration, operator[] gives an empty path, which can't be
        // loaded. The status isn't needed, as the return value already chooses the name to show.
        const bool isDescribed = configuration.load(configurations[name], unread);
        const auto text = [&](const char* key) {
            return Ks::ToIString(configuration.root().child(key).text());
        };
        sheet.rows.push_back(
            {{isDescribed ? text("Name") : Ks::ToIString(name),
              Ks::AddInMgr::get()->addInLoaded(name) ? localizedString("ExtensionLoaded", "Loaded")
                                                     : localizedString("ExtensionNotLoaded", "Not loaded"),
              text("Version"), text("Description")}});
    }
    return sheet;
}

// ---- their window

struct Page {
    // The controller receives a pointer to this definition, so a page must outlive its controller.
    // The elements of `pages` do.
    CDEComponentDef definition;
    const char* jsObject;
    const char* className;
    // Also the key under which `title` is localized, both for the command and for the window.
    const char* commandId;
    const char* title;
    // The icon and the sheet are functions, so that nothing is looked up while the table is being
    // initialized.
    Ks::ImageSetResource* (*icon)();
    Sheet (*sheet)();
};

// Must stay above `showCommands`, which reads the table during static initialization. Within one
// file, this follows the order of definition.
Page pages[] = {
    {CDEComponentDef(L"materialized-bom"), "MaterializedBomJsObjectIdentifier", "PartsListCmdDef",
     "PartsListCommand", "Parts List", Commands::Resources::Table, partsList},
    {CDEComponentDef(L"properties"), "PropertiesJsObjectIdentifier", "DesignPropertiesCmdDef",
     "DesignPropertiesCommand", "Properties", Commands::Resources::Slider, properties},
    {CDEComponentDef(L"extension-manager"), "ExtensionManagerJsObjectIdentifier",
     "ShowExtensionManagerCmdDef", "ShowExtensionManagerCommand", "Extension Manager",
     Commands::Resources::ScriptsMgr, extensions},
};

/// Controls one of the pages. It stores no data: each request is answered from the present state of the
/// design.
class SheetController : public PageWindowController,
                        Ks::AssetEventSite,
                        Ks::DocumentEventSite,
                        ApplicationEventSite {
public:
    // Creates the controller when its page is first needed and returns the same one from then on.
    // A std::map doesn't move its elements, which matters here because each controller subscribes
    // to events with its own address.
    static SheetController& of(Page& page) {
        static std::map<const Page*, SheetController> controllers;
        return controllers.try_emplace(&page, page).first->second;
    }

    explicit SheetController(Page& page)
        : PageWindowController(&page.definition, Ks::UniqueString::find(page.jsObject, true)), page_(page) {
        on("getSheet", this, &SheetController::describe);
        on("choose", this, &SheetController::choose);
        on("press", this, &SheetController::press);
        // Keeps the test report of the page under the id of its component.
        on("CDEITTestFinished", [this](const JSONNode& report) {
            CDEDataCollector::get()->setInterfaceTestResult(page_.definition.cdeId(), textOf(report));
        });
        Ks::AssetEventSource::get()->subscribe(this);
        Ks::DocumentEventSource::get()->subscribe(this);
        ApplicationEventSource::get()->subscribe(this);
    }

private:
    // Answers "getSheet". The page receives only texts and the state of the buttons. The places
    // and the functions stay here, and the page refers to them by row number and by button title.
    JSONNode describe() const {
        const auto list = [](const std::vector<IString>& texts) {
            const JSONNode json("[]");
            for (const IString& text : texts)
                json.push_back(text);
            return json;
        };
        const Sheet sheet = page_.sheet();
        const JSONNode json(R"({"rows": [], "buttons": []})");
        json["heading"] = sheet.heading;
        json["columns"] = list(sheet.columns);
        json["whenEmpty"] = sheet.whenEmpty;
        for (const Sheet::Row& row : sheet.rows)
            json["rows"].push_back(list(row.cells));
        for (const Sheet::Button& button : sheet.buttons) {
            const JSONNode entry;
            entry["title"] = button.title;
            entry["isEnabled"] = button.isEnabled;
            json["buttons"].push_back(entry);
        }
        return json;
    }

    // Selects in the design what the chosen rows stand for. The row numbers count in the order of
    // "getSheet", so a sheet function must give its rows in the same order each time.
    void choose(const JSONNode& request) const {
        const Sheet sheet = page_.sheet();
        std::vector<Ks::StrongRef<Ks::Selection>> selections;
        for (const Ks::JSONRef& row : request["rows"].children()) {
            // The conversion turns a negative number into a huge one, so a single comparison
            // rejects both kinds of wrong index. With three rows, -1 and 3 are both skipped.
            if (const auto index = std::size_t(row.asInt()); index < sheet.rows.size())
                std::ranges::transform(sheet.rows[index].places, std::back_inserter(selections),
                                       Ks::LogicalSelection::make);
        }
        Ks::SelectionSet* const selection = SelectionMgr::activeSessionSelectionSet();
        // Rows without places, such as those of the properties, leave the current selection as it
        // is instead of clearing it.
        if (selection && !selections.empty())
            selection->set(std::move(selections));
    }

    // Looks for the button in a new sheet, so its state is that of the design now and not when the
    // page was drawn. If an item number has been assigned in the meantime, pressing "Assign Item
    // Number" gives the message below instead of a second number.
    JSONNode press(const JSONNode& request) const {
        const Sheet sheet = page_.sheet();
        const auto button =
            std::ranges::find(sheet.buttons, request["title"].asIString(), &Sheet::Button::title);
        const JSONNode answer;
        answer["error"] = button != sheet.buttons.end() && button->isEnabled
                              ? button->press().toString()
                              : localizedString("SheetNotNow", "This is not possible now.");
        return answer;
    }

    // Nothing is supplied here, since describe() provides the content on request.
    void onGetInputData(const JSONNode&) override {}
    QTCDEWebViewer* createWebViewer() override {
        return build(QTCDEWebViewer::createViewer(this, localizedString(page_.commandId, page_.title)),
                     {680, 420});
    }

    // The empty object carries no content. It only signals a change, after which describe() can
    // give the new state.
    void entitiesChanged(Ks::EntitiesChangedEvent&) override { updateData("{}"); }
    void documentPostActivate(Ks::DocumentEvent&) override { updateData("{}"); }
    void documentClosed(Ks::DocumentEvent&) override { updateData("{}"); }
    // The controllers are static objects, so without this the viewer could remain until static
    // destruction, after the application has shut down.
    void applicationClosing(ApplicationEvent&) override { viewer_.reset(); }

    Page& page_;
};

const Commands::SimpleCommands showCommands(
    pages, [](const Page& page) { return page.className; },
    [](const Page& page) -> Commands::CommandDeclaration {
        // The action keeps the position of the page in `pages`, which is 1 for the properties. The
        // controller, and with it the event subscriptions, is created only when the command first
        // runs.
        return {.id = page.commandId,
                .name = localizedString(page.commandId, page.title),
                .icon = page.icon(),
                .groups = {CommandGroup::DebugGroup},
                .run = [index = &page - pages] { SheetController::of(pages[index]).showDialog(true); }};
    });

}  // namespace

// Reads the note that numbering() has written. The status of the load is dropped, since a missing
// file just means that no number has been stored.
HString ComponentPages::lastItemNumber(const HString& action) {
    Ks::XMLDocument note;
    Status ignored;
    note.load(itemNumberFile(action), ignored);
    return note.root().child("fileNameValue")["itemNumberValue"];
}

}  // namespace Ku
