#include "UI/Client/Canvas/SpaceMouse.h"

#include "Platform/Base/OperationInterrupter.h"
#include "Platform/Base/TextCommand.h"
#include "UI/Client/Canvas/OrbitUtil.h"
#include "UI/Client/Canvas/SplitViewUtil.h"

#include <QtCore/QFileInfo>
#include <QtCore/QSocketNotifier>
#include <QtWidgets/QApplication>

#include <sys/socket.h>

// Keeps the header from including X11's macros.
#define SPNAV_CONFIG_H_
#include <spnav.h>

namespace Ku {

namespace {

using Parameters = Ks::TextCommandParameters;

class SpaceMouseEventSource : public Ks::EventSource<SpaceMouseEventSite> {
public:
    static SpaceMouseEventSource* get() {
        static auto* instance = new SpaceMouseEventSource;
        return instance;
    }
    void fireCameraUpdated() {
        Ks::Event event;
        fire(&SpaceMouseEventSite::cameraUpdated, event);
    }
    void fireButtonClicked(SpaceMouseButton button) {
        SpaceMouseEvent event(button);
        fire(&SpaceMouseEventSite::spaceMouseButtonClicked, event);
    }
};

/// The design follows the cap of the 3D mouse: x to the right, y up, z away from the user. When it is pushed
/// all the way, the cap reports about 350, some sixty times a second.
void moveCamera(const DrGeVector3d& push, const DrGeVector3d& twist) {
    GraphicsView* const view = SceneUtilities::getActiveAssetGraphicView();
    if (!view)
        return;
    constexpr double pixels = 1 / 25.0;
    Ks::Scene::Camera& camera = *view->camera();
    const auto offset =
        (camera.right() * push.x + camera.parameters().upright() * push.y) * (-pixels * view->getPixelSize());
    const double factor = std::exp(push.z / 10000);
    camera.dolly(offset);
    camera.zoom(factor, view->modelFragment()->bounds().diameter());
    SplitViewUtil::get()->performWindowSync(SplitViewUtil::zoom, view, factor, offset);
    if (!isDrawing(*view))
        OrbitUtil::orbitAsPreferred(camera, -twist.y * pixels / 2, twist.x * pixels / 2, -twist.z / 10000);
    view->navora().performCamOperations();
    SpaceMouseEventSource::get()->fireCameraUpdated();
}

void handle(const spnav_event& event) {
    // The system's service sends its events to all programs, but only the active one may react to them.
    if (!QApplication::activeWindow() || QApplication::activeModalWidget() ||
        Ks::OperationInterrupter::isOn())
        return;
    if (const auto& cap = event.motion; event.type == SPNAV_EVENT_MOTION)
        moveCamera({double(cap.x), double(cap.y), double(cap.z)},
                   {double(cap.rx), double(cap.ry), double(cap.rz)});
    else if (const auto& key = event.button;
             event.type == SPNAV_EVENT_BUTTON && key.press && key.bnum <= int(SpaceMouseButton::fit))
        SpaceMouseEventSource::get()->fireButtonClicked(SpaceMouseButton(key.bnum));
}

void connectToService() {
    // Looks for the service's socket first, since without it `spnav_open` writes an error to standard error.
    if (spnav_fd() != -1 || !QFileInfo::exists(qEnvironmentVariable("SPNAV_SOCKET", "/var/run/spnav.sock")) ||
        spnav_open() == -1)
        return;
    auto* const notifier = new QSocketNotifier(spnav_fd(), QSocketNotifier::Read, qApp);
    QObject::connect(notifier, &QSocketNotifier::activated, notifier, [notifier] {
        for (spnav_event event; spnav_poll_event(&event);)
            handle(event);
        // After the end of the service, its socket stays readable for ever, so the program stops watching it.
        if (char next; recv(spnav_fd(), &next, 1, MSG_PEEK | MSG_DONTWAIT) == 0) {
            notifier->setEnabled(false);
            notifier->deleteLater();
            spnav_close();
        }
    });
}

Ks::TextCommandResult move(const Parameters& parameters) {
    if (!SceneUtilities::getActiveAssetGraphicView())
        return {1, L"There is no view to use"};
    const auto axis = [&](int i) {
        return i < parameters.parameters() ? parameters.parameterAsInt(i) * 1.0 : 0;
    };
    moveCamera({axis(0), axis(1), axis(2)}, {axis(3), axis(4), axis(5)});
    return {};
}

Ks::TextCommandResult press(const Parameters& parameters) {
    static constexpr std::wstring_view names[] = {
        L"LeftButton", L"RightButton", L"Top",     L"Left",   L"Right",  L"Front", L"Bottom",
        L"Back",       L"RollCW",      L"RollCCW", L"IsoFRT", L"IsoBLT", L"Home",  L"Fit"};
    const auto* const name = std::ranges::find(names, parameters[0]);
    if (name == std::end(names))
        return {1, L"A 3D mouse has no button of this name."};
    SpaceMouseEventSource::get()->fireButtonClicked(SpaceMouseButton(name - names));
    return {};
}

const Ks::TextCommandFunction moveText{
    "SpaceMouse", "Move", "<x> <y> <z> [<rx> <ry> <rz>] Pushes and twists the cap of a 3D mouse, 350 at most",
    "", move};
const Ks::TextCommandFunction pressText{"SpaceMouse", "Press",
                                        "<LeftButton|RightButton|Top|Left|Right|Front|Bottom|Back|RollCW|"
                                        "RollCCW|IsoFRT|IsoBLT|Home|Fit> Presses a button of a 3D mouse",
                                        "%s", press};

}  // namespace

void SpaceMouseEventSite::subscribe() {
    static std::once_flag connected;
    std::call_once(connected, [] {
        connectToService();
        // Tries again when the user returns to this program, since the service may run by now.
        QObject::connect(qApp, &QGuiApplication::applicationStateChanged, qApp, connectToService);
    });
    SpaceMouseEventSource::get()->subscribe(this);
}

}  // namespace Ku
