#pragma once

#include "UI/Commands/Widgets/QLabelAutoElided.h"

#include <QtCore/QVariantAnimation>
#include <QtWidgets/QFrame>

#include <deque>
#include <map>

class QScrollArea;

namespace Ku {

/// A turning spinner while something loads, else a line of text.
class QLabelLoading : public QLabelAutoElided {
public:
    explicit QLabelLoading(QWidget* parent = nullptr);
    void setLoading(bool loading);
    void setFullText(const QString& text) override;

private:
    void setAngle(int degrees);

    QString text_;
    QVariantAnimation animation_;
};

/// Wraps its text over the lines that fit, and ends the last one with an ellipsis.
class QLabelMultilineAutoElided : public QFrame {
    Q_OBJECT
public:
    explicit QLabelMultilineAutoElided(QWidget* parent = nullptr);
    const QString& text() const { return text_; }
    void setText(const QString& text);
    bool isElided() const { return elided_; }

Q_SIGNALS:
    void elisionChanged(bool elided);

private:
    void paintEvent(QPaintEvent* event) override;

    QString text_;
    bool elided_ = true;
};

class QtWidgetsListViewCell : public QFrame {
public:
    explicit QtWidgetsListViewCell(QString identifier) : identifier_(std::move(identifier)) {}
    /// Cells with the same one can stand in for each other.
    const QString& reuseIdentifier() const { return identifier_; }
    void setSelected(bool selected);
    bool isSelected() const { return selected_; }
    virtual bool isSelectable() const { return true; }

private:
    void paintEvent(QPaintEvent*) override;

    const QString identifier_;
    bool selected_ = false;
};

class QtWidgetsListView;

/// What a list shows, and who hears of the user's choice.
class QtWidgetsListViewDatasource {
public:
    virtual ~QtWidgetsListViewDatasource() = default;
    virtual int numberOfRows() const = 0;
    virtual int heightForRow(int row) const = 0;
    /// One from `dequeueReusableCell`, or a new one.
    virtual QtWidgetsListViewCell* cellForRow(int row, QtWidgetsListView& list) = 0;
    virtual void didSelectRow(int row) = 0;
};

/// A list whose rows are widgets. Only rows in view have one; those that leave it are used again.
class QtWidgetsListView : public QFrame {
public:
    QtWidgetsListView();

    /// Null takes all rows away.
    void datasource(QtWidgetsListViewDatasource* source);
    /// Asks for all rows again; none is selected afterwards.
    void reloadData();
    /// The cell of this kind that has been out of use longest, or null.
    QtWidgetsListViewCell* dequeueReusableCell(const QString& identifier);
    /// Null for a row that is out of view.
    QtWidgetsListViewCell* cellOf(int row) const;
    /// Highlights a row without telling the datasource.
    void selectRow(int row);

    // Over the rows.
    void showLoading();
    void hideLoading();
    void showMessage(const QString& text);

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    int rows() const { return int(tops_.size()) - 1; }
    /// -1 above the first row, and `rows()` below the last.
    int rowAt(int y) const;
    void choose(int row);
    void park(QtWidgetsListViewCell* cell);
    void layoutVisibleRows();

    QScrollArea* const scrollArea_;
    QWidget* const content_;
    QLabelLoading* const loadingLabel_;
    QtWidgetsListViewDatasource* datasource_ = nullptr;
    /// Where each row begins, and where the last one ends.
    std::vector<int> tops_{0};
    std::map<int, QtWidgetsListViewCell*> visibleRows_;
    std::map<QString, std::deque<QtWidgetsListViewCell*>> reusableCells_;
    int selectedRow_ = -1;
};

}  // namespace Ku
