/*
 * Collects up to sixteen rays in Embree's lane layout and traces them with one call. A caller
 * fills lanes with `set`, runs `intersect` or `occlude`, and then reads the answers from the same
 * buffer, because tracing overwrites a ray's length with the result.
 */
#pragma once

#include "Platform/Scene/Rays.h"

namespace Ks::Scene {

/// Rays that go through a scene together, which is quickest when they lie side by side.
class RayPacket {
public:
    static constexpr int size = 16;

    void set(int lane, const Vec& origin, const Vec& direction, float length) {
        auto& ray = rays_.ray;
        ray.org_x[lane] = origin.x;
        ray.org_y[lane] = origin.y;
        ray.org_z[lane] = origin.z;
        ray.dir_x[lane] = direction.x;
        ray.dir_y[lane] = direction.y;
        ray.dir_z[lane] = direction.z;
        ray.tfar[lane] = length;
        ray.mask[lane] = ~0u;
        rays_.hit.geomID[lane] = rays_.hit.instID[0][lane] = RTC_INVALID_GEOMETRY_ID;
        // Embree traces the lanes whose mask is -1 and skips those left at 0.
        used_[lane] = -1;
        isEmpty_ = false;
    }

    /// Finds the first hit of each ray.
    void intersect(const TracedScene& scene) {
        if (auto context = contextOf(RTC_INTERSECT_CONTEXT_FLAG_COHERENT); !isEmpty_)
            rtcIntersect16(used_, scene.scene(), &context, &rays_);
    }
    // In a lane that was never set, the geometry ID is 0, which counts as valid, so `used_` has to
    // be checked too.
    bool isHit(int lane) const { return used_[lane] && rays_.hit.geomID[lane] != RTC_INVALID_GEOMETRY_ID; }
    const RTCHit16& hits() const { return rays_.hit; }
    float distance(int lane) const { return rays_.ray.tfar[lane]; }
    Vec direction(int lane) const {
        return {rays_.ray.dir_x[lane], rays_.ray.dir_y[lane], rays_.ray.dir_z[lane]};
    }

    /// Only finds out whether each ray hits anything.
    void occlude(const TracedScene& scene) {
        if (auto context = contextOf(RTC_INTERSECT_CONTEXT_FLAG_INCOHERENT); !isEmpty_)
            rtcOccluded16(used_, scene.scene(), &context, &rays_.ray);
    }
    // Embree marks an occluded ray by setting `tfar` to minus infinity.
    bool isOccluded(int lane) const { return rays_.ray.tfar[lane] < 0; }

private:
    static RTCIntersectContext contextOf(RTCIntersectContextFlags flags) {
        RTCIntersectContext context;
        rtcInitIntersectContext(&context);
        context.flags = flags;
        return context;
    }

    RTCRayHit16 rays_{};
    // The calls for sixteen rays require a mask aligned to 64 bytes.
    alignas(64) int used_[size] = {};
    bool isEmpty_ = true;
};

}  // namespace Ks::Scene
