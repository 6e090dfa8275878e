/*
 * Connects the areas of layouts with the factories that make web controls for them. The function
 * in `webContents` takes the first registered factory that accepts an area and returns the widget
 * of the control it makes. When a factory is added or a control destroyed, an event makes
 * `LayoutFiller` refresh the windows of all workspaces later. Controls and delayed tasks hold
 * plain pointers to factories, so they look them up in the list of existing ones before using
 * them.
 */
#include "UI/Client/Web/WebControl.h"

#include "Platform/Base/Application.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtWidgets/QVBoxLayout>
#include <QtWidgets/QWidget>

namespace Ku {

namespace {
std::vector<WebControlFactory*>& factories() {
    static auto* all = new std::vector<WebControlFactory*>;
    return *all;
}

// Only compares the pointer, so it may be called with null or with a factory that was deleted.
bool lives(const WebControlFactory* factory) {
    return std::find(factories().begin(), factories().end(), factory) != factories().end();
}
}  // namespace

// The settings are copied, so the caller's object may go away. A browser made later, or again
// after `destroyBrowser`, gets the same ones.
WebControl::WebControl(WebControlFactory* factory, const WebBrowserSettings* settings, QWidget* parent)
    : factory_(factory),
      settings_(settings ? *settings : WebBrowserSettings()),
      widget_(new QWidget(parent)) {
    auto* column = new QVBoxLayout(widget_);
    column->setContentsMargins(0, 0, 0, 0);
}

WebControl::~WebControl() {
    // The browser goes first, while the widget that contains its view still exists.
    browser_.reset();
    // Null if Qt has already deleted the widget with its parent.
    if (widget_) {
        widget_->hide();
        // Removed from the layout now, so that the next control can use its place.
        if (const QWidget* parent = widget_->parentWidget(); parent && parent->layout())
            parent->layout()->removeWidget(widget_);
        // Deleted only when control returns to the event loop, since this may run inside an event
        // of the widget.
        widget_->deleteLater();
    }
}

WebControl* WebControl::make(WebControlFactory* factory, const WebBrowserSettings* settings, QWidget* parent,
                             bool withBrowser) {
    auto* control = new WebControl(factory, settings, parent);
    if (withBrowser)
        control->makeBrowser();
    return control;
}

void WebControl::destroy() {
    // Copied because `factory_` is gone after `delete this`.
    WebControlFactory* const factory = factory_;
    // Cleared before the deletion, so `getWebBrowser` doesn't reach a control that is being
    // destroyed. A factory that already points to another control keeps it.
    if (lives(factory) && factory->webControl == this)
        factory->webControl = nullptr;
    delete this;
    // Checked again in case the deletion also led to the end of the factory. Without a living
    // factory, no event is fired.
    if (lives(factory)) {
        WebControlFactoryEvent event(factory);
        WebControlFactoryEventSource::get()->fireDestroyed(event);
    }
}

SingleTabBrowser* WebControl::makeBrowser() {
    // A second call returns the existing browser. The result is null if the widget is gone and no
    // browser was made.
    if (!browser_ && widget_) {
        browser_ = std::make_unique<SingleTabBrowser>(&settings_, widget_);
        widget_->layout()->addWidget(browser_->getQWidget());
    }
    return browser_.get();
}

bool WebControl::visible() const {
    return widget_ && widget_->isVisible();
}

void WebControl::visible(bool value) {
    if (widget_)
        widget_->setVisible(value);
}

void WebControl::size(const Ks::Size2& size) {
    if (widget_)
        widget_->resize(size.width, size.height);
}

void WebControl::position(const Ks::Point2& position) {
    if (widget_)
        widget_->move(position.x, position.y);
}

void WebControl::reparent(QWidget* parent) {
    if (widget_)
        widget_->setParent(parent);
}

WebControlFactory::WebControlFactory() {
    factories().push_back(this);
    // Delayed until the factory is complete, since layouts will call it.
    Ks::Application::get()->urgentTasks()->add(
        [this] {
            // The factory may have been deleted before the task ran. `this` is then only compared,
            // not dereferenced.
            if (!lives(this))
                return;
            WebControlFactoryEvent event(this);
            WebControlFactoryEventSource::get()->fireAdded(event);
        },
        "WebControlFactoryAdded");
}

// Leaves `webControl` alone. A control that outlives its factory can still be destroyed, but then
// fires no event.
WebControlFactory::~WebControlFactory() {
    std::erase(factories(), this);
}

void WebControlFactory::destroyWebControl(WebControl* control) {
    if (control)
        control->destroy();
}

const std::vector<WebControlFactory*>& WebControlFactory::all() {
    return factories();
}

// Factories are asked in the order of their creation. If two accept the same area, the older one
// is used until it is deleted.
WebControlFactory* WebControlFactory::forArea(Area* area, const Ks::UniqueString* name) {
    const auto found = std::find_if(factories().begin(), factories().end(), [&](const auto* factory) {
        return factory->canCreateWebControl(area, name);
    });
    return found != factories().end() ? *found : nullptr;
}

namespace {

// Returns null if no factory accepts the area or the chosen one makes no control. The area can be
// filled later, for example when its factory is made after the layout.
const AreaContents webContents{"Web", [](Area* area, QWidget* parent) -> QWidget* {
                                   auto* factory = WebControlFactory::forArea(area, area->name());
                                   WebControl* control =
                                       factory ? factory->createWebControl(area, parent) : nullptr;
                                   if (!control)
                                       return nullptr;
                                   control->arrangementArea(area);
                                   // A factory may have made the control with another parent, or
                                   // with none.
                                   if (control->getQWidget()->parentWidget() != parent)
                                       control->reparent(parent);
                                   return control->getQWidget();
                               }};

/// Fills empty areas when a factory is added or a control was destroyed.
class LayoutFiller : public WebControlFactoryEventSite {
public:
    void webControlFactoryAdded(WebControlFactoryEvent&) override { fillLater(); }
    void webControlDestroyed(WebControlFactoryEvent&) override { fillLater(); }

private:
    void fillLater() {
        // Combines events. If three arrive before the task runs, the first adds it and the other
        // two return, so the layouts are refreshed once. The delay also keeps the refresh out of
        // the code that is just destroying a control.
        if (std::exchange(waiting_, true))
            return;
        Ks::Application::get()->urgentTasks()->add(
            [this] {
                // Reset before the refresh, so that an event fired during it adds a new task
                // instead of being lost.
                waiting_ = false;
                for (const auto& workspace : WorkspaceMgr::get()->workspaces())
                    workspace->window()->mainWindow1()->refreshAll();
            },
            "FillLayouts");
    }
    bool waiting_ = false;
};

}  // namespace

// Events are fired through this instance, so the filler is subscribed before the first one.
// Neither object is ever deleted.
WebControlFactoryEventSource* WebControlFactoryEventSource::get() {
    static auto* instance = [] {
        auto* source = new WebControlFactoryEventSource;
        source->subscribe(new LayoutFiller);
        return source;
    }();
    return instance;
}

}  // namespace Ku
