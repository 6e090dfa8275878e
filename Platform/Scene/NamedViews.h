#pragma once

#include "Platform/Data/Documents/EntityValue.h"
#include "Platform/Data/Documents/Request.h"
#include "Platform/Data/Documents/Selection.h"
#include "Platform/Scene/Camera.h"

namespace Ks {

template <>
struct PropertyConversion<Scene::CameraParameters> {
    using Stored = std::vector<double>;
    static Scene::CameraParameters read(const Stored& stored);
    static Stored write(const Scene::CameraParameters& camera);
};

namespace CommonData {
class CommonDataAssetSettings;
}

namespace NameView {

/// The orthographic view from a design's home position.
Scene::CameraParameters homeParameters(const CommonData::CommonDataAssetSettings& settings);

/// A camera that is saved with a design under a name.
class NamedView : public Entity {
    KS_INTERFACE("Ks::NameView::NamedView", NamedView, Entity)
public:
    EntityValue<Scene::CameraParameters> parameters{this, "camera"};
    /// Whether the view always shows the whole design, as the home view does.
    EntityValue<bool> isFixed{this, "fixed"};
    /// Whether the user may change and delete it.
    EntityValue<bool> enableModify{this, "modifiable", true};

    /// A camera for this view. The home view stores none: it follows the design's settings.
    StrongRef<Scene::Camera> camera() const;
    StrongRef<LogicalSelection> makeSelection(const ObjectPath& path) override;
};

/// The named views of a design, below its settings.
class NamedViews : public Entity {
    KS_INTERFACE("Ks::NameView::NamedViews", NamedViews, Entity)
public:
    /// The name of the view that is always there.
    static const IString& homeNamedViewName();

    std::vector<NamedView*> views() const { return children<NamedView>(); }
    /// The view of exactly this name, or null.
    StrongRef<NamedView> find(const IString& name) const;
    /// The prefix itself, or the first "prefix1", "prefix2" … that is free.
    IString generateNamedViewName(const IString& prefix) const;
    StrongRef<LogicalSelection> makeSelection(const ObjectPath& path) override;
};

}  // namespace NameView

namespace CommonData {

class NamedViewSelection : public LogicalSelection {
    KS_INTERFACE("Ks::CommonData::NamedViewSelection", NamedViewSelection, LogicalSelection)
public:
    explicit NamedViewSelection(const ObjectPath& path) : LogicalSelection(path) {}
    NameView::NamedView* namedView() const { return query<NameView::NamedView>(logicalPath().leaf()); }
};

class NamedViewsSelection : public LogicalSelection {
    KS_INTERFACE("Ks::CommonData::NamedViewsSelection", NamedViewsSelection, LogicalSelection)
public:
    explicit NamedViewsSelection(const ObjectPath& path) : LogicalSelection(path) {}
    NameView::NamedViews* namedViews() const { return query<NameView::NamedViews>(logicalPath().leaf()); }
};

// Requests that change the named views of a design. They store the camera as it is when they are made. If
// `views` is null, they find the named views in the design's settings.

class NamedViewRequest : public Request {
public:
    NamedViewRequest(Asset* asset, IString userName, NameView::NamedViews* views, IString name);

protected:
    /// The view that the request is about; adds an error when there is none, or when it can't be changed.
    NameView::NamedView* existing(Status& status) const;

    const StrongRef<NameView::NamedViews> views_;
    const IString name_;
};

class NewNamedViewRequest : public NamedViewRequest {
public:
    /// If the name is empty, the view gets a free one, such as "NamedView2".
    static NewNamedViewRequest* make(Asset* asset, Scene::Camera* camera, NameView::NamedViews* views,
                                     IString name);
    const StrongRef<NameView::NamedView>& getNewNamedView() const { return made_; }

protected:
    void onExecute(Status& status) override;

private:
    using NamedViewRequest::NamedViewRequest;
    Scene::CameraParameters camera_;
    StrongRef<NameView::NamedView> made_;
};

class UpdateNamedViewCameraRequest : public NamedViewRequest {
public:
    static UpdateNamedViewCameraRequest* make(Asset* asset, IString name, Scene::Camera* camera,
                                              NameView::NamedViews* views = nullptr);

protected:
    void onExecute(Status& status) override;

private:
    using NamedViewRequest::NamedViewRequest;
    Scene::CameraParameters camera_;
};

class UpdateNamedViewNameRequest : public NamedViewRequest {
public:
    static UpdateNamedViewNameRequest* make(Asset* asset, IString name, IString newName);

protected:
    void onExecute(Status& status) override;

private:
    using NamedViewRequest::NamedViewRequest;
    IString newName_;
};

class DeleteNamedViewRequest : public NamedViewRequest {
public:
    static DeleteNamedViewRequest* make(Asset* asset, IString name, NameView::NamedViews* views = nullptr);

protected:
    void onExecute(Status& status) override;

private:
    using NamedViewRequest::NamedViewRequest;
};

}  // namespace CommonData
}  // namespace Ks
