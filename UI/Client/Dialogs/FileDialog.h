#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ku {

class CommandContext;

/// Asks for files. Filters are written as "Designs (*.v3d);;All files (*)". False: nothing was chosen, and
/// the texts are as they were. An automated run takes the path from `Test.Answer`.
class FileDialog {
public:
    using Filenames = std::vector<Ks::IString>;

    static bool getFilenameForOpen(const Ks::IString& filter, Ks::IString& path,
                                   const Ks::IString& folder = {}, const Ks::IString& title = {},
                                   Ks::IString* selectedFilter = nullptr);
    static bool getFilenamesForOpen(const Ks::IString& filter, Filenames& paths,
                                    const Ks::IString& folder = {}, const Ks::IString& title = {},
                                    Ks::IString* selectedFilter = nullptr);
    /// `path` holds the proposed name. The user has agreed when the chosen file exists already.
    static bool getFilenameForSave(const Ks::IString& filter, Ks::IString& path,
                                   const Ks::IString& folder = {}, const Ks::IString& title = {},
                                   Ks::IString* selectedFilter = nullptr);

    // These take the context's path argument, when it has one, and don't ask.
    static bool getTranscriptableFilename(const Ks::IString& filter, Ks::IString& path,
                                          const CommandContext& context, const Ks::IString& title = {});
    static bool getTranscriptableFilenameForSaveAs(const Ks::IString& filter, const Ks::IString& title,
                                                   Ks::IString& path, const CommandContext& context,
                                                   Ks::IString* selectedFilter = nullptr,
                                                   const Ks::IString& folder = {});
    /// Makes the name of a file to write a full path. False when it can't be written, which the user is told.
    static bool completeTarget(Ks::IString& path);
    /// `key` names the kind of file whose last folder is remembered.
    static bool getSpecialFilenameForOpen(const Ks::IString& filter, Ks::IString& path,
                                          const CommandContext& context, const Ks::IString& folder,
                                          const Ks::HString& key, const Ks::IString& title);
};

/// Where file dialogs open.
class FileDialogUI {
public:
    static FileDialogUI* get();

    /// The folder of the last choice while it exists, else the user's documents. Ends in "/" when `closed` is
    /// set.
    Ks::IString getLastDirectoryOrDefault(bool closed = false) const;
    void lastDirectory(const Ks::IString& folder);
};

}  // namespace Ku
