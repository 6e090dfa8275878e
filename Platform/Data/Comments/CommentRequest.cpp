/*
 * Builds the JSON of comments: links to entities, optionally with a point, and the camera of the
 * view. `toJson` and `fromJson` share their keys, so a new field must be added to both to survive
 * a round trip.
 */
#include "Platform/Data/Comments/CommentRequest.h"

namespace Ks::CloudBrowser::Comments {

namespace {

template <class Triple>
JSONNode listOf(const Triple& value) {
    JSONNode list("[]");
    for (const double each : {value.x, value.y, value.z})
        list.push_back(each);
    return list;
}

// Expects the order x, y, z in which `listOf` writes.
template <class Triple>
Triple tripleOf(const JSONRef& list) {
    return {list[0].asDouble(), list[1].asDouble(), list[2].asDouble()};
}

}  // namespace

JSONRef RequestData::addLink(const HString& entityId) {
    const JSONRef links = properties_["links"];
    JSONNode link;
    link["entity"] = entityId;
    links.push_back(link);
    // Returns the element in the list, not the local node, since `addLinkPoint` adds its point
    // through this reference.
    return links[links.size() - 1];
}

void RequestData::addLinkPoint(const HString& entityId, const DrGePoint3d& point) {
    addLink(entityId)["point"] = listOf(point);
}

JSONNode CameraInfo::toJson() const {
    JSONNode json;
    json["eye"] = listOf(eye);
    json["target"] = listOf(target);
    json["up"] = listOf(up);
    json["pivotPoint"] = listOf(pivotPoint);
    json["pivotEnabled"] = pivotEnabled;
    json["fieldOfView"] = fieldOfView;
    json["projection"] = int(projection);
    json["extentsHeight"] = extentsHeight;
    json["aspectRatio"] = aspectRatio;
    return json;
}

// The up vector, field of view and aspect ratio don't depend on the unit of length, so they stay.
// A factor of 0.1 turns an eye at (10, 20, 30) into (1, 2, 3).
void CameraInfo::scale(double factor) {
    for (DrGePoint3d* point : {&eye, &target, &pivotPoint})
        *point = {point->x * factor, point->y * factor, point->z * factor};
    extentsHeight *= factor;
}

CameraInfo CameraInfo::fromJson(const JSONRef& json) {
    CameraInfo camera;
    camera.eye = tripleOf<DrGePoint3d>(json["eye"]);
    camera.target = tripleOf<DrGePoint3d>(json["target"]);
    camera.up = tripleOf<DrGeVector3d>(json["up"]);
    camera.pivotPoint = tripleOf<DrGePoint3d>(json["pivotPoint"]);
    camera.pivotEnabled = json["pivotEnabled"].asBool();
    camera.fieldOfView = json["fieldOfView"].asDouble();
    // Keeps the cast within 1 to 3: a 0 becomes 1 and a 7 becomes 3.
    camera.projection = CameraProjectionType(std::clamp(json["projection"].asInt(1), 1, 3));
    camera.extentsHeight = json["extentsHeight"].asDouble();
    camera.aspectRatio = json["aspectRatio"].asDouble(1);
    return camera;
}

}  // namespace Ks::CloudBrowser::Comments
