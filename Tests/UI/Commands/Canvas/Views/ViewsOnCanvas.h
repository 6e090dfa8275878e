/*
 * Gives the tests of view commands their common tools: reaching menus and lists by the id of their
 * command, filling in the running dialog, selecting, and comparing the camera's direction. The
 * design and the canvas come from the base fixture. After reopen() the canvas member belongs to
 * the opened file, whereas design still refers to the closed document, so a test goes on with the
 * returned one.
 */
#pragma once

#include "Platform/Data/Documents/AssetSettings.h"
#include "Tests/UI/Commands/Support/DesignOnCanvas.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Framework/InteractiveCommand.h"

namespace Tests {

/// A design on the canvas, with functions for the menus and dialogs of the view.
class ViewsOnCanvas : public DesignOnCanvas {
protected:
    // Returns null if the command's control has another type than the one asked for.
    template <class Control>
    Control* control(const wchar_t* id) const {
        return dynamic_cast<Control*>(Ku::CmdDefUIUtility::inputControl(command(id)));
    }
    /// Opens a menu and returns its entry with this key, or null.
    Ku::MenuItem* entry(const wchar_t* menu, const Ks::IString& key) const {
        auto* const switches = control<Ku::MenuControl>(menu);
        // The entries are read only after the handler was told that the menu opens, so that it can
        // bring them up to date.
        switches->handler()->onDropDownStart();
        const auto found = std::ranges::find(switches->items(), key, &Ku::Info::key);
        return found != switches->items().end() ? *found : nullptr;
    }
    void toggle(const wchar_t* menu, const Ks::IString& key) const {
        control<Ku::MenuControl>(menu)->choose(entry(menu, key));
    }
    static void enter(const wchar_t* input, const wchar_t* text) {
        // A failed assertion leaves only this function, and the calling test goes on.
        ASSERT_TRUE(dialog()->commandInputSet()->find(input)->valueFromText(text));
    }
    static Ku::InteractiveCommandBase* dialog() {
        return Ku::InteractiveCommandBaseUtil::activeInteractiveCommand();
    }
    static void select(const Ks::ObjectPath& path) {
        Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(path)});
    }
    const Ks::Scene::IRenderParams& shown() const { return *canvas->view()->modelFragment()->renderParams(); }
    Ks::CommonData::CommonDataAssetSettings& settings() const {
        return *Ks::CommonData::CommonDataAssetSettings::of(design->asset);
    }
    void expectSight(const DrGeVector3d& direction) const {
        // Only the angle counts, so a direction such as {-1, 1, -1} needn't have unit length.
        EXPECT_LT(camera().direction().angleTo(direction), 1e-6);
    }
    /// Saves and closes the design, and opens the saved file.
    Ks::StrongRef<Ks::Document> reopen() {
        const auto file = Ks::ToIString((newFolder() / "Knobs.v3d").string());
        Ks::Status status;
        EXPECT_TRUE(design->document->saveAs(file, status));
        design->document->close();
        run(L"Document.Open " + file);
        canvas = Ku::SceneUtilities::getActiveGraphicsCanvas();
        return Ku::SessionMgr::get()->activeAssetSession()->asset()->document();
    }
};

}  // namespace Tests
