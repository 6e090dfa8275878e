#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Layout/Area.h"

namespace Ks {
class ImageSetResource;
}

namespace Ku {

class ApplicationBarWidget;
class DocumentSession;

/// The tabs of a window: the home tab, one for each open design, and pages.
class ApplicationBar {
public:
    /// Handles the user's actions on a tab. The bar stores copies.
    class TabEventHandlerBase {
    public:
        virtual ~TabEventHandlerBase() = default;
        /// Whether both handlers are for the same thing, which has only one tab.
        virtual bool isEqual(const TabEventHandlerBase* other) const = 0;
        virtual TabEventHandlerBase* clone() const = 0;
        virtual void supportsMultiWindow(bool) {}
        virtual bool supportsMultiWindow() const { return false; }
        virtual bool isDocument() const { return false; }
        virtual bool hasDocument(const DocumentSession*) const { return false; }
        virtual Ks::Document* document() const { return nullptr; }
        virtual void updateDocIdentifier() {}
        virtual int workspaceWndIndex() const;
        virtual bool documentIsReadOnly() const { return false; }
        virtual void onActivate() = 0;
        /// Returns whether the bar removes the tab. False if it will be removed by other code, or if the user
        /// has cancelled.
        virtual bool onCloseRequested() { return true; }
        /// `tab` is the tab's place on the screen.
        virtual void onToolTipRequested(const QRect& /*tab*/, bool /*show*/) {}
    };

    /// The bar of a window; -1 means the active window. Null only if there is no window.
    static ApplicationBar* get(int window = -1);

    explicit ApplicationBar(QWidget* parent);
    ~ApplicationBar();

    /// Returns the index of the tab. If there is an equal tab, no new one is added.
    int addTab(Ks::ImageSetResource* icon, const Ks::IString& text, const TabEventHandlerBase* handler,
               bool closable);
    void removeTab(int index);
    /// Moves the last tab, which is the one that was added last.
    void moveLastTab(int to);
    /// The number of tabs with designs, or with `all` of all tabs.
    int count(bool all = false) const;
    int tabs() const;
    int currentIndex() const;
    /// Marks a tab as the current one without activating it; -1 for none.
    void currentIndex(int index);
    TabEventHandlerBase* eventHandlerAt(int index) const;
    int indexOf(const DocumentSession* session) const;
    int indexOf(const TabEventHandlerBase* handler) const;
    /// -1 means the current tab.
    Ks::IString tabText(int index = -1) const;
    void tabText(int index, const Ks::IString& text);
    void tabIcon(int index, Ks::ImageSetResource* icon);
    /// Marks a design that has unsaved changes.
    void tabDirty(int index, bool dirty);
    /// Pictures of the other people who use the design.
    void setAvatarImages(int index, const std::vector<Ks::IString>& paths);
    /// Same as a click by the user.
    void requestTabActivate(int index);
    void requestTabClose(int index);
    /// Returns from the home tab or a page to the last design.
    void switchToCanvasTab();
    /// Set to 1 when a page is shown, and to 0 when a new design is. Nothing in this program reads the
    /// number, not even the bar, but other add-ins may.
    void setStyle(int style);
    int style() const { return style_; }

    /// The bar's area, with which it is shown or hidden.
    Area* area() const { return area_.get(); }
    ApplicationBarWidget* widget() const { return widget_; }

private:
    std::unique_ptr<Area> area_;
    ApplicationBarWidget* widget_;
    int style_ = 0;
};

}  // namespace Ku
