#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Geometry.h"
#include "UI/Client/Web/SingleTabBrowser.h"

#include <QtCore/QPointer>
#include <QtWidgets/QWidget>

namespace Ku {

class Area;
class Layout;
class WebControlFactory;

/// Shows web pages in an area of the layout.
class WebControl {
public:
    /// With `withBrowser` the browser is made immediately, otherwise by `makeBrowser`.
    static WebControl* make(WebControlFactory* factory, const WebBrowserSettings* settings, QWidget* parent,
                            bool withBrowser);
    /// Deletes the control and its browser. The layout may ask the factory for a new control.
    void destroy();

    SingleTabBrowser* browser() const { return browser_.get(); }
    SingleTabBrowser* makeBrowser();
    void destroyBrowser() { browser_.reset(); }

    QWidget* getQWidget() const { return widget_; }
    bool visible() const;
    void visible(bool value);
    /// The size and position of a control outside the layout. The layout arranges those in its areas.
    void size(const Ks::Size2& size);
    void position(const Ks::Point2& position);
    void reparent(QWidget* parent);
    /// The area with the control. The layout sets it.
    Area* area() const { return area_; }
    Area* arrangementArea() const { return area_; }
    void arrangementArea(Area* area) { area_ = area; }

private:
    WebControl(WebControlFactory* factory, const WebBrowserSettings* settings, QWidget* parent);
    ~WebControl();

    WebControlFactory* const factory_;
    const WebBrowserSettings settings_;
    QPointer<QWidget> widget_;
    std::unique_ptr<SingleTabBrowser> browser_;
    Area* area_ = nullptr;
};

/// Makes the web controls for some areas of the layout. For each area, the layout uses the first factory that
/// can make its control. After each `WebControlFactoryEvent`, it tries again for empty areas.
class WebControlFactory {
public:
    WebControlFactory();
    virtual ~WebControlFactory();
    WebControlFactory(const WebControlFactory&) = delete;
    WebControlFactory& operator=(const WebControlFactory&) = delete;

    virtual bool canCreateWebControl(Area* area, const Ks::UniqueString* name) const = 0;
    virtual WebControl* createWebControl(Area* area, QWidget* parent) = 0;
    /// Deletes the control. The layout doesn't call this, but derived classes do when their page is no longer
    /// needed.
    virtual void destroyWebControl(WebControl* control);
    /// For factories that show and hide their own panel. They call it themselves, the layout doesn't.
    virtual void visibilityChanged(bool) {}

    SingleTabBrowser* getWebBrowser() const { return webControl ? webControl->browser() : nullptr; }

    static const std::vector<WebControlFactory*>& all();
    /// The first factory that makes a control for this area, or null.
    static WebControlFactory* forArea(Area* area, const Ks::UniqueString* name);

protected:
    friend class WebControl;
    WebControl* webControl = nullptr;
};

/// A new factory was made, or a control was destroyed, for example after signing out.
class WebControlFactoryEvent : public Ks::Event {
public:
    explicit WebControlFactoryEvent(WebControlFactory* factory) : factory(factory) {}
    WebControlFactory* factory;
};

class WebControlFactoryEventSite : public Ks::EventSite {
public:
    virtual void webControlFactoryAdded(WebControlFactoryEvent&) {}
    virtual void webControlDestroyed(WebControlFactoryEvent&) {}
};

class WebControlFactoryEventSource : public Ks::EventSource<WebControlFactoryEventSite> {
public:
    static WebControlFactoryEventSource* get();
    void fireAdded(WebControlFactoryEvent& event) {
        fire(&WebControlFactoryEventSite::webControlFactoryAdded, event);
    }
    void fireDestroyed(WebControlFactoryEvent& event) {
        fire(&WebControlFactoryEventSite::webControlDestroyed, event);
    }
};

}  // namespace Ku
