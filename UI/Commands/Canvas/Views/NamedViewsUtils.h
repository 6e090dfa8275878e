#pragma once

#include "Platform/Scene/NamedViews.h"

namespace Ku::Commands {

/// Finds the camera and the named views that a command works on. The functions return null if there are none.
class NamedViewsUtils {
public:
    static Ks::StrongRef<Ks::Scene::Camera> getActiveCamera();
    /// The views of the active design or, if it has none, those of the selected view or folder of views.
    static Ks::StrongRef<Ks::NameView::NamedViews> getNamedViews();
    /// Return the selected view, or the selected folder of views. Null if something else is selected too.
    static Ks::StrongRef<Ks::NameView::NamedView> getSelectedNamedView();
    static Ks::StrongRef<Ks::NameView::NamedViews> getSelectedNamedViews();
    /// Whether a view of the active design is selected that the user may change and delete.
    static bool isOwnViewSelected();
};

}  // namespace Ku::Commands
