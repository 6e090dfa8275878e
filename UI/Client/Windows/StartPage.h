#pragma once

#include "Platform/Base/Text.h"

#include <QtWidgets/QWidget>

namespace Ku {

/// Shown in the centre of a window without designs and pages. It offers ways to begin.
class StartPage : public QWidget {
    Q_OBJECT
public:
    explicit StartPage(QWidget* parent);

private:
    void showEvent(QShowEvent* event) override;
    void follow();
    struct Beginning {
        Ks::IString commandId;
        QWidget* button;
    };
    std::vector<Beginning> beginnings_;
};

}  // namespace Ku
