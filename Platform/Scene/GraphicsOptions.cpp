#include "Platform/Scene/GraphicsOptions.h"

namespace Ks::Scene {

GraphicsOptionGroup* GraphicsOptionGroup::get() {
    static auto* instance = new GraphicsOptionGroup;
    return instance;
}

DisplayOptionGroup* DisplayOptionGroup::get() {
    static auto* instance = new DisplayOptionGroup;
    return instance;
}

GridOptionsGroup* GridOptionsGroup::get() {
    static auto* instance = new GridOptionsGroup;
    return instance;
}

}  // namespace Ks::Scene
