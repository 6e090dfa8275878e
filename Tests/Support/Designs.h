/*
 * Builds a small document in memory that tests can draw, pick or change. The constructor fills it
 * and keeps pointers to its parts, which are only for use while the object exists, because the
 * destructor closes the document. Copying is forbidden, since two copies would close the same
 * document.
 */
#pragma once

#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Data/Documents/Transaction.h"

namespace Tests {

/// A small design: a plate with two instances of a knob, a sketch and a plane.
struct Design {
    Design() {
        using namespace Ks;
        Status status;
        document =
            DocumentMgr::get()->create(AssetTypeMgr::get()->assetType("VeltraAssetType"), status, L"Knobs");
        asset = document->activeAsset();
        auto* adapter = query<Comp::ComponentAssetAdapter>(asset->adapter());
        root = adapter->rootComponent();
        plate = asset->create<Geometry::Body>(root, L"Plate");
        plate->mesh(Shapes::box({-8, -4, 0}, {8, 4, 1}));
        plate->color({0.55, 0.62, 0.70});
        knob = adapter->newComponent(L"Knob");
        auto* body = asset->create<Geometry::Body>(knob, L"Knob");
        body->mesh(Shapes::revolved({{0, 0}, {2, 0}, {2, 2}, {1.5, 2.6}, {0, 2.6}}));
        body->color({0.80, 0.42, 0.25});
        // Both instances stand on the plate's upper side at z = 1 and share one component, so a
        // change to the knob's body concerns both.
        left = adapter->insert(knob, root, DrGeMatrix3d::translation({-4, 0, 1}));
        right = adapter->insert(knob, root, DrGeMatrix3d::translation({4, 0, 1}));
        sketch = asset->create<Geometry::Sketch>(root, L"Outline");
        sketch->transform(DrGeMatrix3d::translation({0, 0, 1}));
        // Pairs of x and y in one list: a rectangle of 2 by 6 that ends at its first point, in the
        // gap between the knobs.
        sketch->curves({{-1, -3, 1, -3, 1, 3, -1, 3, -1, -3}});
        plane = asset->create<Geometry::WorkPlane>(root, L"Plane");
        // The right factor applies first: the plane is turned upright by 90 degrees, then moved
        // behind the plate.
        plane->transform(DrGeMatrix3d::translation({0, 7, 3}) *
                         DrGeMatrix3d::rotation(1.5707963267948966, DrGeVector3d::kXAxis));
        plane->size(6);
    }
    ~Design() { document->close(); }
    Design(const Design&) = delete;
    Design& operator=(const Design&) = delete;

    Ks::StrongRef<Ks::Document> document;
    Ks::Asset* asset;
    Ks::Comp::Component* root;
    Ks::Comp::Component* knob;
    Ks::Geometry::Body* plate;
    Ks::Comp::ComponentInstance *left, *right;
    Ks::Geometry::Sketch* sketch;
    Ks::Geometry::WorkPlane* plane;
};

}  // namespace Tests
