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
    /// A plain label takes the focus before its first link does, or without any, and nobody sees where it is.
    void focusInEvent(QFocusEvent* event) override {
        QLabel::focusInEvent(event);
        const bool isTab = event->reason() == Qt::TabFocusReason;
        if (isTab || event->reason() == Qt::BacktabFocusReason)
            focusNextPrevChild(isTab);
    }
    /// Backwards, a plain label never leaves a link that stands at its beginning.
    bool focusNextPrevChild(bool next) override {
        return !next && selectionStart() == 0 ? QFrame::focusNextPrevChild(next)
                                              : QLabel::focusNextPrevChild(next);
    }
};

}  // namespace Ku
