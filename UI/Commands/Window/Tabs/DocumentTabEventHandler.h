#pragma once

#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Windows/ApplicationBar.h"

namespace Ku::Commands {

/// Handles the tab of a design: activates and closes the design, and shows its tooltip.
class DocumentTabEventHandler : public ApplicationBar::TabEventHandlerBase {
public:
    /// A negative index means the active window.
    DocumentTabEventHandler(Ks::Document* document, int workspaceWndIndex);

    bool isEqual(const TabEventHandlerBase* other) const override;
    TabEventHandlerBase* clone() const override {
        return new DocumentTabEventHandler(document_.get(), window_);
    }
    void supportsMultiWindow(bool value) override { supportsMultiWindow_ = value; }
    bool supportsMultiWindow() const override { return supportsMultiWindow_; }
    bool isDocument() const override { return true; }
    bool hasDocument(const DocumentSession* session) const override;
    Ks::Document* document() const override { return document_.get(); }
    void updateDocIdentifier() override;
    const boost::uuids::uuid& identifier() const { return identifier_; }
    int workspaceWndIndex() const override { return window_; }
    bool documentIsReadOnly() const override;

    void onActivate() override;
    /// Always returns false, so that the tab bar keeps the tab. Closing the design removes it, unless the
    /// user cancels.
    bool onCloseRequested() override;
    void onToolTipRequested(const QRect& tab, bool show) override;

protected:
    Ks::IString documentToolTip() const;
    Ks::HString getDocumentInfo() const;
    Ks::IString versionTime() const;

private:
    /// Keeps the object in memory after the document was closed, since the tab is removed only then.
    const Ks::StrongRef<Ks::Document> document_;
    boost::uuids::uuid identifier_{};
    bool supportsMultiWindow_;
    const int window_;
};

}  // namespace Ku::Commands
