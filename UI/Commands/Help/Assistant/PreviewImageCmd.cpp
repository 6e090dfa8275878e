/*
 * Shows an image file in a command dialog and saves a copy of it where the user wants. The
 * constructor reads the arguments and builds the inputs, and the first activation loads the image
 * or, with "AutoDownload", queues the question for the target. In the dialog mode the copy is
 * saved when the command ends as completed. The destructor then deletes a temporary source, so
 * saving must be over by that time. The steps are logged and reported to the analytics together
 * with the time they took.
 */
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandInputBaseUI.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QPointer>
#include <QtCore/QTimer>
#include <QtGui/QPainter>
#include <QtWidgets/QWidget>

#include <source_location>

namespace Ku::MCP {

using Commands::localizedString;
using Ks::LogType;
namespace fs = std::filesystem;

namespace {

// The default argument is evaluated where the function is called, so the log names the caller's
// line and not this one. Of the path only the file name is logged.
void mcpLogMessage(LogType type, const Ks::HString& message,
                   std::source_location place = std::source_location::current()) {
    Ks::appLog(type, "MCP:" + fs::path(place.file_name()).filename().string() + ':' +
                         std::to_string(place.line()) + ": " + message);
}

// `timer` must be running. Callers pass either the timer of the whole command or that of a single
// attempt to save. Failures share the same type and category, and the metadata tells them apart.
void trackToolOperation(const char* operation, bool success, const QElapsedTimer& timer,
                        const Ks::JSONNode& metadata) {
    Ks::Analytics::Report report(L"ToolOperation", {}, L"PreviewImageCmd", Ks::ToIString(operation));
    report.addAttribute(L"success", success ? L"true" : L"false");
    report.addAttribute(L"durationMs", timer.elapsed());
    report.addAttribute(L"metadata", metadata.toIString());
    if (!success) {
        report.addAttribute(L"errorType", L"FileOperationFailed");
        report.addAttribute(L"errorCategory", L"Resource");
    }
    Ks::Analytics::trackEvent(report);
}

Ks::JSONNode reason(const char* text) {
    Ks::JSONNode metadata;
    metadata["reason"] = text;
    return metadata;
}

/// Whether the file is in the folder for temporary files. Links are resolved, and another folder with the
/// name "tmp" doesn't count.
bool isTemporary(const fs::path& file) {
    // A missing file gives false. The added '/' ends the folder's name: with "/tmp" as the folder,
    // "/tmp/a.png" counts, but "/tmp2/a.png" doesn't.
    const QFileInfo info(Ks::toQString(file.string()));
    return info.isFile() && info.canonicalFilePath().startsWith(QDir::temp().canonicalPath() + '/');
}

// Compares the files themselves and not the spelling of their paths, so a link to the source is
// recognized. If the target doesn't exist yet, the error goes to `missing` and the result is
// false, without an exception.
bool isSameFile(const fs::path& a, const fs::path& b) {
    std::error_code missing;
    return fs::equivalent(a, b, missing);
}

/// Copies a file. An existing target is replaced only after the copy is complete.
Ks::Status copyFile(const fs::path& source, const fs::path& target) {
    return Ks::FileUtil::writeFile(target, [&](const fs::path& beside) {
        std::error_code error;
        fs::copy_file(source, beside, fs::copy_options::overwrite_existing, error);
        return error ? Ks::FileUtil::failure(target, error.value()) : Ks::Status();
    });
}

/// Shows an image in its centre, as large as possible.
class ImagePreviewWidget : public QWidget {
public:
    ImagePreviewWidget() {
        setMinimumSize(100, 100);
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    }
    void image(const QImage& image) {
        pixmap_ = QPixmap::fromImage(image);
        update();
    }
    QSize sizeHint() const override { return {360, 300}; }

private:
    void paintEvent(QPaintEvent*) override {
        if (pixmap_.isNull())
            return;
        // An image of 1200 x 600 in a widget of 360 x 300 becomes 360 x 180 and is drawn at (0,
        // 60). Small images are enlarged. Scaling starts from the full pixmap each time, so
        // repeated resizing doesn't blur the image.
        const QPixmap scaled = pixmap_.scaled(size(), Qt::KeepAspectRatio, Qt::SmoothTransformation);
        QPainter(this).drawPixmap((width() - scaled.width()) / 2, (height() - scaled.height()) / 2, scaled);
    }
    QPixmap pixmap_;
};

/// A command that the assistant runs. Shows an image and lets the user save it. With "AutoDownload" it only
/// saves the image.
class PreviewImageCmd : public InteractiveCommandBase,
                        CommandInputEventSite,
                        IWidgetCommandInputQtWidgetFactory {
    KS_INTERFACE("Ku::MCP::PreviewImageCmd", PreviewImageCmd, InteractiveCommandBase)
public:
    PreviewImageCmd(CommandDefinition* definition, const CommandContext& context)
        : InteractiveCommandBase(definition, context),
          imageSource(Ks::toPath(context.argumentAsString("ImageSource"))),
          title(context.hasArgument("Title") ? context.argumentAsString("Title") : L"Image Preview") {
        operationTimer.start();
        // The command can't be repeated, since its source may be deleted at the end.
        repeatable(false);
        mcpLogMessage(LogType::information,
                      "PreviewImageCmd: image source (local file): " + imageSource.string());
        // Without the argument, autoDownload stays false and the dialog is shown.
        if (int given = 0; context.argument("AutoDownload", CommandContext::intType, given)) {
            autoDownload = given != 0;
            mcpLogMessage(LogType::information, Ks::HString("PreviewImageCmd: AutoDownload = ") +
                                                    (autoDownload ? "true" : "false"));
        }
        usesCommandDialog(!autoDownload);
        CommandUIData* const dialog = getCmdUIData();
        dialog->setCmdDialogCategory(Ks::UniqueString::find("PreviewImageCommandCategory", true), {600, 500},
                                     {400, 350});
        dialog->okText = localizedString("PreviewImageDownload", "Download");
        dialog->closeText = localizedString("CommandDialogClose", "Close");
        initInputs();
    }

    // Runs after onEnd(), so the source was still there for saving. A source outside the folder
    // for temporary files is left alone, and so is one that the user has chosen as the target.
    ~PreviewImageCmd() override {
        if (keepsSource || !isTemporary(imageSource))
            return;
        if (std::error_code error; fs::remove(imageSource, error))
            mcpLogMessage(LogType::detail, "Cleaned up temp file: " + imageSource.string());
        else
            mcpLogMessage(LogType::warning, "Failed to clean up temp file: " + imageSource.string());
    }

private:
    void initInputs() {
        // The descriptions are static and thus shared by all runs of the command. Passing `this`
        // to the preview input makes the command its factory, which leads to onMakeQtWidget().
        static Info sourceInfo{L"PreviewImageSource", localizedString("PreviewImageSource", "Image Source")};
        static Info previewInfo{L"PreviewImageWidget", localizedString("PreviewImageWidget", "Preview")};
        CommandInputSet* const inputs = CommandInputSet::make(this);
        commandInputSet(inputs);
        auto* const source = StringCommandInput::make(inputs, 0, &sourceInfo);
        source->value(Ks::ToIString(imageSource));
        source->readOnly(true);
        source->visible(false);
        auto* const preview = WidgetCommandInput::make(inputs, 1, &previewInfo, this);
        preview->ui().spanNameValue = true;
        preview->ui().resizable = true;
        CommandInputEventSource::get()->subscribe(this);
    }

    // The widget may be requested before or after the image is loaded. Here it gets the current
    // image, which may still be null, and loadImageFromFile() passes the image on if the widget
    // already exists. The title is escaped because the tags make the tooltip rich text, where a
    // "<" in a file name would start a tag.
    QWidget* onMakeQtWidget(const CommandInputBase&) override {
        widget = new ImagePreviewWidget;
        widget->setToolTip("<p>" + Ks::toQString(title).toHtmlEscaped() + "</p>");
        widget->setObjectName("imagePreview");
        widget->image(image);
        return widget;
    }

    /// The dialog sends two events: the first has the width, and the second the remaining height.
    void onCommandInputEvent(CommandInputEvent& event) override {
        // The event source is shared, so events for other widgets are ignored. With a width of 500
        // the first event sets 500 x 100, and a remaining height of 250 then gives 500 x 350.
        // Going back to the minimum height first keeps the heights of several rounds from adding
        // up.
        const auto* const about = dynamic_cast<WidgetCommandInputEvent*>(&event);
        if (!about || about->qtWidget != widget)
            return;
        if (const auto* size = dynamic_cast<WidgetCommandInputAdjustWidgetSizeEvent*>(&event))
            widget->resize(size->maxWidth, widget->minimumHeight());
        else if (const auto* room = dynamic_cast<WidgetCommandInputAdjustWidgetHeightEvent*>(&event))
            widget->resize(widget->width(), widget->height() + room->remainingHeight);
    }

    Ks::JSONNode metadata() const {
        Ks::JSONNode metadata;
        metadata["mode"] = mode();
        return metadata;
    }
    const char* mode() const { return autoDownload ? "download" : "preview"; }
    // The node is const, yet the caller's record receives the values. Nothing is added without a
    // loaded image, as in the automatic mode. The size is rounded down to whole KB, so 2047 bytes
    // give 1.
    void addSizes(const Ks::JSONNode& metadata) const {
        if (image.isNull())
            return;
        metadata["imageWidth"] = image.width();
        metadata["imageHeight"] = image.height();
        metadata["fileSizeKB"] = fileSize / 1024;
    }

    void onActivate() override {
        InteractiveCommandBase::onActivate();
        // Recorded before the test below, so each activation is reported, including those after a
        // pause.
        const Ks::JSONNode record = metadata();
        record["hasImage"] = !imageSource.empty();
        addSizes(record);
        trackToolOperation(mode(), true, operationTimer, record);
        // The command is also activated again after a pause. Then it must not repeat its questions and
        // errors.
        if (std::exchange(started, true))
            return;
        // The command can't end itself here. A script waits for this task before its next line.
        if (autoDownload)
            Ks::Application::get()->tasks()->add(
                [alive = Ks::StrongRef<PreviewImageCmd>(this)] {
                    // The reference keeps the object alive until the task runs, but the command
                    // may have ended in the meantime. Then no dialog may appear any more.
                    if (alive->ended)
                        return;
                    alive->downloadImage();
                    alive->destroy(cancelled);
                },
                "DownloadImage");
        else if (!imageSource.empty())
            loadImageFromFile();
    }

    void onEnd(ETerminationReason why) override {
        // Set before anything else, since the download below opens dialogs, and a queued task must
        // see that the command is over.
        ended = true;
        // The automatic mode is excluded, because its task has already asked for the target before
        // it ends the command.
        if (why == completed && !autoDownload)
            downloadImage();
        // The order of the tests matters. The task of the automatic mode ends the command as
        // cancelled, which would count as "closed_without_action" if autoDownload weren't tested
        // before.
        const char* const outcome = why == otherwiseEnded ? "other"
                                    : autoDownload        ? "download_completed"
                                    : why == completed    ? "download_clicked"
                                                          : "closed_without_action";
        const Ks::JSONNode record = metadata();
        record["outcome"] = outcome;
        record["sessionDurationMs"] = std::int64_t(operationTimer.elapsed());
        trackToolOperation(outcome, true, operationTimer, record);
        InteractiveCommandBase::onEnd(why);
    }

    // A missing file and an unreadable one get different messages. In both cases `image` stays
    // null and the dialog remains open, and downloadImage() later refuses to save.
    void loadImageFromFile() {
        const QFileInfo file(Ks::toQString(imageSource.string()));
        if (!file.exists()) {
            mcpLogMessage(LogType::error, "PreviewImageCmd::loadImageFromFile: file does not exist");
            MessageBox::error(localizedString("PreviewImageFileNotFound", "Image file not found"));
            return;
        }
        fileSize = file.size();
        if (!file.isFile() || !image.load(file.filePath())) {
            mcpLogMessage(LogType::error, "PreviewImageCmd::loadImageFromFile: failed to load image");
            MessageBox::error(localizedString("PreviewImageLoadFileError", "Failed to load image file"));
        } else if (widget) {
            widget->image(image);
        }
    }

    /// Makes the file type of the source the first one in the dialog, since the image is copied without
    /// conversion.
    void proposeOwnType(SaveQuestion& question) const {
        QStringList types = Commands::localizedQString("SaveGeneratedImageFormat",
                                                       "PNG (*.png);;JPEG (*.jpg *.jpeg);;All Files (*)")
                                .split(";;");
        // For "Plan.JPG" the JPEG entry moves from position 1 to the front, and the name is
        // "Plan". For "Plan.gif" no entry matches, so "All Files" moves to the front and the name
        // keeps its ending, which that filter can't supply.
        const QString ending = Ks::toQString(imageSource.extension().string());
        const auto own = std::ranges::find_if(types, [&](const QString& type) {
            return !ending.isEmpty() && type.contains('*' + ending, Qt::CaseInsensitive);
        });
        const bool isListed = own != types.end();
        types.move(isListed ? own - types.begin() : types.size() - 1, 0);
        question.name = Ks::ToIString(isListed ? imageSource.stem() : imageSource.filename());
        question.filters = types.join(";;").toStdWString();
    }

    /// Asks for the target file. Returns an empty path when the user cancels.
    fs::path askForTarget() const {
        // Only the automatic mode can have an archive as its source, since it copies the file
        // without loading it as an image.
        const bool isArchive = autoDownload && imageSource.extension() == ".zip";
        CommandContext context = CommandContext::activeContext(CommandContext::programCode);
        SaveQuestion question;
        question.title = isArchive ? L"Save Images" : localizedString("SaveGeneratedImage", "Save Image");
        question.name = L"images";
        question.filters = L"ZIP Archive (*.zip);;All Files (*)";
        if (!isArchive)
            proposeOwnType(question);
        // The question keeps a pointer to the local context, which therefore has to exist until
        // the dialog has returned.
        question.context = &context;
        question.cloud.intent = SaveDialogSubdialogIntent::notOffered;
        question.local.intent = SaveDialogSubdialogIntent::always;
        const bool confirmed = SaveFileDialog::saveDialog(question) == SaveFileDialog::confirmed;
        return confirmed ? Ks::toPath(question.local.path) : fs::path();
    }

    void downloadImage() {
        // The automatic mode never loads the image, so it tests the file instead. The dialog mode
        // tests the image, which is null after a failed load.
        if (autoDownload && !QFileInfo(Ks::toQString(imageSource.string())).isFile()) {
            MessageBox::error(localizedString("PreviewImageFileNotFound", "Image file not found"));
            return trackToolOperation("download_failed", false, operationTimer, reason("no_image"));
        }
        if (!autoDownload && image.isNull()) {
            mcpLogMessage(LogType::error, "PreviewImageCmd::downloadImage - No image or image is null");
            MessageBox::warning(localizedString("PreviewImageNoImage", "No image to download"));
            return trackToolOperation("download_failed", false, operationTimer, reason("no_image"));
        }
        // After an error the user can choose another place. He can't do this later, since the source may be
        // deleted at the end of the command.
        while (!saveCopy() && QFileInfo(Ks::toQString(imageSource.string())).isFile()) {
        }
    }

    /// Returns false when the file couldn't be written, and true when it was saved or the user has cancelled.
    bool saveCopy() {
        // Started before the file dialog, so the reported times include the user's choice. Each
        // new attempt gets its own timer.
        QElapsedTimer timer;
        timer.start();
        const fs::path target = askForTarget();
        if (target.empty()) {
            mcpLogMessage(LogType::detail, "User cancelled save dialog");
            const Ks::JSONNode record = reason("user_cancelled");
            record["dialogOpenTimeMs"] = std::int64_t(timer.elapsed());
            trackToolOperation("download_cancelled", true, timer, record);
            return true;
        }
        // Set again at each attempt, so a different choice after an error counts. If the source is
        // its own target, copying is skipped and the file counts as saved.
        keepsSource = isSameFile(imageSource, target);
        if (!keepsSource && copyFile(imageSource, target).isError()) {
            mcpLogMessage(LogType::error, "Failed to copy image file from: " + imageSource.string() +
                                              " to: " + target.string());
            MessageBox::error(localizedString("PreviewImageSaveError", "Failed to save image"));
            trackToolOperation("download_failed", false, timer, reason("file_copy_failed"));
            return false;
        }
        mcpLogMessage(LogType::information, "Image saved to: " + target.string());
        const Ks::JSONNode record;
        record["fileSizeKB"] = fileSize / 1024;
        addSizes(record);
        record["fileFormat"] = QFileInfo(Ks::toQString(target.string())).suffix().toStdString();
        trackToolOperation("download_success", true, timer, record);
        return true;
    }

    const fs::path imageSource;
    const Ks::IString title;
    // Null until loading succeeds. The automatic mode leaves it null.
    QImage image;
    std::int64_t fileSize = 0;
    bool autoDownload = false;
    bool started = false, ended = false;
    /// Whether the user has chosen the source itself as the target, so that it must not be deleted.
    bool keepsSource = false;
    // The widget is handed to the dialog. The QPointer becomes null when it is deleted, so a later
    // access can test for that.
    QPointer<ImagePreviewWidget> widget;
    QElapsedTimer operationTimer;
};

}  // namespace

class PreviewImageCmdDef : public CommandDefinition {
public:
    PreviewImageCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
        scriptable(false);
    }
    // Static, because the constructor needs the result for its base class, before the object
    // itself exists.
    static Info* info() {
        static Info info{L"PreviewImageCommand", localizedString("PreviewImageCommand", "Preview Image")};
        return &info;
    }

private:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<PreviewImageCmd>(this, context);
    }
};
KU_ADDIN_MEMBER(PreviewImageCmdDef);

}  // namespace Ku::MCP
