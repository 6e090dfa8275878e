#pragma once

#include "Platform/Base/OperationContext.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Objects.h"

/// Functions that the data panel's text commands share. While they wait, the window stays responsive. They
/// wait for at most a minute, and stop when the program closes.
namespace Ku::Commands::Scripting {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

using Ks::waitUnlessClosing;

Ks::Status awaitTicket(const Ks::HString& name, const Ks::JSONNode& arguments,
                       Ks::JSONNode* answer = nullptr);
/// Runs `work`, which calls the service, on the cloud browser's thread and waits for the result. `work` may
/// run after the wait has ended, so it must own the data that it uses.
Ks::Status awaitService(const Ks::HString& operation, std::function<Ks::Status()> work);

/// Moves a folder's files, and its subfolders if wanted, to the trash: all of them or none. Doesn't ask the
/// user.
Ks::Status emptyFolder(const Ks::HString& folderId, bool withFolders);
/// Whether commands may delete the user's work. In production installations they may only do so during a
/// test.
bool mayErase();
inline const Result erasingRefused{1, L"This command is not supported in Production builds"};

/// Reloads the page of an open panel and waits for it, so that the next line of a script uses the new page.
void reloadPanel();
/// The address of the panel's page.
Ks::IString pageUrl();
/// Replaces the panel's page by another address or file, and reloads the panel. An empty text restores the
/// installed page, which production installations always load.
void overridePage(const Ks::IString& page);

/// Reports the progress of a long command to the text-command window and to the listeners of text commands.
/// The window shows the message of `result` after the text. Nothing depends on its code.
void announce(const Ks::IString& text, const Result& result = Result(1));

}  // namespace Ku::Commands::Scripting
