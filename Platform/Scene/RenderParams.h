#pragma once

#include "Platform/Scene/Node.h"

namespace Lumo::Scene {

enum EVisualStyle {
    shaded = 0,
    shadedWithHiddenEdges = 1,
    shadedWithVisibleEdges = 2,
    wireframe = 3,
    wireframeWithHiddenEdges = 4,
    wireframeWithVisibleEdges = 5
};

}  // namespace Lumo::Scene

namespace Ks::Scene {

/// How selected solids stand out: tinted and outlined, only tinted, only outlined, or not at all.
enum SelectionEffectOptions {
    normalSelection = 1,
    fastSelection = 2,
    simplifiedSelection = 3,
    noSelection = 4
};

/// How a fragment of a view, such as the model, is drawn. `params.visualStyle()` reads a setting,
/// `params.visualStyle(value)` changes it.
class IRenderParams : public RefCounted {
public:
    template <class T>
    class Setting {
    public:
        explicit Setting(IRenderParams* params, T value = {}) : params_(params), value_(value) {}
        const T& operator()() const { return value_; }
        void operator()(const T& value) {
            if (value == value_)
                return;
            value_ = value;
            params_->changed();
        }

    private:
        IRenderParams* params_;
        T value_;
    };

    /// The settings of the view fragment that has this node; null if none has it.
    static IRenderParams* of(GroupNode* fragmentNode);

    Setting<int> visualStyle{this, Lumo::Scene::shadedWithVisibleEdges};
    /// Draws the design as if by hand: 0 off, 1 pastel, 3 graphite; 2 is unused.
    Setting<int> nprEffect{this, 0};
    Setting<bool> groundPlaneEnabled{this, true};
    Setting<bool> groundShadowEnabled{this, true};
    Setting<bool> groundReflectionEnabled{this, false};
    Setting<bool> objectShadowEnabled{this, false};
    Setting<bool> ambientOcclusionEnabled{this, true};
    Setting<bool> antiAliasing{this, true};
    Setting<bool> translucentFills{this, true};
    Setting<bool> layoutGrid{this, true};
    /// The distance between the grid's major lines in centimetres; 0 lets it follow the zoom.
    Setting<double> gridSpacing{this, 0};
    Setting<int> gridSubdivisions{this, 10};
    /// The design's unit of length in centimetres. An adaptive grid has cells of … 0.1, 1, 10 … such units.
    Setting<double> gridUnit{this, 1};
    Setting<bool> gridNumbers{this, false};
    Setting<int> selectionEffect{this, normalSelection};
    Setting<float> groundPlaneOffset{this, 0.0f};
    Setting<bool> groundPlaneLocked{this, false};
    /// The direction of the world that points up.
    Setting<DrGeVector3d> sceneUp{this, DrGeVector3d::kYAxis};
    /// Kinds of objects that are not shown.
    Setting<std::vector<HString>> hiddenCategories{this};

    /// The ground plane for a scene with this box. It goes through the origin or, if the scene reaches
    /// further down, lies right below the scene. With `groundPlaneLocked`, it always goes through the origin.
    /// `groundPlaneOffset` moves it up or down.
    DrGePlane calculateGroundPlane(const BBox& worldBox) const;

    std::uint64_t revision() const { return revision_; }

private:
    void changed();
    std::uint64_t revision_ = 1;
};

}  // namespace Ks::Scene
