#pragma once

#include "UI/Client/Dialogs/QTFrameWindow.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QVariantAnimation>

#include <array>

class QBoxLayout;
class QLabel;
class QPushButton;
class QScrollArea;

namespace Ku {

class QTErrorStrip;
class QTPageIndicator;
class QTWizardPage;

/// A dialog with several pages and the buttons Back, Cancel and Next. The current page decides what they do.
class QTWizardDialog : public QTFrameWindow {
public:
    enum WizardButtons { Back = 0, Next = 1, Cancel = 2 };

    QTWizardDialog(const QString& title, Ks::IString analyticsFeature, Ks::IString analyticsName,
                   QWidget* parent);

    /// The first page that is added becomes the current one.
    void addPage(QTWizardPage* page);
    QTWizardPage* currentPage() const { return pages_.value(current_); }
    void nextPage() { setCurrentPage(current_ + 1); }
    void previousPage() { setCurrentPage(current_ - 1); }

    // These functions do nothing unless `page` is the current page. If they enable, disable, show or hide
    // Cancel, they do the same with the close button in the header.
    void setButtonEnabled(WizardButtons button, bool enabled, const QTWizardPage* page);
    void setButtonText(WizardButtons button, const QString& text, const QTWizardPage* page);
    void setButtonVisible(WizardButtons button, bool visible, const QTWizardPage* page);

    void trackAnalytics(const Ks::IString& message) const;
    virtual void rejectWizard() { QDialog::reject(); }
    virtual void acceptWizard() { accept(); }
    /// Escape and the window's close button do the same as Cancel, if that is visible and enabled.
    void reject() override;

    static constexpr QSize pageSize{700, 455};

private:
    /// Ignores a second click or Enter immediately after a change of the page, since it was meant for the
    /// former page.
    bool eventFilter(QObject* watched, QEvent* event) override;
    QLayout* makeButtons();
    void setCurrentPage(int index);
    void press(WizardButtons button);

    const Ks::IString analyticsFeature_, analyticsName_;
    QScrollArea* const scrollArea_;
    QTPageIndicator* const indicator_;
    QPushButton* close_ = nullptr;
    std::array<QPushButton*, 3> buttons_{};
    QList<QTWizardPage*> pages_;
    int current_ = -1;
    QVariantAnimation slide_;
    QElapsedTimer turned_;
};

/// The base class for pages. Callbacks that may be called after the page was deleted need a QPointer to it.
class QTWizardPage : public QWidget {
public:
    QTWizardPage(QTWizardDialog* wizard, const QString& objectName);

    /// By default, changes the page or cancels.
    virtual void onWizardButton(QTWizardDialog::WizardButtons button);
    virtual void onPageActivated() = 0;

protected:
    /// Adds a label with rich text, whose links can be reached with the keyboard.
    QLabel* addText(const char* objectName, const QString& text = {});
    QTErrorStrip* errorStrip();
    void enableButtons(bool enabled);

    QTWizardDialog* const wizard_;
    QBoxLayout* const column_;

private:
    QTErrorStrip* errorStrip_ = nullptr;
};

}  // namespace Ku
