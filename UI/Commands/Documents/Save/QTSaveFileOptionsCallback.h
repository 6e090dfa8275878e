#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QPointer>

namespace Ku {

class QTSaveFileOptions;

/// Shows notes about the file type that the user chooses in a save dialog. This object has to outlive the
/// dialog.
class QTSaveFileOptionsCallback {
public:
    enum StatusKind { note, warning, error };

    virtual ~QTSaveFileOptionsCallback() = default;
    void setQTSaveFileOptions(QTSaveFileOptions* panel);
    QTSaveFileOptions* getQTSaveFileOptions() const;

protected:
    friend class QTSaveFileOptions;
    /// Called when the dialog opens, when the user chooses a type or presses Save, and when the connection
    /// changes.
    virtual void onFileFilterChanged(const Ks::IString& /*fileType*/) {}

    /// Shows a note below the file types. With `block`, the user can't save with this type.
    void showFileFilterStatus(StatusKind kind, const Ks::IString& richText, bool block);
    void hideFileFilterStatus();

private:
    QPointer<QTSaveFileOptions> panel_;
};

/// Tells the user which exports need the cloud and whether they are possible now, and which appearances
/// are replaced in a USDZ file.
class FileExportOptionsCallback : public QTSaveFileOptionsCallback {
public:
    enum eCallbackContext {
        savedDesign = 0,
        /// The design has unsaved changes. Before an export to an archive, they are saved.
        pendingChanges = 1,
        neverSaved = 2
    };
    explicit FileExportOptionsCallback(eCallbackContext context) : context_(context) {}
    /// Updates the notes. Must be called when the design is changed or saved while the dialog is open.
    void context(eCallbackContext context);

protected:
    void onFileFilterChanged(const Ks::IString& fileType) override;

private:
    void commentOnTranslation();
    void commentOnAppearances();
    eCallbackContext context_;
};

}  // namespace Ku
