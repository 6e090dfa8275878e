#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QPointer>

namespace Ku {

class QTSaveFileOptions;

/// Comments on the file type that the user chooses in a save dialog. It has to outlive the dialog.
class QTSaveFileOptionsCallback {
public:
    enum StatusKind { note, warning, error };

    virtual ~QTSaveFileOptionsCallback() = default;
    void setQTSaveFileOptions(QTSaveFileOptions* panel);
    QTSaveFileOptions* getQTSaveFileOptions() const;

protected:
    friend class QTSaveFileOptions;
    /// Called when the dialog opens, for each choice, when Save is pressed, and when the connection comes or
    /// goes.
    virtual void onFileFilterChanged(const Ks::IString& /*fileType*/) {}

    /// A line below the file types. `block` keeps the user from saving with this type.
    void showFileFilterStatus(StatusKind kind, const Ks::IString& richText, bool block);
    void hideFileFilterStatus();

private:
    QPointer<QTSaveFileOptions> panel_;
};

/// Says which exports need the cloud, and whether they are possible now.
class FileExportOptionsCallback : public QTSaveFileOptionsCallback {
public:
    enum eCallbackContext {
        savedDesign = 0,
        /// A new version is saved before the export.
        pendingChanges = 1,
        neverSaved = 2
    };
    explicit FileExportOptionsCallback(eCallbackContext context) : context_(context) {}
    /// For a dialog that is open while the design changes or is saved.
    void context(eCallbackContext context);

protected:
    void onFileFilterChanged(const Ks::IString& fileType) override;

private:
    void commentOnTranslation();
    void commentOnAppearances();
    eCallbackContext context_;
};

}  // namespace Ku
