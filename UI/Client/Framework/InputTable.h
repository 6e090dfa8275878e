#pragma once

#include "UI/Client/Framework/CommandInputBaseUI.h"

namespace Ku {

/// Makes the fields for a table's cells and buttons. The last field is the table, which contains the others.
std::vector<InputField> makeTableFields(TableCommandInput* table);

}  // namespace Ku
