#pragma once

#include "UI/Commands/Widgets/QLabelAutoElided.h"

#include <QtCore/QVariantAnimation>
#include <QtWidgets/QFrame>

#include <deque>
#include <map>

class QScrollArea;

namespace Ku {

/// Shows a spinner while something loads, and otherwise a line of text.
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

/// Shows as many lines of its text as there is room for. If the text is longer, the last line ends in an
/// ellipsis.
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
    /// Cells with the same identifier can be reused for each other.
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

/// Provides the rows of a list, and handles the user's choice.
class QtWidgetsListViewDatasource {
public:
    virtual ~QtWidgetsListViewDatasource() = default;
    virtual int numberOfRows() const = 0;
    virtual int heightForRow(int row) const = 0;
    /// Returns a cell from `dequeueReusableCell`, or a new one.
    virtual QtWidgetsListViewCell* cellForRow(int row, QtWidgetsListView& list) = 0;
    virtual void didSelectRow(int row) = 0;
};

/// A list whose rows are widgets. Only visible rows have one, and cells are reused.
class QtWidgetsListView : public QFrame {
public:
    QtWidgetsListView();

    /// Null removes all rows.
    void datasource(QtWidgetsListViewDatasource* source);
    /// Makes all rows again. None is selected afterwards.
    void reloadData();
    /// The cell with this identifier that has been unused for the longest time, or null.
    QtWidgetsListViewCell* dequeueReusableCell(const QString& identifier);
    /// Null for a row that is not visible.
    QtWidgetsListViewCell* cellOf(int row) const;
    /// Selects a row without calling the datasource.
    void selectRow(int row);

    // Cover the rows with a spinner or a text. `hideLoading` removes either.
    void showLoading();
    void hideLoading();
    void showMessage(const QString& text);

private:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    int rows() const { return int(tops_.size()) - 1; }
    /// Returns -1 above the first row, and `rows()` below the last.
    int rowAt(int y) const;
    void choose(int row);
    void park(QtWidgetsListViewCell* cell);
    void layoutVisibleRows();

    QScrollArea* const scrollArea_;
    QWidget* const content_;
    QLabelLoading* const loadingLabel_;
    QtWidgetsListViewDatasource* datasource_ = nullptr;
    /// The top of each row, and the bottom of the last one.
    std::vector<int> tops_{0};
    std::map<int, QtWidgetsListViewCell*> visibleRows_;
    std::map<QString, std::deque<QtWidgetsListViewCell*>> reusableCells_;
    int selectedRow_ = -1;
};

}  // namespace Ku
