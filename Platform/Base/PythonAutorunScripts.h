#pragma once

#include "Platform/Base/Python.h"

namespace Ks {

/// Runs scripts when the program starts: all ".py" files in the folder "startup" of the user's scripts, in
/// the order of their names. With `kvn.Scripts.OnClosing(function)`, a script can register a function that is
/// called when the program closes.
class PythonAutorunScripts {
public:
    static PythonAutorunScripts* get();

    /// The status contains the errors of all scripts.
    Status run();
    void onClosing(const PythonCallback& function) { closing_.push_back(function); }
    bool hasClosingFunctions() const { return !closing_.empty(); }
    /// Tells the scripts that the program closes. Returns false when one of their functions returned False,
    /// because the program has to stay open. The status then says so. It also has the errors of the
    /// functions.
    bool fireClosingDown(Status& status);

private:
    PythonAutorunScripts() = default;
    std::vector<PythonCallback> closing_;
};

}  // namespace Ks
