#pragma once

#include "cmake/Precompiled/UI.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
