#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ku {

class CommandContext;

/// Asks for files. Filters are written as "Designs (*.v3d);;All files (*)". Returns false when nothing was
/// chosen, and leaves the texts unchanged. An automated run gets the path from `Test.Answer`.
class FileDialog {
public:
    using Filenames = std::vector<Ks::IString>;

    static bool getFilenameForOpen(const Ks::IString& filter, Ks::IString& path,
                                   const Ks::IString& folder = {}, const Ks::IString& title = {},
                                   Ks::IString* selectedFilter = nullptr);
    static bool getFilenamesForOpen(const Ks::IString& filter, Filenames& paths,
                                    const Ks::IString& folder = {}, const Ks::IString& title = {},
                                    Ks::IString* selectedFilter = nullptr);
    /// `path` has the suggested name. If the chosen file exists, the user has agreed to replace it.
    static bool getFilenameForSave(const Ks::IString& filter, Ks::IString& path,
                                   const Ks::IString& folder = {}, const Ks::IString& title = {},
                                   Ks::IString* selectedFilter = nullptr);

    // If the context has a path argument, these use it instead of asking.
    static bool getTranscriptableFilename(const Ks::IString& filter, Ks::IString& path,
                                          const CommandContext& context, const Ks::IString& title = {});
    static bool getTranscriptableFilenameForSaveAs(const Ks::IString& filter, const Ks::IString& title,
                                                   Ks::IString& path, const CommandContext& context,
                                                   Ks::IString* selectedFilter = nullptr,
                                                   const Ks::IString& folder = {});
    /// Makes the path of a file to write absolute. If it can't be written there, tells the user and returns
    /// false.
    static bool completeTarget(Ks::IString& path);
    /// `key` is the kind of file. The last folder is remembered for each kind.
    static bool getSpecialFilenameForOpen(const Ks::IString& filter, Ks::IString& path,
                                          const CommandContext& context, const Ks::IString& folder,
                                          const Ks::HString& key, const Ks::IString& title);
};

/// Remembers the folder for file dialogs.
class FileDialogUI {
public:
    static FileDialogUI* get();

    /// The folder of the last choice if it exists, otherwise the user's documents. With `closed` it ends in
    /// "/".
    Ks::IString getLastDirectoryOrDefault(bool closed = false) const;
    void lastDirectory(const Ks::IString& folder);
    /// Sets the folder that `getLastDirectoryOrDefault` returns in an automated run, since a script doesn't
    /// know the user's last folder.
    void scriptsDirectory(const Ks::IString& folder) { scripts_ = folder; }

private:
    Ks::IString scripts_;
};

}  // namespace Ku
