#include "Platform/Data/Documents/Document.h"
