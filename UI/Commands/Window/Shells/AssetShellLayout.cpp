/*
 * Chooses, splits and stores the layout of the asset shell. The primary window writes its layout
 * to a file when the shell is deactivated, and `defaultShellLayout` reads it back unless the QML
 * features have changed in the meantime. The split into canvases belongs to the design and not to
 * the file, so it is removed before storing.
 */
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Window/Shells/AssetShell.h"

namespace Ku::Commands {

namespace {

// Makes the option known to the command line. `canvasOnly` asks for it by name, so both texts have
// to be the same.
const Ks::CommandLineOption canvasOnlyOption("canvasOnly", "Show only the canvas area", false);

bool canvasOnly() {
    return Ks::CommandLineMgr::get()->optionInCommandLine("canvasOnly");
}

std::filesystem::path lastLayoutFile() {
    return Ks::PathInfo::optionsDirectory() / "KULastDisplayedLayout.xml";
}

/// Stores which features of the pack "qml" differ from their defaults. Returns whether this has changed since
/// the last call, even in an earlier run; the stored layout is then not used. If `toolbarFeature` is on but
/// the default layout doesn't contain its name, all features get their defaults.
bool updateLastFeatures(const std::filesystem::path& defaultLayout) {
    constexpr char toolbarFeature[] = "fp.qml.qml-toolbar";
    const auto* pack = Ks::FeaturePacks::FeaturePack::findFeaturePack("qml");
    if (!pack)
        return false;
    const Ks::HString layout = Ks::FileUtil::readTextFile(defaultLayout).value_or("");
    const auto* toolbar = Ks::FeaturePacks::FeaturePack::findFeature(toolbarFeature);
    // A default layout that can't be read gives an empty text, which must not be taken for one
    // that lacks the toolbar.
    const bool reset = toolbar && toolbar->isEnabled() && !layout.empty() &&
                       layout.find(toolbarFeature) == Ks::HString::npos;
    // Has only the features that differ from their defaults, so after a reset it stays "{}".
    Ks::JSONNode changed("{}");
    for (const auto& feature : pack->features()) {
        if (feature->isEnabled() == feature->defaultState())
            continue;
        if (reset)
            feature->enable(feature->defaultState());
        else
            changed[feature->name()] = feature->isEnabled();
    }
    if (reset)
        Ks::appLog(Ks::LogType::information, L"QML settings reset to defaults");
    const Ks::IString features = changed.toIString();
    auto& last = UIBaseOptionGroup::get()->lastLayoutFeatures;
    if (features == last())
        return false;
    Ks::appLog(Ks::LogType::information, L"QML settings: " + features);
    // Stored at once, so a change makes the program skip the stored layout a single time. The next
    // call finds equal texts and returns false.
    last(features);
    return true;
}

// Going from one canvas to four adds three copies of the first, and going back removes the last
// three. An area without children stays empty, because there is nothing to copy.
void setCanvasCount(Area* area, int count) {
    const auto existing = area->children();
    if (count < 1 || existing.empty())
        return;
    for (int i = int(existing.size()); i > count; --i)
        area->removeChild(existing[std::size_t(i - 1)]);
    for (int i = int(existing.size()); i < count; ++i)
        area->insertChild(-1, existing.front()->copy());
}

}  // namespace

const Ks::Resource* AssetShell::defaultLayout() const {
    return Resources::AssetShellLayout();
}

Layout* AssetShell::defaultShellLayout() const {
    const std::filesystem::path shipped = defaultLayout()->localPath();
    const std::filesystem::path last = lastLayoutFile();
    if (ownsLayoutFile()) {
        // Called before the file is read, as it can also reset features and always records their
        // state.
        if (updateLastFeatures(shipped))
            Ks::appLog(Ks::LogType::information, L"Skipped loading of last displayed layout");
        else if (Layout* layout =
                     Layout::restore(Ks::ToIString(last), Layout::loadVersion(Ks::ToIString(shipped))))
            return layout;
    }
    // Reached by other windows, with `canvasOnly`, after a change of features and if the file
    // gives no layout.
    return SceneBasedShell::defaultShellLayout();
}

// Guards both reading and writing, so a second window or a run with `canvasOnly` can't replace the
// layout of the main window.
bool AssetShell::ownsLayoutFile() const {
    return workspace()->isPrimaryWindow() && !canvasOnly();
}

void AssetShell::splitCanvases(const Ks::IString& id) {
    Layout* const layout = arrangement() ? arrangement()->layout() : nullptr;
    Area* const area =
        layout ? layout->childByName(Ks::UniqueString::find("GraphicsCanvases", true)) : nullptr;
    if (!area)
        return;
    setCanvasCount(area, SplitViewMgr::canvasCount(id));
    area->setParameter(L"SplitViewsId", id);
    area->update();
}

void AssetShell::updateArrangement(const Ks::IString& id) {
    // Kept even if there is no area to split, since `arrangementFilter` reports it. The view is
    // bound last, when the canvases exist.
    canvasSplitId_ = id;
    splitCanvases(id);
    bindView();
}

// Needs an arrangement, which `onPreDeactivate` checks. The view is already unbound there, so it
// isn't bound again after the canvases change.
void AssetShell::storeLayout() {
    splitCanvases({});
    if (ownsLayoutFile())
        Layout::persist(Ks::ToIString(lastLayoutFile()), arrangement()->layout());
    canvasSplitId_.clear();
}

}  // namespace Ku::Commands
