#pragma once

#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"

namespace Ku::Commands {

/// Returns the document that a command works on: the one of the document session among its arguments, or else
/// the one of the session that it runs in. May be null.
Ks::Document* commandDocument(const CommandContext* context);
/// Does the same for a running command. If there is no document, adds an error to the status for scripts.
Ks::Document* commandDocument(const CommandContext& context, Ks::Status& status);

/// Appends the extension of the document's type, unless the file already has the extension of a known file
/// type. The ".2" of "Lamp 1.2" is not an extension.
std::filesystem::path designFile(std::filesystem::path file, const Ks::Document& document);

/// Returns an error when a user or a script may not write to this file: its folder is missing or belongs to
/// the program, or it is the file of an open design other than `writer`.
Ks::Status checkTarget(const std::filesystem::path& file, const Ks::Document* writer = nullptr);

/// Returns an error if the file's name belongs to another format, such as "part.step" or an archive.
Ks::Status checkFormat(const std::filesystem::path& file, const Ks::Document& document);

/// Returns the file that a save of the design with this path writes: `designFile`, or the design's own path
/// if `path` is a link to it. The status gets an error if the design can't be saved there.
std::filesystem::path saveTarget(const Ks::IString& path, const Ks::Document& document, Ks::Status& status);
/// Whether a save with this path writes another file than the design's own.
bool isForOtherFile(const Ks::IString& path, const Ks::Document& document);

/// A text command that runs a command which writes a design to a file. Its parameters are the
/// `sessionWideID` of the document, which can be left out, and the path of the file.
class SaveText : public KuCommandsTextCommand {
public:
    using KuCommandsTextCommand::KuCommandsTextCommand;

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override;
};

}  // namespace Ku::Commands
