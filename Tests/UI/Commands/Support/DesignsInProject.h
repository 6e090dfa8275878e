/*
 * Creates, saves, closes and restores designs through text commands, against a service whose data
 * lies in a local folder. Saving activates the design and then waits for the upload queue, so
 * tests can look at the service directly afterwards. Backups copy the whole service folder, which
 * is why the service is closed meanwhile.
 */
#pragma once

#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Tests/Support/SignedIn.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Commands/Support/CommandRun.h"

namespace Tests {

/// Real designs in the user's project, created and saved like in a script.
class DesignsInProject : public OpenWindow, protected SignedIn {
protected:
    DesignsInProject() { Ku::ScriptedAnswers::get()->automated(true); }
    // Removes leftover dialog answers, which would otherwise be used by the next test.
    ~DesignsInProject() override { Ku::DialogScript::get()->clear(); }

    // Returns the result unchecked, for commands that are expected to fail. Use run where a
    // failure should fail the test.
    static Ks::TextCommandResult attempt(const Ks::HString& line) {
        return Ks::TextCommandMgr::get()->executeCommand(Ks::ToIString(line));
    }
    static Ks::HString run(const Ks::HString& line) {
        const auto result = attempt(line);
        EXPECT_EQ(result.code, 0) << line << ": " << Ks::ToHString(result.message);
        return Ks::ToHString(result.message);
    }
    // Only queues the clicks, in the given order. Call it before the command that opens the
    // dialog.
    static void click(std::initializer_list<const wchar_t*> widgets) {
        for (const wchar_t* widget : widgets)
            Ku::DialogScript::get()->add(widget, L"click");
    }
    // The shown tab and the current document are set separately, since they can differ.
    static void activate(Ks::Document* document) {
        Ku::SessionMgr::documentSession(document)->activateDocument();
        Ks::DocumentMgr::get()->currentDocument(document);
    }
    static Ks::Comp::Component* root(const Ks::Document* document) {
        return Ks::Comp::rootComponentOf(document->activeAsset());
    }
    static void addBody(Ks::Document* design, const wchar_t* name, double height) {
        design->activeAsset()
            ->create<Ks::Geometry::Body>(root(design), name)
            ->mesh(Ks::Shapes::box({0, 0, 0}, {4, 2, height}));
    }
    static void waitForUploads() {
        waitUntil([] { return Ks::CloudService::CloudFileStore::get()->numQueuedFiles() == 0; });
        // The condition never holds, so this waits its full time and lets work that follows the
        // emptied queue finish.
        Ks::waitFor([] { return false; }, 20);
    }

    /// Saves the design and returns its lineage. The name is only used for the first save.
    static Ks::HString save(Ks::Document* document, const Ks::HString& name = {}) {
        activate(document);
        // With the name Arm the command ends in Saved "Arm", without a name it ends after Saved.
        // Quotes inside a name aren't escaped.
        run("Dashboard.SaveCmd Saved" + (name.empty() ? name : " \"" + name + "\""));
        waitForUploads();
        return Ks::ToHString(document->lineageId());
    }
    /// Calls a function that saves designs while the upload queue can't store them.
    static void withoutQueue(const std::function<void()>& save) {
        const std::filesystem::path uploads = Ks::PathInfo::userDataDirectoryLocal() / "uploads",
                                    aside = uploads.string() + ".aside";
        std::filesystem::rename(uploads, aside);
        // A plain file takes the place of the folder, so nothing can be stored below that path
        // until the folder is moved back.
        Ks::FileUtil::writeFile(uploads, "in the way");
        save();
        std::filesystem::remove(uploads);
        std::filesystem::rename(aside, uploads);
    }
    /// Creates and saves a design with one body and these components.
    Ks::Document* design(const Ks::HString& name, std::initializer_list<Ks::Document*> components = {}) {
        // The body and the components are added before the save, so the first stored version
        // already contains them.
        Ks::Document* const made = newDesign(Ks::ToIString(name));
        addBody(made, L"Block", 1);
        for (Ks::Document* component : components)
            Ks::query<Ks::Comp::ComponentAssetAdapter>(made->activeAsset()->adapter())
                ->insert(component, root(made), {});
        save(made, name);
        return made;
    }
    // The command works on the active design and leaves the new drawing shown, which is how the
    // drawing is found.
    Ks::Document* drawingOf(Ks::Document* design, const Ks::HString& name) {
        activate(design);
        run("KuCommands.NewDrawingFromDesignCmd");
        Ks::Document* const drawing = shown();
        save(drawing, name);
        return drawing;
    }
    /// The height of a drawing's front view, divided by its width.
    static double frontShape(const Ks::Document* drawing) {
        // Bounds 4 wide and 1 high give 0.25. The result is 0 if the drawing has no sketch called
        // Front.
        for (const auto* sketch : root(drawing)->children<Ks::Geometry::Sketch>()) {
            if (sketch->name() == L"Front")
                return sketch->bounds().size().y / sketch->bounds().size().x;
        }
        return 0;
    }
    static Ks::Document* open(const Ks::HString& urn) {
        Ku::CommandContext context(Ku::CommandContext::programCode);
        context.addArgument("fileUri", Ks::ToIString(urn));
        return Ku::Commands::CommandRun(L"CyclonOpenAttachmentCommand", context).document();
    }
    void closeAll() {
        // Closing shortens the list, so the first document is taken each time until none is left.
        while (documents->documents() > 0)
            documents->document(0)->close();
    }
    /// Makes recovery copies of all unsaved changes, and closes all designs without deleting the copies.
    void crash() {
        // The order matters: the copies are made while the designs are open, and the termination
        // flag is set during closing so that the copies survive. Resetting it makes later closing
        // normal again.
        auto* const recovery = Ks::AutoSaveController::get();
        EXPECT_TRUE(recovery->backUpAll());
        recovery->remoteTermination(true);
        closeAll();
        recovery->remoteTermination(false);
    }

    /// Copies the data of all projects.
    std::filesystem::path backUp() {
        // Pending uploads must arrive first, or the backup would lack them. The service is closed
        // so that its files don't change during the copy.
        waitForUploads();
        service.close();
        const std::filesystem::path backup = newFolder() / "service";
        std::filesystem::copy(serviceFolder(), backup, std::filesystem::copy_options::recursive);
        EXPECT_TRUE(service.open().isOk());
        return backup;
    }
    /// Closes all designs, replaces the projects by the backup, and signs in again.
    void putBack(const std::filesystem::path& backup) {
        waitForUploads();
        closeAll();
        service.close();
        // The folder is emptied before copying, because files created after the backup would
        // otherwise remain among the restored ones.
        std::filesystem::remove_all(serviceFolder());
        std::filesystem::copy(backup, serviceFolder(), std::filesystem::copy_options::recursive);
        EXPECT_TRUE(service.open().isOk());
        Ks::CloudService::CloudFileStore::get()->authenticate();
    }

    std::vector<Ks::HString> names(const Ks::HString& folderId) const {
        std::vector<Ks::HString> found;
        for (const Ks::Store::Item& item : service.items(folderId))
            found.push_back(item.name);
        return found;
    }
    Ks::Store::Item item(const Ks::HString& name, const Ks::HString& folderId) const {
        // Keeps the list in a variable, because the iterator below points into it. A missing name
        // fails the test but still returns a default item, so the caller can go on.
        const auto all = service.items(folderId);
        const auto found = std::ranges::find(all, name, &Ks::Store::Item::name);
        EXPECT_NE(found, all.end()) << name;
        return found == all.end() ? Ks::Store::Item() : *found;
    }
    Ks::HString partNumber(const Ks::HString& versionUrn) const {
        return Ks::JSONNode(service.version(versionUrn).value().properties)["partNumber"].asHString();
    }

    // Initialized after the base classes, so their setup is complete when the project is
    // requested.
    const Ks::HString home = ownProject().rootFolderId;

private:
    static std::filesystem::path serviceFolder() { return Ks::PathInfo::userDataDirectory() / "service"; }
};

}  // namespace Tests
