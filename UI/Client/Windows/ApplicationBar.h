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
    /// Reacts to what the user does with a tab. The bar keeps copies.
    class TabEventHandlerBase {
    public:
        virtual ~TabEventHandlerBase() = default;
        /// Whether both stand for the same thing, which then has one tab.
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
        /// Whether the bar removes the tab; false when somebody else will, or the user thought better of it.
        virtual bool onCloseRequested() { return true; }
        /// `tab` is the tab's place on the screen.
        virtual void onToolTipRequested(const QRect& /*tab*/, bool /*show*/) {}
    };

    /// The bar of a window; -1 stands for the active one. Null only without a window.
    static ApplicationBar* get(int window = -1);

    explicit ApplicationBar(QWidget* parent);
    ~ApplicationBar();

    /// Answers the tab's index: that of an equal tab, if there is one.
    int addTab(Ks::ImageSetResource* icon, const Ks::IString& text, const TabEventHandlerBase* handler,
               bool closable);
    void removeTab(int index);
    /// The number of tabs with designs, or with `all` of all tabs.
    int count(bool all = false) const;
    int tabs() const;
    int currentIndex() const;
    /// Shows a tab as the current one, without activating it. -1: none.
    void currentIndex(int index);
    TabEventHandlerBase* eventHandlerAt(int index) const;
    int indexOf(const DocumentSession* session) const;
    int indexOf(const TabEventHandlerBase* handler) const;
    /// -1 stands for the current tab.
    Ks::IString tabText(int index = -1) const;
    void tabText(int index, const Ks::IString& text);
    void tabIcon(int index, Ks::ImageSetResource* icon);
    /// Marks a design with changes that are not saved.
    void tabDirty(int index, bool dirty);
    /// Pictures of the persons who have this design open.
    void setAvatarImages(int index, const std::vector<Ks::IString>& paths);
    /// As if the user clicked them.
    void requestTabActivate(int index);
    void requestTabClose(int index);
    /// Goes back from the home tab or a page to the last design.
    void switchToCanvasTab();
    /// 0: designs, 1: pages. The command toolbar goes with the first.
    void setStyle(int style);
    int style() const { return style_; }

    /// The bar as an area, to show or hide it.
    Area* area() const { return area_.get(); }
    ApplicationBarWidget* widget() const { return widget_; }

private:
    std::unique_ptr<Area> area_;
    ApplicationBarWidget* widget_;
    int style_ = 0;
};

}  // namespace Ku
