#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Base/Json.h"

#include <functional>
#include <memory>

namespace Ks::CloudBrowser::Comments {

/// The content of a new comment, without its picture.
class RequestData {
public:
    explicit RequestData(IString text, HString version = {})
        : text_(std::move(text)), version_(std::move(version)) {}
    RequestData(const RequestData& other)
        : text_(other.text_), version_(other.version_), properties_(other.properties_.duplicate()) {}
    RequestData& operator=(const RequestData&) = delete;

    const IString& text() const { return text_; }
    /// The number of the commented version of the design, as text. Empty for a reply.
    const HString& version() const { return version_; }
    void version(const HString& version) { version_ = version; }
    /// Stores in which workspace of which design the comment was written. The id is JSON with "type" (the
    /// workspace's name), "environment" (its id) and "design" (the lineage).
    void setViewable(const HString& id) { properties_["layoutName"] = id; }
    /// Links the comment to a body, or to a point on it.
    void addLinkEntity(const HString& entityId) { addLink(entityId); }
    void addLinkPoint(const HString& entityId, const DrGePoint3d& point);
    const JSONNode& properties() const { return properties_; }

private:
    JSONRef addLink(const HString& entityId);

    IString text_;
    HString version_;
    JSONNode properties_;
};

enum class CameraProjectionType { orthographic = 1, perspective = 2, perspectiveWithOrthoFaces = 3 };

/// The camera with which a design was seen. Lengths are in the design's own unit.
struct CameraInfo {
    DrGePoint3d eye, target, pivotPoint;
    DrGeVector3d up;
    bool pivotEnabled = false;
    double fieldOfView = 0;  // degrees
    CameraProjectionType projection = CameraProjectionType::orthographic;
    double extentsHeight = 0;
    double aspectRatio = 1;

    void updateRequestData(RequestData& request) const { request.properties()["camera"] = toJson(); }
    /// Converts the lengths to another unit.
    void scale(double factor);
    JSONNode toJson() const;
    static CameraInfo fromJson(const JSONRef& json);
};

/// The comments' access to the view that shows the design.
class UIAdapter {
public:
    /// Null while nothing is shown.
    virtual std::unique_ptr<CameraInfo> getActiveCamera() const = 0;
    virtual void setActiveCamera(const CameraInfo& camera) = 0;
    /// Converts between internal lengths and the design's own unit.
    virtual double toActiveUnit(double length) const = 0;
    virtual DrGePoint3d toActiveUnit(const DrGePoint3d& point) const = 0;
    virtual double fromActiveUnit(double length) const = 0;
    virtual DrGePoint3d fromActiveUnit(const DrGePoint3d& point) const = 0;
    virtual ~UIAdapter() = default;
};

/// Stores the pictures of comments. Each has a key that ends in a file name. `file` is a path on this
/// computer. `answer` receives the text of the storage's response.
class IOSSService {
public:
    virtual ~IOSSService() = default;
    virtual bool uploadFile(const HString& key, const IString& file, HString& answer) = 0;
    virtual bool downloadFile(const HString& key, HString& file) = 0;
    /// Returns whether the picture is on this computer. If so, sets `file` to its path.
    virtual bool cachedFile(const HString& key, HString& file) const = 0;
    virtual void addToCache(const HString& key, const HString& file) = 0;
    virtual HString cacheFileName(const HString& key) const = 0;
    virtual bool queryObject(const HString& key, HString& answer) = 0;
    /// Removes the picture from the storage and from this computer.
    virtual void removeFile(const HString& key) = 0;
};

/// Makes the stores for the pictures of comments. The user interface provides the factory.
class ServiceHelper {
public:
    using Factory = std::function<std::unique_ptr<IOSSService>(HString nameSpace)>;
    explicit ServiceHelper(Factory factory) : factory_(std::move(factory)) {}

    std::unique_ptr<IOSSService> ossService(const HString& nameSpace) const {
        return factory_ ? factory_(nameSpace) : nullptr;
    }

private:
    const Factory factory_;
};

}  // namespace Ks::CloudBrowser::Comments
