#pragma once

#include "Platform/Base/Http.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Scene/Camera.h"

#include <QtCore/QSize>

class QWidget;

namespace Ku {

class WebBrowser;

/// What the render pages and commands share. All of it is about the active design.
namespace Commands::NimboRenderUtility {

/// Blank for a design that is in no project.
Ks::CloudService::CloudFile getActiveCloudFile();
bool isActiveDesignUploading();
/// Whether there is something to save, also in a component that was changed inside the design.
bool hasChanges(Ks::Document& document);
/// Keeps the window alive meanwhile. False when it is no longer wanted, and with an alert after two minutes.
bool waitForDocumentUpload(const std::filesystem::path& file, const std::function<bool()>& isWanted);
bool isOnline();
Ks::HString getTenantId();
Ks::HString getUserId();
/// Never write it anywhere.
Ks::HString getAuthToken();

/// What every render page is told when it starts.
void fillContext(const Ks::JSONRef& context);
void fillUserInfo(const Ks::JSONRef& user);
/// What the service needs to know of a stored version, in a gallery's or a job's request.
void fillStorage(const Ks::JSONRef& request);
/// The size of the active view, cut to the camera's aspect ratio; nothing without a view.
std::optional<QSize> computeRenderImageSize();
/// False, and nothing is written, without a design or a view.
bool cameraToJson(const Ks::Scene::Camera& camera, const Ks::JSONRef& json);

/// Writes the active design as a scene for the renderer.
Ks::TextCommandResult saveSPDFile(const std::filesystem::path& file);

Ks::HString getRaasServer();
/// A request to the render service as the user, with a limit of 8 seconds. With a body it is a POST.
Ks::HTTPRequest raasRequest(const Ks::HString& path, const std::optional<Ks::JSONNode>& body = {});

enum class RenderMessage { unsaved = 1, uploading = 4 };
void showRenderMessage(RenderMessage kind);
/// Takes the place of the design's other alerts.
void showAlert(const Ks::IString& message, const Ks::IString& details);
/// The texts are plain.
void showNotification(const Ks::IString& title, const Ks::IString& text);
/// Tells the user, and returns true, when a body has an appearance that the library doesn't know.
bool warnLegacyMaterials();

void injectTheme(WebBrowser& browser);
/// A small label that counts dots while a page loads.
void showWaitingWidget(QWidget* parent, bool visible);

// Switched by the text commands of the area "Render".
bool isLegacyMaterialsAllowed();
bool isRenderUnsavedAllowed();
bool isVxVerboseMode();

}  // namespace Commands::NimboRenderUtility

}  // namespace Ku
