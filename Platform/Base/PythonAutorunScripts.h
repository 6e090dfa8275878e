#pragma once

#include "Platform/Base/Python.h"

namespace Ks {

/// Scripts that start with the program: the files in the folder "startup" among the user's scripts, in the
/// order of their names. One that has something to finish gives a function to
/// `kvn.Scripts.OnClosing(function)`.
class PythonAutorunScripts {
public:
    static PythonAutorunScripts* get();

    /// The status has the errors of all scripts.
    Status run();
    void onClosing(const PythonCallback& function) { closing_.push_back(function); }
    /// Tells the scripts that the program closes. Returns false when one of their functions returned False,
    /// because the program has to stay open. The status has the errors of the functions.
    bool fireClosingDown(Status& status);

private:
    PythonAutorunScripts() = default;
    std::vector<PythonCallback> closing_;
};

}  // namespace Ks
