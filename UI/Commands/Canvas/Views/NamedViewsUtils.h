#pragma once

#include "Platform/Scene/NamedViews.h"

namespace Ku::Commands {

/// The camera and the named views that commands work on. Null when there are none.
class NamedViewsUtils {
public:
    static Ks::StrongRef<Ks::Scene::Camera> getActiveCamera();
    /// Those of the active design, else of what is selected.
    static Ks::StrongRef<Ks::NameView::NamedViews> getNamedViews();
    /// What is selected, if it is exactly one object of this kind.
    static Ks::StrongRef<Ks::NameView::NamedView> getSelectedNamedView();
    static Ks::StrongRef<Ks::NameView::NamedViews> getSelectedNamedViews();
    /// Whether a view of the active design is selected, which the user may change and delete.
    static bool isOwnViewSelected();
};

}  // namespace Ku::Commands
