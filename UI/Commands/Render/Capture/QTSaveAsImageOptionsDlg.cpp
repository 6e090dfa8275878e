/*
 * Lets the user choose the size, resolution, background and smoothing of an image, and writes each
 * choice straight into the caller's options. The constructor loads the stored choices, builds the
 * form, fills it and connects the signals last; the destructor stores the choices again. A side
 * has a value in the chosen unit, from which its pixels are derived, unless a preset sets the
 * pixels directly. Changes to the size, unit, resolution or lock all end in refresh, which updates
 * the limits and the controls that depend on them.
 */
#include "UI/Commands/Render/Capture/QTSaveAsImageOptionsDlg.h"

#include "Platform/Base/Utility.h"
#include "Platform/Scene/ImageFile.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/DialogTitle.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Render/RenderImageSize.h"
#include "UI/Commands/Support/Localized.h"

#include <QtGui/QDoubleValidator>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QDialogButtonBox>
#include <QtWidgets/QGridLayout>
#include <QtWidgets/QGroupBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>

namespace Ku {

using Commands::localizedQString;

namespace {

// Rows of the size box. They must match the order in which buildSizeGroup and the constructor add
// the items. Row 4, for example, stands for presets[2], 1024 x 1024.
enum SizeRow { windowRow = 0, customRow = 1, firstPresetRow = 2 };

constexpr struct {
    const char* label;
    QSize size;
} presets[] = {{"256 x 256 (1:1)", {256, 256}},     {"512 x 512 (1:1)", {512, 512}},
               {"1024 x 1024 (1:1)", {1024, 1024}}, {"640 x 480 (4:3)", {640, 480}},
               {"800 x 600 (4:3)", {800, 600}},     {"1024 x 768 (4:3)", {1024, 768}},
               {"1280 x 1024 (4:3)", {1280, 1024}}, {"1280 x 720 (16:9)", {1280, 720}},
               {"1920 x 1080 (16:9)", {1920, 1080}}};

// Used until the user has stored another resolution, and whenever the typed one isn't a positive
// integer.
constexpr int defaultResolution = 72;
constexpr double largest = Ks::Scene::largestImageSide;

QString withPoint(QString number) {
    return number.replace(',', '.');
}

/// Only accepts numbers in its range. In every language, the user can enter a point or a comma as the decimal
/// sign, since the dialog itself always shows a point.
class QTDoubleValidator : public QDoubleValidator {
public:
    QTDoubleValidator(double least, double most, int decimals, QObject* parent)
        : QDoubleValidator(least, most, decimals, parent) {
        // The C locale reads a point as the decimal sign, which is what withPoint produces.
        setLocale(QLocale::c());
        // The default notation of Qt would also let the user type exponents, as in 1e3.
        setNotation(StandardNotation);
    }
    State validate(QString& text, int& position) const override {
        // Checks a copy, so that a typed comma stays in the field. The handlers in connectForm
        // convert it again when they read the number.
        QString number = withPoint(text);
        const State state = QDoubleValidator::validate(number, position);
        // Qt calls a number Intermediate if it is too large but has no more digits than the limit,
        // as 6000 with a limit of 5000. Refusing it here blocks the keystroke. Empty text must
        // stay Intermediate, or the user couldn't clear the field.
        return state == Intermediate && !text.isEmpty() ? Invalid : state;
    }
};

/// The integer part. A tiny amount is added, since a division may result in a value just below an integer.
int whole(double value) {
    // The bounds keep the conversion within the range of int: -3 becomes 0, and 5e9 becomes
    // 1000000000.
    return int(std::clamp(value + 1e-7, 0.0, 1e9));
}

/// Decimals are cut off, not rounded.
QString numberText(double value, bool keepDecimals) {
    // With decimals, 8.3333 becomes 833 hundredths and is shown as 8.33. The format drops trailing
    // zeros, so 8.5 stays 8.5, and 12 digits are enough to avoid an exponent.
    return QString::number(keepDecimals ? whole(value * 100) / 100.0 : whole(value), 'g', 12);
}

// Creates a widget or layout with an object name. Without a parent among the arguments, nobody
// owns the result until it is added to a layout or given a parent.
template <class Widget, class... Arguments>
Widget* named(const char* name, Arguments&&... arguments) {
    auto* const widget = new Widget(std::forward<Arguments>(arguments)...);
    widget->setObjectName(name);
    return widget;
}

void limit(QLineEdit& edit, double most, bool withDecimals) {
    // A line edit doesn't own its validator. As refresh calls this after each edit of a size, the
    // old validators would otherwise pile up until the dialog is closed.
    delete edit.validator();
    edit.setValidator(
        new QTDoubleValidator(0, withDecimals ? most : whole(most), withDecimals ? 2 : 0, &edit));
}

}  // namespace

// Pairs each stored option with its member, so that loading and storing share the same keys and
// defaults. The visitor decides the direction: the constructor reads the option, the destructor
// writes it.
template <class Visit>
void QTSaveAsImageOptionsDlg::forEachOption(const Visit& visit) {
    // T is deduced from both the member and the default, so they need exactly the same type: 800.0
    // for a double, not 800.
    const auto option = [&]<class T>(const char* name, T& value, T otherwise) {
        visit(UIInternalOptionGroup::get()->option<T>(name, otherwise), value);
    };
    option("QTSaveAsImageOptionsDlg_lockRatioCheck", lockRatio_, true);
    option("QTSaveAsImageOptionsDlg_antialiasCheck", options_.antiAliasing, true);
    option("QTSaveAsImageOptionsDlg_transBackgroundCheck", options_.transparentBackground, false);
    option("QTSaveAsImageOptionsDlg_sizeIndex", sizeIndex_, 0);
    option("QTSaveAsImageOptionsDlg_unitIndex", unitIndex_, 0);
    option("QTSaveAsImageOptionsDlg_width", width_.value, 800.0);
    option("QTSaveAsImageOptionsDlg_height", height_.value, 600.0);
    option("QTSaveAsImageOptionsDlg_reso", resolution_, defaultResolution);
}

QTSaveAsImageOptionsDlg::QTSaveAsImageOptionsDlg(SaveAsImageOptions* options)
    : QTFrameWindow(SceneUtilities::getActiveGraphicsCanvas()), options_(*options) {
    forEachOption([](const auto& option, auto& value) { value = option(); });
    // inUnit and refresh divide by the resolution, so a stored 0 must not get through.
    resolution_ = std::max(resolution_, 1);
    unitIndex_ = std::clamp(unitIndex_, 0, 1);
    const GraphicsView* const view = SceneUtilities::getActiveAssetGraphicView();
    if (view)
        window_ = view->size();
    // The window row offers this size, while the locked ratio follows window_. Without a view,
    // both are the initial 800 x 600.
    framed_ = view ? Commands::framedSize(window_, view->camera()) : window_;
    // The stored height may stem from a window of another shape. In a window of 1600 x 900, a
    // stored width of 800 gives a height of 450.
    if (lockRatio_)
        height_.value = width_.value / aspect();
    buildForm();

    // A ray-traced picture can only be saved as it is in the canvas.
    if (view && view->canvas()->photo()) {
        transparent_->setChecked(false);
        transparent_->setEnabled(false);
        smooth_->setEnabled(false);
    } else {
        sizes_->addItem(localizedQString("Custom...", "Custom..."));
        for (const auto& preset : presets)
            sizes_->addItem(preset.label);
    }
    // Can only be checked now that the rows are known. A ray-traced picture has just the first
    // row, so any other stored choice falls back to it.
    if (sizeIndex_ < 0 || sizeIndex_ >= sizes_->count())
        sizeIndex_ = windowRow;
    // No signal is connected yet, so the state of the box, which may have been cleared above, is
    // copied by hand.
    options_.transparentBackground = transparent_->isChecked();
    // For the same reason, this doesn't apply the preset by itself; the next call does.
    sizes_->setCurrentIndex(sizeIndex_);
    applySizePreset();
    connectForm();
}

// Still reads the caller's options, which therefore must outlive the dialog. A single row in the
// size box identifies a ray-traced picture, as the constructor adds the others in every other
// case.
QTSaveAsImageOptionsDlg::~QTSaveAsImageOptionsDlg() {
    // For a ray-traced picture, size and background are fixed. They must not replace the user's choices for
    // other pictures.
    if (sizes_->count() == 1)
        return;
    forEachOption([](auto& option, const auto& value) { option(value); });
}

QWidget* QTSaveAsImageOptionsDlg::buildSizeGroup() {
    auto* const group =
        named<QGroupBox>("groupBoxTop", localizedQString("ImageResolution", "Image Resolution"));
    auto* const grid = named<QGridLayout>("gridLayoutTop", group);
    // Adds a label and its field in the first two columns. The third column is for units, the
    // fourth for the resulting pixels.
    const auto addRow = [grid](int row, const char* labelName, const char* text, const char* editName) {
        auto* const label = named<QLabel>(labelName, localizedQString(text, text));
        auto* const edit = named<QLineEdit>(editName);
        label->setBuddy(edit);
        edit->setMaximumWidth(70);
        grid->addWidget(label, row, 0, Qt::AlignRight);
        grid->addWidget(edit, row, 1);
        return edit;
    };
    grid->addWidget(sizes_ = named<QComboBox>("comboBoxSize"), 0, 1, 1, 2);
    // Must come first, as windowRow is 0.
    sizes_->addItem(localizedQString("CurrentDocumentWindowSize", "Current Document Window Size"));
    width_.edit = addRow(1, "labelWidth", "Width", "lineEditWidth");
    grid->addWidget(units_ = named<QComboBox>("comboBoxWidthUnit"), 1, 2);
    units_->addItems({localizedQString("Pixels", "Pixels"), localizedQString("Inches", "Inches")});
    units_->setCurrentIndex(unitIndex_);
    grid->addWidget(width_.output = named<QLabel>("labelWidthOut"), 1, 3);
    height_.edit = addRow(2, "labelHeight", "Height", "lineEditHeight");
    grid->addWidget(heightUnit_ = named<QLabel>("labelHeightUnit"), 2, 2);
    grid->addWidget(height_.output = named<QLabel>("labelHeightOut"), 2, 3);
    grid->setColumnMinimumWidth(3, 80);
    resolutionEdit_ = addRow(3, "labelReso", "Resolution", "lineEditReso");
    resolutionEdit_->setText(QString::number(resolution_));
    grid->addWidget(named<QLabel>("labelResoUnit", localizedQString("PixelsPerInch", "Pixels/Inch")), 3, 2);
    lock_ = named<QCheckBox>("checkBoxLockRatio", localizedQString("LockAspectRatio", "Lock Aspect Ratio"));
    lock_->setChecked(lockRatio_);
    grid->addWidget(lock_, 4, 1, 1, 2);
    return group;
}

void QTSaveAsImageOptionsDlg::buildForm() {
    setObjectName("saveAsImageOptions");
    setWindowTitle(localizedQString("Image Options", "Image Options"));
    auto* const column = named<QVBoxLayout>("verticalLayout", this);
    column->setContentsMargins(24, 20, 24, 20);
    column->setSpacing(12);
    column->addLayout(makeDialogTitle(this));
    column->addWidget(buildSizeGroup());

    auto* const frame = named<QFrame>("frameBottom");
    auto* const switches = named<QVBoxLayout>("verticalLayoutBottom", frame);
    transparent_ = named<QCheckBox>("checkBoxTransBgd",
                                    localizedQString("TransparentBackground", "Transparent Background"));
    transparent_->setChecked(options_.transparentBackground);
    switches->addWidget(transparent_);
    smooth_ =
        named<QCheckBox>("checkBoxEnableAA", localizedQString("EnableAntiAliasing", "Enable Anti-aliasing"));
    smooth_->setChecked(options_.antiAliasing);
    switches->addWidget(smooth_);
    column->addWidget(frame);

    auto* const buttons = named<QDialogButtonBox>("buttonBox");
    QPushButton* const ok = buttons->addButton(localizedQString("OK", "OK"), QDialogButtonBox::AcceptRole);
    ok->setObjectName("okButton");
    ok->setDefault(true);
    QPushButton* const cancel =
        buttons->addButton(localizedQString("Cancel", "Cancel"), QDialogButtonBox::RejectRole);
    cancel->setObjectName("cancelButton");
    // Otherwise Cancel would become the default button while it has the focus, and Enter would
    // press it.
    cancel->setAutoDefault(false);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    column->addWidget(buttons);
    setupUI();
}

void QTSaveAsImageOptionsDlg::connectForm() {
    // Locking adapts the height to the width. Unlocking leaves both as they are, and only the
    // limits change.
    connect(lock_, &QCheckBox::toggled, this, [this](bool on) {
        lockRatio_ = on;
        sideEdited(width_);
    });
    connect(smooth_, &QCheckBox::toggled, this, [this](bool on) { options_.antiAliasing = on; });
    connect(transparent_, &QCheckBox::toggled, this,
            [this](bool on) { options_.transparentBackground = on; });
    connect(sizes_, &QComboBox::currentIndexChanged, this, [this](int index) {
        sizeIndex_ = index;
        applySizePreset();
    });
    connect(units_, &QComboBox::currentIndexChanged, this, &QTSaveAsImageOptionsDlg::unitChosen);
    for (Side* side : {&width_, &height_}) {
        // textEdited is emitted for the user's typing but not for setText, so updating the other
        // side doesn't call this handler in turn.
        connect(side->edit, &QLineEdit::textEdited, this, [this, side](const QString& text) {
            setValue(*side, Ks::Utility::localeTolerantLexicalCast(withPoint(text).toStdWString()));
            sideEdited(*side);
        });
    }
    connect(resolutionEdit_, &QLineEdit::textEdited, this, [this](const QString& text) {
        resolution_ = text.toInt() > 0 ? text.toInt() : defaultResolution;
        // With a custom size in inches, the pixels depend on the resolution and must be computed
        // again.
        applySizePreset();
    });
}

// Stores a value and derives the pixels from it: 8.5 inches at 72 pixels per inch give 612. A
// value that isn't positive keeps the previous one, so a field that is being cleared never leads
// to an empty image.
void QTSaveAsImageOptionsDlg::setValue(Side& side, double value) {
    if (value > 0)
        side.value = value;
    side.pixels = whole(isInInches() ? side.value * resolution_ : side.value);
}

/// While a preset is chosen, shows its size. The size that the user has typed stays stored meanwhile.
void QTSaveAsImageOptionsDlg::showValue(const Side& side) {
    // A custom size is shown from its value, since going through the pixels would lose precision:
    // 3.33 inches at 72 are cut to 239 pixels, which would be shown as 3.31.
    const double value = sizeIndex_ == customRow ? side.value : inUnit(side.pixels);
    side.edit->setText(numberText(value, isInInches()));
}

// Only the other side's field is rewritten, so that the text and cursor of the field in use aren't
// disturbed.
void QTSaveAsImageOptionsDlg::sideEdited(Side& side) {
    if (lockRatio_) {
        Side& other = &side == &width_ ? height_ : width_;
        setValue(other, &side == &width_ ? side.value / aspect() : side.value * aspect());
        showValue(other);
    }
    refresh();
}

void QTSaveAsImageOptionsDlg::unitChosen(int index) {
    // Set first, since inUnit and setValue below must already use the new unit. The pixels still
    // hold the size from before: 720 at 72 pixels per inch become 10 inches.
    unitIndex_ = index;
    for (Side* side : {&width_, &height_}) {
        setValue(*side, inUnit(side->pixels));
        showValue(*side);
    }
    refresh();
}

void QTSaveAsImageOptionsDlg::applySizePreset() {
    if (sizeIndex_ == customRow) {
        // Passing the value to itself computes the pixels anew, which replaces those of a preset
        // chosen before.
        setValue(width_, width_.value);
        setValue(height_, height_.value);
    } else {
        const QSize size = sizeIndex_ == windowRow ? framed_ : presets[sizeIndex_ - firstPresetRow].size;
        options_.width = size.width();
        options_.height = size.height();
    }
    showValue(width_);
    showValue(height_);
    refresh();
}

void QTSaveAsImageOptionsDlg::refresh() {
    const bool isCustom = sizeIndex_ == customRow;
    for (QWidget* control : std::initializer_list<QWidget*>{width_.edit, height_.edit, lock_, units_})
        control->setEnabled(isCustom);
    resolutionEdit_->setEnabled(isCustom && isInInches());
    // Relies on the state set just above. The resolution only counts for a custom size in inches.
    options_.resolution = resolutionEdit_->isEnabled() ? resolution_ : 0;
    heightUnit_->setText(units_->currentText());
    width_.output->setText("    W: " + QString::number(options_.width));
    height_.output->setText("     H: " + QString::number(options_.height));

    // In the chosen unit. If the largest side were 7200 pixels, the limit at 72 pixels per inch
    // would be 100 inches.
    const double most = isInInches() ? largest / resolution_ : largest;
    // With a locked ratio, the other side must stay within the limit too. At an aspect of 0.5 the
    // height is twice the width, so the width may only reach half the limit; at 2, this applies to
    // the height instead.
    limit(*width_.edit, lockRatio_ ? most * std::min(1.0, aspect()) : most, isInInches());
    limit(*height_.edit, lockRatio_ ? most / std::max(1.0, aspect()) : most, isInInches());
    // The longer side in inches times the resolution must not exceed the largest side. The 0.01
    // prevents a division by zero.
    limit(*resolutionEdit_, largest / std::max({width_.value, height_.value, 0.01}), false);
}

int execSaveAsImageOptionsDialog(SaveAsImageOptions* options) {
    // Guarded, since the canvas that owns the dialog may be destroyed meanwhile.
    const QPointer<QDialog> dialog = new QTSaveAsImageOptionsDlg(options);
    const int result = DialogScript::get()->run(*dialog);
    // Does nothing if the dialog has already been destroyed, as the guarded pointer is null then.
    delete dialog;
    return result;
}

}  // namespace Ku
