#include "Platform/Scene/GraphicsOptions.h"

namespace Ks::Scene {

GraphicsOptionGroup* GraphicsOptionGroup::get() {
    static auto* instance = new GraphicsOptionGroup;
    return instance;
}

}  // namespace Ks::Scene
