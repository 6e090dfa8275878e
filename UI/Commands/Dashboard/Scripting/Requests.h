#pragma once

#include "Platform/Base/OperationContext.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Objects.h"

/// What the data panel's text commands share. Each wait keeps the window alive, and ends with an error after
/// a minute or when the program closes.
namespace Ku::Commands::Scripting {

using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

using Ks::waitUnlessClosing;

Ks::Status awaitTicket(const Ks::HString& name, const Ks::JSONNode& arguments,
                       Ks::JSONNode* answer = nullptr);
/// Has the service do `work` on its own thread. That may happen after the wait has ended, so `work` must own
/// what it uses.
Ks::Status awaitService(const Ks::HString& operation, std::function<Ks::Status()> work);

/// Moves a folder's files, and if wanted its folders, to the trash: all of them or none. Asks nothing.
Ks::Status emptyFolder(const Ks::HString& folderId, bool withFolders);
/// Commands that erase a user's work are refused in users' installations, unless a test runs.
bool mayErase();
inline const Result erasingRefused{1, L"This command is not supported in Production builds"};

/// Loads an open panel's page again, and waits for it, so that the next line of a script meets the new page.
void reloadPanel();
/// The address that the panel loads.
Ks::IString pageUrl();
/// Has it load another page: an address or a file; its own again for an empty text. Only outside production.
void overridePage(const Ks::IString& page);

/// Tells the listeners of text commands, and the text-command window, how far a long command is.
void announce(const Ks::IString& text, const Result& result = Result(1));

}  // namespace Ku::Commands::Scripting
