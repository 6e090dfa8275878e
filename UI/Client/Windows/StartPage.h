#pragma once

#include "Platform/Base/Text.h"

#include <QtWidgets/QWidget>

namespace Ku {

/// The centre of a window that has neither a design nor a page to show: what one can begin with.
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
