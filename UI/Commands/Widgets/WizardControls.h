#pragma once

#include <QtCore/QVariantAnimation>
#include <QtGui/QIcon>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QFrame>
#include <QtWidgets/QRadioButton>

#include <functional>

class QLabel;

namespace Ks {
class ImageSetResource;
}

namespace Ku {

/// Shows the state of some work in one line: a text with a spinner or an icon.
class QTStatusControl : public QWidget {
public:
    struct Texts {
        QString progress, failed, done, paused;
    };
    explicit QTStatusControl(Texts texts, QWidget* parent = nullptr);

    /// A percentage above 0 is added to the text.
    void setInProgress(int percent = 0);
    void setFailed();
    void setDone();
    void setPaused();

private:
    void showState(const QString& text, const char* picture);
    void drawSpinner(int degrees);

    const Texts texts_;
    QLabel* const text_;
    QLabel* const icon_;
    QVariantAnimation spinner_;
};

/// A message that fades in at the top edge of its parent, with a link for a solution.
class QTErrorStrip : public QFrame {
public:
    QTErrorStrip(int width, QWidget* parent);

    /// Rich text.
    void setMessage(const QString& text);
    /// An empty text removes the link.
    void setAction(const QString& text, std::function<void()> action);
    void setCloseButtonVisible(bool visible) { close_->setVisible(visible); }
    void showStrip() { fade(true); }
    void hideStrip() { fade(false); }
    bool isShown() const { return shown_; }

private:
    void fade(bool in);

    QLabel* const message_;
    QAbstractButton* const trigger_;
    QAbstractButton* const close_;
    std::function<void()> action_;
    QVariantAnimation opacity_;
    bool shown_ = false;
};

/// The radio button of a row in a list. The list makes sure that only one is selected, and a click never
/// deselects it.
class QTHSRadioButton : public QRadioButton {
public:
    QTHSRadioButton() { setAutoExclusive(false); }

protected:
    void nextCheckState() override { setChecked(true); }
};

/// A check box that can show a partly checked state, which the user can't choose.
class QTPSCheckBox : public QCheckBox {
protected:
    void nextCheckState() override {
        setCheckState(checkState() == Qt::Checked ? Qt::Unchecked : Qt::Checked);
    }
};

/// An icon on a disc. It is invisible until it is played, and then grows to its size.
class AnimatedPicture : public QWidget {
public:
    AnimatedPicture(const Ks::ImageSetResource* picture, int size, QWidget* parent = nullptr);

    /// Does nothing while it is being played.
    void play() { growth_.start(); }
    QAbstractAnimation* animation() { return &growth_; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    const QIcon icon_;
    QVariantAnimation growth_;
};

}  // namespace Ku
