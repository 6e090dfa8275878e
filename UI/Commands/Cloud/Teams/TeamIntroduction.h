#pragma once

#include "Platform/Base/Task.h"
#include "UI/Commands/Widgets/QTCustomToolTip.h"

#include <QtCore/QPointer>

class QAbstractButton;

namespace Ku {

class AnimatedPicture;

/// Explains in two sentences what a team is.
QString teamHubOnboardingMessage();

/// The content of a tooltip that explains what a team is.
class QTTHOToolTipContent : public QTCustomToolTipContent {
public:
    QTTHOToolTipContent(const QColor& background, int width);
    int contentHeight() const override { return heightForWidth(width()); }
};

/// A button in a dialog, such as that for uploads, which invites the user to work in a team. It is hidden
/// until `showAnimated`.
class QTHubOnboardingWidget : public QWidget {
    Q_OBJECT
public:
    explicit QTHubOnboardingWidget(QWidget* parent = nullptr);
    ~QTHubOnboardingWidget() override;

    /// Does nothing if the button is already visible.
    void showAnimated();

Q_SIGNALS:
    void click();
    void animationDone();

protected:
    bool event(QEvent* event) override;

private:
    void hideToolTip();

    AnimatedPicture* const picture_;
    QAbstractButton* const button_;
    QPointer<QTCustomToolTip> toolTip_;
};

/// Introduces teams to a user who works in a personal hub, and offers to set one up.
class TeamIntroductionDlgTask : public Ks::Task {
    KS_INTERFACE("TeamIntroductionDlgTask", TeamIntroductionDlgTask, Ks::Task)
public:
    static void queueOnce();

private:
    bool onExecute() override;
};

}  // namespace Ku
