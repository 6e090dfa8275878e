#pragma once

#include "Platform/Base/Text.h"

#include <QtWidgets/QCheckBox>

namespace Ku {

/// A check box at the right of its text, with the application's own tooltip.
class QTCheckBox : public QCheckBox {
    Q_OBJECT
public:
    QTCheckBox(bool enabled, bool visible, const Ks::IString& text, const Ks::IString& objectName,
               const Ks::IString& tooltip, bool checked, QWidget* parent);

    const Ks::IString& tooltipText() const { return tooltip_; }
    void tooltipText(const Ks::IString& text) { tooltip_ = text; }

protected:
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    Ks::IString tooltip_;
};

}  // namespace Ku
