#pragma once

#include "Platform/Scene/NamedViews.h"

namespace Ku::Commands {

/// The camera and the named views for commands. Null when there are none.
class NamedViewsUtils {
public:
    static Ks::StrongRef<Ks::Scene::Camera> getActiveCamera();
    /// The views of the active design, or of the selected object's design.
    static Ks::StrongRef<Ks::NameView::NamedViews> getNamedViews();
    /// The selected object, if it is the only one and of this kind.
    static Ks::StrongRef<Ks::NameView::NamedView> getSelectedNamedView();
    static Ks::StrongRef<Ks::NameView::NamedViews> getSelectedNamedViews();
    /// Whether a view of the active design is selected that the user may change and delete.
    static bool isOwnViewSelected();
};

}  // namespace Ku::Commands
