#pragma once

#include "Platform/Base/LongWork.h"

namespace Ks::LongWork {

/// Like `run`, for reading a file of the user. A drive in the network may never answer, so this function
/// returns without the work if it hasn't ended two seconds after the user has cancelled or the program has
/// begun to close. `work` then goes on, so it must own everything that it uses.
bool read(const IString& title, const std::function<void(Progress&)>& work);

}  // namespace Ks::LongWork
