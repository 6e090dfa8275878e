/*
 * Writes the user's answers in the kind dialog to the transcript as text commands, and feeds them
 * back to the dialog during a replay. When recording, the lines for kind, settings and closing are
 * written first and the pending New command last. When replaying, each text command only stores
 * its answer in a static variable. A timer then takes the answers out one at a time once the
 * dialog is shown. The recorded names have to match the text commands registered at the end, or a
 * replay can't find them.
 */
#include "UI/Commands/Documents/New/DocumentTypeReplay.h"

#include "Platform/Base/TextCommand.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Commands/Documents/New/BaseRightPanelWidget.h"
#include "UI/Commands/Documents/New/QTDocumentTypeSelectorDialog.h"

#include <QtCore/QJsonDocument>
#include <QtCore/QJsonObject>
#include <QtWidgets/QPushButton>

namespace Ku {

namespace {

struct Deferred {
    bool fromPlusButton = false;
    bool fromFileMenuHotkey = false;
};
// Holds one pending command at most; setting another replaces it.
std::optional<Deferred> deferred;

constexpr int replayInterval = 100;  // milliseconds

}  // namespace

void DocumentTypeRecording::recordDialogInteraction(int chosenId, const BaseRightPanelWidget* panel) {
    // Choosing the assembly, whose id is 2, gives "Commands.SelectDocumentType 2", then its
    // settings, "Commands.AcceptDocumentTypeDialog" and the New command. After a cancel, only the
    // cancel line and the New command are written.
    const bool accepted = chosenId != -1;
    // Recorded even if the kind was preselected, since a replay may preselect another one.
    if (accepted)
        CommandTranscript::write(L"Commands.SelectDocumentType " + std::to_wstring(chosenId));
    const QVariantMap settings = accepted && panel ? panel->getUiData() : QVariantMap();
    if (!settings.isEmpty()) {
        const QByteArray json =
            QJsonDocument(QJsonObject::fromVariantMap(settings)).toJson(QJsonDocument::Compact);
        // Base64 turns the JSON, with its quotes and any spaces, into a single plain parameter. It
        // is pure ASCII, so reading it as Latin-1 loses nothing.
        CommandTranscript::write(L"Commands.SetDocumentTypeUiData " +
                                 QString::fromLatin1(json.toBase64()).toStdWString());
    }
    CommandTranscript::write(accepted ? L"Commands.AcceptDocumentTypeDialog"
                                      : L"Commands.CancelDocumentTypeDialog");
    DeferredNewDocCmdRecording::recordDeferredCommand();
}

void DeferredNewDocCmdRecording::setDeferredRecording(bool fromPlusButton, bool fromFileMenuHotkey) {
    deferred = Deferred{fromPlusButton, fromFileMenuHotkey};
}

bool DeferredNewDocCmdRecording::hasDeferredRecording() {
    return deferred.has_value();
}

void DeferredNewDocCmdRecording::clearDeferredRecording() {
    deferred.reset();
}

void DeferredNewDocCmdRecording::recordDeferredCommand() {
    // Taking the value out clears it, so a second call writes nothing.
    const auto command = std::exchange(deferred, std::nullopt);
    if (!command)
        return;
    Ks::IString line = L"KuCommands.NewDocumentCmd /o delayExecution int::1";
    // The flags are written only when set.
    if (command->fromPlusButton)
        line += L" fromPlusButton int::1";
    if (command->fromFileMenuHotkey)
        line += L" fromFileMenu_Hotkey int::1";
    CommandTranscript::write(line);
}

std::optional<int>& DocumentTypeReplay::documentTypeChangeState() {
    static std::optional<int> state;
    return state;
}

std::optional<Ks::HString>& DocumentTypeReplay::uiDataJsonState() {
    static std::optional<Ks::HString> state;
    return state;
}

std::optional<DocumentTypeReplay::DialogAction>& DocumentTypeReplay::dialogActionState() {
    static std::optional<DialogAction> state;
    return state;
}

void DocumentTypeReplay::clear() {
    documentTypeChangeState().reset();
    uiDataJsonState().reset();
    dialogActionState().reset();
}

namespace {

void applyUiData(BaseRightPanelWidget* panel, const Ks::HString& json) {
    // Text that isn't a JSON object leaves the panel as it is.
    const QJsonDocument parsed = QJsonDocument::fromJson(QByteArray::fromStdString(json));
    if (!panel || !parsed.isObject())
        return;
    // Starting from the present values keeps settings that the script doesn't mention. If the
    // panel has `saveAsPreference` false and the script gives only {"partType":"SheetMetal"}, the
    // merged map has the new type and still false.
    QVariantMap settings = panel->getUiData();
    settings.insert(parsed.object().toVariantMap());
    panel->setUiData(settings);
}

/// Applies the next recorded answer. Returns false when the dialog has been closed.
bool replayNext(QTDocumentTypeSelectorDialog& dialog) {
    using namespace DocumentTypeReplay;
    // The kind comes first, since the settings are meant for the panel of the chosen kind, and
    // closing comes last. Each call applies one answer and removes it, so nothing is applied
    // twice.
    if (const auto id = std::exchange(documentTypeChangeState(), std::nullopt)) {
        dialog.onDynamicButtonClicked(*id);
        return true;
    }
    if (const auto json = std::exchange(uiDataJsonState(), std::nullopt)) {
        applyUiData(dialog.rightPanel(), *json);
        return true;
    }
    const auto action = std::exchange(dialogActionState(), std::nullopt);
    // Without a closing answer the timer goes on, so one that is set later is still picked up.
    if (!action)
        return true;
    (*action == DialogAction::Accept ? dialog.okButton() : dialog.cancelButton())->click();
    return false;
}

}  // namespace

void DocumentTypeReplay::setupDialogReplayTimer(QTDocumentTypeSelectorDialog* dialog) {
    // Without answers no timer is made, and the dialog is left to the user.
    if (!documentTypeChangeState() && !uiDataJsonState() && !dialogActionState())
        return;
    // The timer belongs to the dialog and ends with it.
    auto* const timer = new QTimer(dialog);
    timer->setInterval(replayInterval);
    QObject::connect(timer, &QTimer::timeout, dialog, [dialog, timer] {
        if (!replayNext(*dialog))
            timer->stop();
    });
    // Started by the signal, because this function is called before the dialog is shown. The first
    // answer follows one interval later, and three answers take about 300 milliseconds.
    QObject::connect(dialog, &QTDocumentTypeSelectorDialog::dialogShown, timer, qOverload<>(&QTimer::start));
}

namespace {

using Ks::TextCommandParameters;
using Ks::TextCommandResult;

TextCommandResult prepare(DocumentTypeReplay::DialogAction action, const wchar_t* answer) {
    // Only stores the answer, as no dialog has to be open yet. A later command of either sort
    // overwrites it.
    DocumentTypeReplay::dialogActionState() = action;
    return {0, answer};
}

const Ks::TextCommandFunction acceptDialog{
    "Commands", "AcceptDocumentTypeDialog", "Accepts the document type selector dialog during replay", "",
    [](const TextCommandParameters&) {
        return prepare(DocumentTypeReplay::DialogAction::Accept, L"Dialog accept set for replay");
    }};

const Ks::TextCommandFunction cancelDialog{
    "Commands", "CancelDocumentTypeDialog", "Cancels the document type selector dialog during replay", "",
    [](const TextCommandParameters&) {
        return prepare(DocumentTypeReplay::DialogAction::Cancel, L"Dialog cancel set for replay");
    }};

const Ks::TextCommandFunction selectType{
    "Commands", "SelectDocumentType",
    "<documentId> Selects a document type in the document type selector dialog during replay", "",
    [](const TextCommandParameters& parameters) {
        if (parameters.parameters() == 0)
            return TextCommandResult(1, L"Missing parameter: documentId required");
        DocumentTypeReplay::documentTypeChangeState() = parameters.parameterAsInt(0);
        return TextCommandResult(0, L"Document type change set for replay");
    }};

const Ks::TextCommandFunction setUiData{
    "Commands", "SetDocumentTypeUiData",
    "<uiDataBase64> Sets all UI data for the document type selector dialog during replay (generic)", "",
    [](const TextCommandParameters& parameters) {
        if (parameters.parameters() == 0)
            return TextCommandResult(1, L"Missing parameter: uiDataBase64 required");
        const auto text = QByteArray::fromStdString(Ks::ToHString(parameters[0]));
        // Undoes the Base64 encoding of the recorder. The JSON itself is parsed only when it is
        // applied to the panel.
        DocumentTypeReplay::uiDataJsonState() = QByteArray::fromBase64(text).toStdString();
        return TextCommandResult(0, L"UI data set for replay");
    }};

}  // namespace
}  // namespace Ku
