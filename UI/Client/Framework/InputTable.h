#pragma once

#include "UI/Client/Framework/CommandInputBaseUI.h"

namespace Ku {

/// The fields of a table's cells and buttons, and as the last one that of the table, which holds them all.
std::vector<InputField> makeTableFields(TableCommandInput* table);

}  // namespace Ku
