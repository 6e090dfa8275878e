/*
 * Saves cameras under names in a design and changes them through requests. The conversion at the
 * top turns a camera into a flat list of numbers and back, which is how a view keeps it. Each
 * request copies the camera or name it was given and settles on a collection when it is made, but
 * looks up the view by name only when it executes. Problems are therefore reported through the
 * status at that time, and a request that reports one leaves the views as they were.
 */
#include "Platform/Scene/NamedViews.h"

#include "Platform/Base/StringTable.h"
#include "Platform/Data/Documents/AssetSettings.h"

#include <QtCore/QString>

namespace Ks {

namespace {

// These names are stored in files, so they must not change.
const EntityClass<NameView::NamedView> namedView{"NamedView"};
const EntityClass<NameView::NamedViews> namedViews{"NamedViews"};

IString text(const char* key, const char* otherwise) {
    return StringTable::getLocalizedString("Platform", key, otherwise);
}

}  // namespace

Scene::CameraParameters NameView::homeParameters(const CommonData::CommonDataAssetSettings& settings) {
    Scene::CameraParameters home;
    home.position = settings.currentHomePosition();
    home.target = settings.currentHomeTarget();
    home.up = settings.currentHomeUp();
    // As large as the view of an empty design, in centimetres.
    home.extentsWidth = home.extentsHeight = 20;
    return home;
}

Scene::CameraParameters PropertyConversion<Scene::CameraParameters>::read(const Stored& stored) {
    Scene::CameraParameters camera;
    // The code below reads `v[0]` to `v[13]` unchecked, so a list of any other length gives a
    // default camera.
    if (stored.size() != 14)
        return camera;
    const double* v = stored.data();
    camera.position = {v[0], v[1], v[2]};
    camera.target = {v[3], v[4], v[5]};
    camera.up = {v[6], v[7], v[8]};
    camera.clipNear = v[9];
    camera.clipFar = v[10];
    camera.extentsWidth = v[11];
    camera.extentsHeight = v[12];
    // Exactly 1 means orthographic and every other number perspective. `write` stores the
    // enumerator's own number, so the enumeration and this test have to stay in step.
    camera.projection = v[13] == 1 ? Scene::EProjection::orthographic : Scene::EProjection::perspective;
    return camera;
}

// The position in this list is the only thing that tells the numbers apart. `read` takes them by
// index, so a new order or length here needs the same change there, and lists stored earlier would
// no longer be understood.
std::vector<double> PropertyConversion<Scene::CameraParameters>::write(const Scene::CameraParameters& c) {
    return {c.position.x,    c.position.y,        c.position.z, c.target.x,
            c.target.y,      c.target.z,          c.up.x,       c.up.y,
            c.up.z,          c.clipNear,          c.clipFar,    c.extentsWidth,
            c.extentsHeight, double(c.projection)};
}

namespace NameView {

StrongRef<Scene::Camera> NamedView::camera() const {
    auto camera = Scene::Camera::make();
    const auto* settings = CommonData::CommonDataAssetSettings::of(asset());
    // An empty property means that no camera was ever stored, so the current home settings are
    // used at each call. Without settings, the view falls back to its own parameters.
    if (settings && std::holds_alternative<std::monostate>(property("camera")))
        camera->parameters(homeParameters(*settings));
    else
        camera->parameters(parameters());
    return camera;
}

StrongRef<LogicalSelection> NamedView::makeSelection(const ObjectPath& path) {
    return new CommonData::NamedViewSelection(path);
}

// Unlike the prefix for new views, this name doesn't come from the string table, so it is the same
// in every language.
const IString& NamedViews::homeNamedViewName() {
    static const IString name = L"HOME";
    return name;
}

StrongRef<NamedView> NamedViews::find(const IString& name) const {
    for (NamedView* view : views())
        if (view->name() == name)
            return view;
    return {};
}

IString NamedViews::generateNamedViewName(const IString& prefix) const {
    IString name = prefix;
    // The plain prefix is tried first. If "NamedView" and "NamedView1" are taken, the loop tests
    // both, then builds "NamedView2", finds it free and stops. Gaps left by deleted views are
    // filled again.
    for (int number = 1; find(name); ++number)
        name = prefix + std::to_wstring(number);
    return name;
}

StrongRef<LogicalSelection> NamedViews::makeSelection(const ObjectPath& path) {
    return new CommonData::NamedViewsSelection(path);
}

}  // namespace NameView

namespace CommonData {

using NameView::NamedViews;

NamedViewRequest::NamedViewRequest(Asset* asset, IString userName, NamedViews* views, IString name)
    : Request(asset, std::move(userName)), views_(views), name_(std::move(name)) {}

// A collection passed by the caller wins over the one in the settings. The result may be null; the
// requests accept that when they are made and report it when they execute.
static NamedViews* collection(Asset* asset, NamedViews* views) {
    if (views)
        return views;
    const auto* settings = CommonDataAssetSettings::of(asset);
    return settings ? settings->namedViews() : nullptr;
}

// A null result always comes with an error in the status, so callers only have to test the
// pointer. A missing collection is reported just like an unknown name.
NameView::NamedView* NamedViewRequest::existing(Status& status) const {
    const auto view = views_ ? views_->find(name_) : StrongRef<NameView::NamedView>();
    if (!view)
        status.addError(text("NamedViewMissing", "There is no named view of this name."));
    else if (!view->enableModify())
        status.addError(text("NamedViewFixed", "This named view can't be changed."));
    else
        return view.get();
    return nullptr;
}

NewNamedViewRequest* NewNamedViewRequest::make(Asset* asset, Scene::Camera* camera, NamedViews* views,
                                               IString name) {
    // The camera is read right here, so it must not be null, and moving it later doesn't affect
    // the request.
    auto* request = new NewNamedViewRequest(asset, text("NewNamedView", "New Named View"),
                                            collection(asset, views), std::move(name));
    request->camera_ = camera->parameters();
    return request;
}

void NewNamedViewRequest::onExecute(Status& status) {
    if (!views_)
        return status.addError(text("NamedViewsMissing", "This design has no named views."));
    // The free name is chosen on execution, not in `make`. Two unnamed requests made one after the
    // other thus don't settle on the same name beforehand.
    const IString name =
        name_.empty() ? views_->generateNamedViewName(text("NewNamedViewNamePrefix", "NamedView")) : name_;
    // Matters for names given by the caller, since a generated one has just been found free.
    if (views_->find(name))
        return status.addError(text("NamedViewExists", "There already is a named view of this name."));
    made_ = asset()->create<NameView::NamedView>(views_.get(), name);
    made_->parameters(camera_);
}

UpdateNamedViewCameraRequest* UpdateNamedViewCameraRequest::make(Asset* asset, IString name,
                                                                 Scene::Camera* camera, NamedViews* views) {
    auto* request = new UpdateNamedViewCameraRequest(asset, text("UpdateNamedView", "Update Named View"),
                                                     collection(asset, views), std::move(name));
    request->camera_ = camera->parameters();
    return request;
}

// Replaces the whole camera of the view. Its name and its other properties stay.
void UpdateNamedViewCameraRequest::onExecute(Status& status) {
    if (auto* view = existing(status))
        view->parameters(camera_);
}

UpdateNamedViewNameRequest* UpdateNamedViewNameRequest::make(Asset* asset, IString name, IString newName) {
    auto* request = new UpdateNamedViewNameRequest(asset, text("RenameNamedView", "Rename Named View"),
                                                   collection(asset, nullptr), std::move(name));
    // A name may have only one line, since lists show it.
    request->newName_ = toQString(newName).simplified().toStdWString();
    return request;
}

void UpdateNamedViewNameRequest::onExecute(Status& status) {
    auto* view = existing(status);
    // An unchanged name has to be sorted out before the search below, which would find the view
    // itself and report its name as taken. If the view is missing or fixed, `existing` has already
    // added the error.
    if (!view || newName_ == name_)
        return;
    if (newName_.empty())
        return status.addError(text("NamedViewNameEmpty", "A named view needs a name."));
    if (views_->find(newName_))
        return status.addError(text("NamedViewExists", "There already is a named view of this name."));
    view->name(newName_);
}

DeleteNamedViewRequest* DeleteNamedViewRequest::make(Asset* asset, IString name, NamedViews* views) {
    return new DeleteNamedViewRequest(asset, text("DeleteNamedView", "Delete Named View"),
                                      collection(asset, views), std::move(name));
}

// A view that may not be modified can't be deleted either, because `existing` returns null for it.
void DeleteNamedViewRequest::onExecute(Status& status) {
    if (auto* view = existing(status))
        asset()->remove(view);
}

}  // namespace CommonData
}  // namespace Ks
