/*
 * Captures the active view as an image and saves it to a file, to a project or to both, or reports
 * it to listeners as a snapshot event. The command first takes its options from an argument or the
 * dialog, then asks for a destination unless only a snapshot is wanted. Either way, capture puts
 * the options into JSON parameters and passes them to SceneUtilities, with which the screenshot
 * function is registered. The parameters are kept for the analytics report. An empty path means
 * that no image was written, and the status carries any error.
 */
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Base64.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/PictureChecks.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Translator.h"
#include "Platform/Scene/ImageFile.h"
#include "Platform/Scene/Photo/Luxtrace.h"
#include "UI/Client/Canvas/GraphicsView.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/FileNotice.h"
#include "UI/Commands/Documents/Save/SaveFileDialog.h"
#include "UI/Commands/Render/Capture/QTSaveAsImageOptionsDlg.h"
#include "UI/Commands/Render/Capture/SnapshotEvents.h"
#include "UI/Commands/Render/ImageFilters.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/CommandRun.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QFileInfo>
#include <QtCore/QMimeDatabase>

namespace Ku::Commands {

// The instance is created by the first call and lives until the program ends. Callers share it and
// must not delete it.
SnapshotEventSource* SnapshotEventSource::get() {
    static SnapshotEventSource instance;
    return &instance;
}

namespace {

// Carries the options as text, from the text command or a recorded transcript to takeOptions.
constexpr const char* optionsArgument = "CaptureImageOptions";
/// The extension of an image that a script saves to a project.
constexpr const char* typeArgument = "CaptureImageType";
// In pixels. If either side is longer, capture turns anti-aliasing off, even if the user has
// chosen it.
constexpr int largestAntiAliasedSide = 4096;

// Renders the active view into a file and returns its path. Without a view, the path is empty and
// no error is added.
Ks::IString screenshot(const Ks::JSONNode& parameters, Ks::Status& status) {
    const Ks::StrongRef<GraphicsView> view = SceneUtilities::getActiveAssetGraphicView();
    if (!view)
        return {};
    // A missing side or 0 means that of the view. Each side is filled in by itself: in a view of
    // 800 x 500, a height of 600 alone gives 800 x 600. Only parseOptions keeps the shape.
    const auto side = [&](const char* name, int own) {
        return parameters[name].asInt() == 0 ? own : parameters[name].asInt();
    };
    const QSize size(side("imageWidth", view->size().width()), side("imageHeight", view->size().height()));
    // The size is checked before rendering starts. As the status is cumulative, an error that it
    // already holds ends the function here too.
    if (status += Ks::Scene::checkImageSize(size.width(), size.height()); status.isError())
        return {};
    const Ks::IString path = parameters["resultImageFilePath"].asIString(
        Ks::ToIString(Ks::TemporaryFile::generate("capture", "png")));
    // Stays in force until the function returns, so it covers the writing as well as the
    // rendering.
    const Ks::AutoSaveDisabler noAutoSave;
    const Ks::IString title = localizedString("CapturingImage", "Capturing the image");
    // A null image is treated as a cancelled rendering, and nothing is written then.
    QImage image = view->renderImage(size, parameters["bAntiAliasing"].asBool(true),
                                     parameters["bTransparentBg"].asBool(), title);
    // Only stored in the image as information for printing; the number of pixels doesn't change.
    if (const int resolution = parameters["resolution"].asInt(); resolution > 0) {
        constexpr double metresPerInch = 0.0254;
        // Qt wants dots per metre: 72 pixels per inch give 72 / 0.0254 = 2834.6, rounded to 2835.
        image.setDotsPerMeterX(int(std::lround(resolution / metresPerInch)));
        image.setDotsPerMeterY(image.dotsPerMeterX());
    }
    if (image.isNull())
        status += Ks::LongWork::cancelled();
    else
        Ks::LongWork::run(title,
                          [&](Ks::Progress&) { status += Ks::Scene::writeImage(image, Ks::toPath(path)); });
    return status.isOk() ? path : Ks::IString();
}

// Registers the function when the program or library is loaded, and withdraws it on unloading, so
// that no pointer to the function is left behind.
const struct ScreenshotFuncRegister {
    ScreenshotFuncRegister() { SceneUtilities::registerDocumentScreenshotFunctor(screenshot); }
    ~ScreenshotFuncRegister() { SceneUtilities::registerDocumentScreenshotFunctor(nullptr); }
} screenshotFuncRegister;

/// Reads options such as "800 0 true false": width, height, anti-aliasing and transparency. A missing side is
/// computed from the shape of the view.
std::optional<SaveAsImageOptions> parseOptions(const Ks::IString& text, QSize view) {
    // Skipping empty parts allows several spaces between the words.
    const QStringList words = Ks::toQString(text).split(' ', Qt::SkipEmptyParts);
    bool isWidth = false, isHeight = false;
    const int width = words.value(0).toInt(&isWidth), height = words.value(1).toInt(&isHeight);
    // Both sides must be integers, but may be 0 to count as missing. Words after the fourth are
    // ignored.
    if (words.size() < 4 || !isWidth || !isHeight)
        return {};
    // In a view of 1600 x 900, "800 0" gives a height of 900 * 800 / 1600 = 450. If both sides are
    // missing, the view's own size is used. The bounds keep a side from becoming 0 and the
    // conversion within the range of int.
    const auto side = [](int given, int other, int own, int ownOther) {
        return given > 0   ? given
               : other < 1 ? own
                           : int(std::clamp(double(own) * other / ownOther, 1.0, 1e9));
    };
    // The text has anti-aliasing before transparency, the structure has them the other way round;
    // hence the swapped indexes. Any word but "true" means false.
    return SaveAsImageOptions{side(width, height, view.width(), view.height()),
                              side(height, width, view.height(), view.width()), words[3] == "true",
                              words[2] == "true"};
}

/// Adds ".png" unless the name has the extension of a known type of files. If pictures of that type can't be
/// written, the attempt fails and says so.
Ks::IString withImageEnding(const Ks::IString& path) {
    const QString name = QFileInfo(Ks::toQString(path)).fileName();
    // Names such as "Lamp 1.2" and "Lamp Rev.C" have no extension, although manual pages and programs do.
    const QString ending = QFileInfo(name).suffix();
    // A single character or a number other than 0 doesn't count as an extension: "Lamp 1.25"
    // becomes "Lamp 1.25.png", while "Lamp.jpg" stays. Only the name is matched, so the file
    // needn't exist yet.
    const bool hasType = ending.size() > 1 && ending.toInt() == 0 &&
                         (Ks::TranslatorFileRecognizer().translator(path) ||
                          !QMimeDatabase().mimeTypeForFile(name, QMimeDatabase::MatchExtension).isDefault());
    return hasType ? path : path + L".png";
}

/// Records the chosen place in a project, so that a replay doesn't ask the user for it. A path on this
/// computer is recorded by the save dialog itself.
void record(const SaveFileDialogCloud& place) {
    CommandTranscript::addArgument(CyclonNewItemCmdDef::itemName(), place.name);
    CommandTranscript::addArgument(CyclonNewItemCmdDef::parentFolder(), Ks::ToIString(place.folder->id()));
    CommandTranscript::addArgument(typeArgument, place.type);
}

// Runs one capture. The options are settled first, then translated into the parameters from which
// both the rendering and the report are fed.
class SaveAsImageCmd : public Command {
public:
    SaveAsImageCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        isReportV2(true);
        domainIntent(L"Platform");
        repeatable(true);
    }

protected:
    void onExecute(Ks::Status& status) override {
        const GraphicsView* const view = SceneUtilities::getActiveAssetGraphicView();
        if (!view)
            status.addError(localizedString("CaptureImageNoView", "No design is shown."));
        // Without a view or valid options, the run is removed from the transcript, so that a
        // replay doesn't repeat it. The status says what went wrong.
        if (!view || !takeOptions(view->size(), status))
            return CommandTranscript::drop();
        isOn("GetImageDataOnly") ? takeSnapshot(status) : save(status);
    }

    void onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2& report, ETerminationReason reason) override {
        if (reason == cancelled)
            return;
        // These are the values that capture has set, not the user's raw choices. Anti-aliasing
        // that was turned off for a large image is reported as not selected.
        report.addAttribute(std::to_wstring(parameters_["imageWidth"].asInt()), "Image Width");
        report.addAttribute(std::to_wstring(parameters_["imageHeight"].asInt()), "Image Height");
        report.addAttribute(parameters_["bAntiAliasing"].asBool(true) ? L"Anti-aliasing Option Selected"
                                                                      : L"Anti-aliasing Option Not Selected",
                            "Anti-aliasing");
        report.addAttribute(parameters_["bTransparentBg"].asBool()
                                ? L"Transparent Background Option Selected"
                                : L"Transparent Background Option Not Selected",
                            "Transparent Background");
        report.addAttribute(Ks::Scene::LuxtraceSettings::get()->isEnabled() ? L"InCanvas Render Enabled"
                                                                            : L"InCanvas Render Not Enabled",
                            "InCanvas Render");
    }

private:
    // An argument that is missing or can't be read as an integer counts as off.
    bool isOn(const char* argument) const {
        int value = 0;
        return commandContext().argument(argument, CommandContext::intType, value) && value != 0;
    }

    // Options given as an argument take precedence, so scripts and replays don't open the dialog.
    // Returns false if the options are unreadable, cancelled or of a size that can't be used.
    bool takeOptions(QSize view, Ks::Status& status) {
        if (const Ks::IString text = commandContext().argumentAsString(optionsArgument); !text.empty()) {
            const auto given = parseOptions(text, view);
            if (!given) {
                status.addError(localizedString("CaptureImageBadOptions",
                                                "The options of an image are its width, its height, "
                                                "anti-aliasing and transparency, as in: 800 600 true false"));
                return false;
            }
            options_ = *given;
        } else if (!execSaveAsImageOptionsDialog(&options_)) {
            status += cancelledByUser();
            return false;
        } else if (Ks::TranscriptMgr::get()->recording()) {
            // Must have the form that parseOptions reads. The resolution isn't among the words, so
            // a replay leaves it at 0.
            std::wostringstream words;
            // Converted separately, since the stream might group the digits according to the
            // global locale, as in 1,024.
            words << std::to_wstring(options_.width) << ' ' << std::to_wstring(options_.height)
                  << std::boolalpha << ' ' << options_.antiAliasing << ' ' << options_.transparentBackground;
            commandContext().addArgument(optionsArgument, words.str());
        }
        // Applies to both sources, as neither an argument nor the dialog guarantees a size that
        // can be written.
        status += Ks::Scene::checkImageSize(options_.width, options_.height);
        return status.isOk();
    }

    /// Writes the image and returns its path; empty if that has failed or was cancelled.
    Ks::IString capture(const Ks::IString& path, Ks::Status& status) {
        // The keys here must match those that screenshot and the analytics report read.
        parameters_["imageWidth"] = options_.width;
        parameters_["imageHeight"] = options_.height;
        parameters_["bAntiAliasing"] =
            options_.antiAliasing && std::max(options_.width, options_.height) <= largestAntiAliasedSide;
        parameters_["bTransparentBg"] = options_.transparentBackground;
        parameters_["resolution"] = options_.resolution;
        // The returned path may therefore differ from the given one, as "Lamp" is written to
        // "Lamp.png". Callers must go on with the result.
        parameters_["resultImageFilePath"] = withImageEnding(path);
        return SceneUtilities::takeScreenshot(parameters_, status);
    }

    void takeSnapshot(Ks::Status& status) {
        const Ks::IString path =
            capture(Ks::ToIString(Ks::TemporaryFile::generate("snapshot", "png")), status);
        // Without that argument, the file is the only result and no event is sent.
        if (path.empty() || !isOn("SendBase64Image"))
            return;
        const auto bytes = Ks::FileUtil::readTextFile(Ks::toPath(path));
        const Ks::JSONNode payload;
        // If the file can't be read back, the event is still sent, with empty image data and the
        // path. The prefix fits the png extension requested above.
        payload["imageData"] =
            bytes ? "data:image/png;base64," + Ks::Base64::toBase64(*bytes) : Ks::HString();
        payload["localFilePath"] = path;
        SnapshotEvent event(payload.stringify());
        SnapshotEventSource::get()->fireSnapshotTaken(event);
    }

    void save(Ks::Status& status) {
        const Ks::Document* const document = ActiveAssetUtils::getActiveDocument();
        // Only checked while text commands are running. An error ends the command before any
        // dialog appears.
        if (document && Ks::TextCommandMgr::get()->runningTextCmds())
            status += Ks::MissingXRefUtil::checkPicture(*document);
        if (status.isError())
            return;
        // A reference to the stored option: it presets the dialog below and is updated after the
        // user's answer.
        auto& wantsLocal = UIBaseOptionGroup::get()->checkSaveDialogLocal_CaptureImage;
        SaveQuestion question;
        question.title = localizedString("CaptureImage", "Save As");
        if (document)
            question.name = Ks::DesignStates::get()->shownName(*document);
        question.filters = pngFiles.filter() + L";;" + jpgFiles.filter() + L";;" + tiffFiles.filter();
        question.context = &commandContext();
        // Either destination can be left out, or both can be chosen. Choosing neither counts as
        // cancelling.
        question.cloud.intent = question.local.intent = SaveDialogSubdialogIntent::optional;
        question.cloud.assetType = Ks::ToIString(Ks::nonCadAssetType);
        question.local.checkedByDefault = wantsLocal();
        question.cloud.checkedByDefault = !wantsLocal();
        // Only scripts pass this argument. A user chooses the type in the dialog.
        if (const Ks::IString type = commandContext().argumentAsString(typeArgument);
            type == L"jpg" || type == L"tif")
            question.cloud.type = type;
        if (SaveFileDialog::saveDialog(question) != SaveFileDialog::confirmed ||
            (!question.local.enabled() && !question.cloud.enabled())) {
            status += cancelledByUser();
            return CommandTranscript::drop();
        }
        // If both destinations were chosen, the local one is preset next time.
        wantsLocal(question.local.enabled());

        // Must precede the recording and the temporary file, which both use the type.
        if (question.cloud.type.empty())
            question.cloud.type = L"png";
        if (question.cloud.enabled())
            record(question.cloud);
        // Holds the image if it only goes to a project. It is declared here so that it outlasts
        // the import at the end.
        const Ks::TemporaryFile temporary(Ks::ToHString(question.cloud.type));
        // The image is rendered once. With both destinations, the local file is also the one that
        // is imported into the project.
        const Ks::IString path =
            capture(question.local.enabled() ? question.local.path : Ks::ToIString(temporary.path()), status);
        if (question.local.enabled() && !path.empty())
            showFileNotice(localizedString("CaptureImageDone", "Image saved"), path);
        if (!path.empty() && question.cloud.enabled())
            SaveFileDialog::importPicture(Ks::toPath(path), question, status);
    }

    SaveAsImageOptions options_;
    // Filled by capture, and read again for the analytics report after the command has run.
    Ks::JSONNode parameters_;
};

bool hasPicture(const CommandContext& context) {
    return context.assetSession() && SceneUtilities::getActiveAssetGraphicView();
}

// With fewer than two parameters, nothing is passed on, and the command asks the user instead. The
// first parameter holds the options, which must be one quoted text as they contain spaces; the
// second is the file.
void takeOptionsAndPath(const Ks::TextCommandParameters& parameters, CommandContext& context) {
    if (parameters.parameters() < 2)
        return;
    // A document may be current without being active. A script is stopped here rather than
    // capturing something else.
    if (Ks::DocumentMgr::get()->currentDocument() && !activeDocument())
        throw std::invalid_argument("There is no active document");
    context.addArgument(optionsArgument, parameters[0]);
    // The save dialog receives this argument with the command's context.
    context.addArgument(CommandContext::pathArgumentName(), Ks::ToIString(parameters.parameterAsTarget(1)));
}

struct SaveAsImageCmdDef : SimpleCommand {
    SaveAsImageCmdDef()
        : SimpleCommand({.id = "SaveAsImageCommand",
                         .name = localizedString("SaveAsImageCommand", "Capture Image..."),
                         .icon = Resources::SaveAsImage(),
                         .textCommand = {"SaveAsImageCmd", "Save the active document as an image.",
                                         "[<options> <file>]", takeOptionsAndPath},
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .visible =
                             [](const CommandContext& context) {
                                 // Without a session the command stays visible, although
                                 // hasPicture rejects it then. Within a session, it is hidden
                                 // unless there is a view to capture.
                                 return !context.assetSession() || hasPicture(context);
                             },
                         .applies = hasPicture}) {}

    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<SaveAsImageCmd>(this, context);
    }
};
KU_ADDIN_MEMBER(SaveAsImageCmdDef);

}  // namespace

}  // namespace Ku::Commands
