#pragma once

#include "Platform/Base/Task.h"
#include "UI/Commands/Widgets/QTCustomToolTip.h"

namespace Ku {

/// Says in a tooltip what a team is.
class QTTHOToolTipContent : public QTCustomToolTipContent {
public:
    QTTHOToolTipContent(const QColor& background, int width);
    int contentHeight() const override { return heightForWidth(width()); }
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
