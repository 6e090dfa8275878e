/*
 * Checks that cancelling the making of one traced mesh doesn't harm those made before. Each round
 * keeps a finished mesh, overwrites the stack its making has used, and then cancels another one on
 * its own thread, which must come out empty.
 */
#include "Platform/Base/LongWork.h"
#include "Platform/Scene/TracedMesh.h"
#include "Tests/Support/TestSupport.h"

#include <thread>

using namespace Ks;
using Scene::TracedMesh;

namespace {

std::shared_ptr<const Mesh> triangles(std::uint32_t count) {
    Mesh mesh;
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto x = float(i);
        mesh.points.insert(mesh.points.end(), {{x, 0, 0}, {x + 1, 0, 0}, {x, 1, 0}});
        mesh.triangles.push_back({3 * i, 3 * i + 1, 3 * i + 2});
    }
    return std::make_shared<const Mesh>(std::move(mesh));
}

/// Overwrites what earlier calls have left on the stack, so that code that still uses it fails.
double overwriteStack(int depth) {
    // Being volatile, the writes can't be optimised away. A depth of 500 gives 501 calls with 512
    // bytes each, so about 250 KB are overwritten.
    volatile double room[64];
    for (volatile double& value : room)
        value = 1;
    return depth > 0 ? overwriteStack(depth - 1) + room[depth % 64] : 0;
}

}  // namespace

TEST(TracedMeshes, CancellingOneLeavesTheOthersAlone) {
    std::vector<std::shared_ptr<const TracedMesh>> kept;
    for (int i = 0; i < 50; ++i) {
        kept.push_back(TracedMesh::of(triangles(100)));
        overwriteStack(500);
        std::thread([] {
            Progress cancelled;
            cancelled.cancel();
            EXPECT_TRUE(TracedMesh::of(triangles(20'000), &cancelled)->mesh().triangles.empty());
        }).join();
    }
    EXPECT_EQ(kept.front()->mesh().triangles.size(), 100);
}
