#pragma once

#include <QtGui/QFocusEvent>
#include <QtWidgets/QLabel>

namespace Ku {

/// A text whose links can be reached with the Tab key.
class LinkLabel : public QLabel {
public:
    explicit LinkLabel(const QString& text, QWidget* parent = nullptr) : QLabel(text, parent) {
        setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
        setFocusPolicy(Qt::TabFocus);
    }

private:
    /// With the Tab key, an ordinary label first gets the focus itself, which nobody can see. So the focus
    /// moves on to its first link, or to the next widget if there is none.
    void focusInEvent(QFocusEvent* event) override {
        QLabel::focusInEvent(event);
        const bool isTab = event->reason() == Qt::TabFocusReason;
        if (isTab || event->reason() == Qt::BacktabFocusReason)
            focusNextPrevChild(isTab);
    }
    /// With Shift+Tab, an ordinary label would keep the focus at a link at its beginning.
    bool focusNextPrevChild(bool next) override {
        return !next && selectionStart() == 0 ? QFrame::focusNextPrevChild(next)
                                              : QLabel::focusNextPrevChild(next);
    }
};

}  // namespace Ku
