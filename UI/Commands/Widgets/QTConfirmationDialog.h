#pragma once

#include "Platform/Base/Text.h"

#include <QtWidgets/QDialog>

#include <optional>

namespace Ku {

/// Asks whether to leave or archive a project, or says that this isn't possible because documents are open.
class QTConfirmationDialog : public QDialog {
    Q_OBJECT
public:
    enum ProjectKind { openProject, closedProject, secretProject, controlledProject, otherProject };

    /// `projectKind` is "OPEN", "CLOSED", "SECRET" or "CONTROLLED".
    QTConfirmationDialog(bool leave, int openDocuments, const Ks::IString& projectName,
                         const Ks::IString& projectKind, QWidget* parent = nullptr);

    ProjectKind projectKindCode() const;

protected:
    // The dialog has no frame, so the user can drag it at any free spot.
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    QWidget* makeButtons();
    QString message() const;

    const bool leave_;
    const bool blocked_;
    const Ks::IString projectName_, projectKind_;
    std::optional<QPoint> grabbedAt_;
};

}  // namespace Ku
