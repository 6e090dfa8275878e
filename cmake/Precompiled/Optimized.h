#pragma once

// The compiler takes a precompiled header only at the level of optimization that it was made with.
#include "cmake/Precompiled/Platform.h"
