#pragma once

#include "Platform/Base/Http.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Scene/Camera.h"

#include <QtCore/QSize>

class QWidget;

namespace Ku {

class WebBrowser;

/// Functions that the render pages and commands share. If they need a design and get none, they use the
/// active one.
namespace Commands::NimboRenderUtility {

/// Returns an empty object if the design isn't in a project.
Ks::CloudService::CloudFile getActiveCloudFile();
bool isActiveDesignUploading();
/// Returns why the service would render newer components than the active design shows. Empty if it doesn't.
Ks::IString whyOtherInCloud();
/// Waits until the file is uploaded or its upload can't go on, for example offline. The window can be used
/// meanwhile. Returns false if `isWanted` returns false, or after two minutes, in which case the user gets an
/// alert.
bool waitForDocumentUpload(const std::filesystem::path& file, const std::function<bool()>& isWanted);
bool isOnline();
Ks::HString getTenantId();
Ks::HString getUserId();
/// The token is secret: never log, store or show it.
Ks::HString getAuthToken();

/// Adds the data that every render page needs when it starts.
void fillContext(const Ks::JSONRef& context);
void fillUserInfo(const Ks::JSONRef& user);
/// Adds the data with which the service finds a stored version. Requests for galleries and jobs need them.
void fillStorage(const Ks::JSONRef& request);
/// Returns the size of the active view, reduced to the camera's aspect ratio. Returns nothing if there is no
/// view.
std::optional<QSize> computeRenderImageSize();
/// Writes the camera's position and projection. If there is no design or view, returns false and writes
/// nothing.
bool cameraToJson(const Ks::Scene::Camera& camera, const Ks::JSONRef& json);

/// Writes the active design as a scene for the renderer, with all that the user sees.
Ks::Status saveSPDFile(const std::filesystem::path& file);

Ks::HString getRaasServer();
/// Creates a request to the render service for the signed-in user. The request has a timeout of 8 seconds.
/// With a body, it is a POST request.
Ks::HTTPRequest raasRequest(const Ks::HString& path, const std::optional<Ks::JSONNode>& body = {});

enum class RenderMessage { unsaved = 1, uploading = 4 };
void showRenderMessage(RenderMessage kind);
/// Replaces the other alerts of the design.
void showAlert(const Ks::IString& message, const Ks::IString& details);
/// The parameters are plain text, not rich text.
void showNotification(const Ks::IString& title, const Ks::IString& text);
/// If a visible body has an appearance that comes from another program, and of which only the name is known,
/// tells the user and returns true.
bool warnLegacyMaterials();

void injectTheme(WebBrowser& browser);
/// Shows or hides a small label with moving dots, which is visible while a page is loading.
void showWaitingWidget(QWidget* parent, bool visible);

// Switched by the text commands of the area "Render".
bool isLegacyMaterialsAllowed();
bool isRenderUnsavedAllowed();
bool isVxVerboseMode();

}  // namespace Commands::NimboRenderUtility

}  // namespace Ku
