#pragma once

#include "UI/Client/Dialogs/QTFrameWindow.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QLineEdit;

namespace Ku {

struct SaveAsImageOptions {
    /// In pixels.
    int width = 0, height = 0;
    bool transparentBackground = false;
    bool antiAliasing = true;
    /// In pixels per inch; 0 if the user hasn't chosen one.
    int resolution = 0;
};

/// Asks for the size and background of a captured image. It changes the options directly, and remembers the
/// choices even if it is cancelled.
class QTSaveAsImageOptionsDlg : public QTFrameWindow {
public:
    explicit QTSaveAsImageOptionsDlg(SaveAsImageOptions* options);
    ~QTSaveAsImageOptionsDlg() override;

private:
    /// The width or the height, with its row in the form.
    struct Side {
        int& pixels;
        /// The value in the chosen unit.
        double value = 0;
        QLineEdit* edit = nullptr;
        QLabel* output = nullptr;
    };

    template <class Visit>
    void forEachOption(const Visit& visit);
    void buildForm();
    QWidget* buildSizeGroup();
    void connectForm();
    bool isInInches() const { return unitIndex_ == 1; }
    double aspect() const { return double(window_.width()) / window_.height(); }
    double inUnit(int pixels) const { return isInInches() ? double(pixels) / resolution_ : pixels; }
    void setValue(Side& side, double value);
    void showValue(const Side& side);
    void sideEdited(Side& side);
    void unitChosen(int index);
    void applySizePreset();
    void refresh();

    SaveAsImageOptions& options_;
    Side width_{options_.width}, height_{options_.height};
    bool lockRatio_ = true;
    int unitIndex_ = 0, sizeIndex_ = 0, resolution_ = 0;
    QSize window_{800, 600};
    /// The largest size with the camera's aspect ratio that fits into the view.
    QSize framed_;

    QComboBox *sizes_ = nullptr, *units_ = nullptr;
    QLabel* heightUnit_ = nullptr;
    QLineEdit* resolutionEdit_ = nullptr;
    QCheckBox *lock_ = nullptr, *transparent_ = nullptr, *smooth_ = nullptr;
};

/// Returns 1 after OK, else 0.
int execSaveAsImageOptionsDialog(SaveAsImageOptions* options);

}  // namespace Ku
