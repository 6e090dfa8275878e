#pragma once

#include "Platform/Base/Text.h"

namespace Ks::CloudBrowser {

/// Returns the project that gets new files if nobody names a place: the one that was used last. If that one
/// is gone, or closed to the user, a person is offered another one, but a script gets an empty id and has to
/// choose. Nobody would look for its files elsewhere.
HString projectForNewFiles();

}  // namespace Ks::CloudBrowser
