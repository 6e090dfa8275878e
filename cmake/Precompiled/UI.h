#pragma once

#include "cmake/Precompiled/Platform.h"

#include "Platform/Base/Application.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/CommandTextCommand.h"

#include <boost/format.hpp>

#include <QtWidgets/QApplication>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QDialog>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMainWindow>
#include <QtWidgets/QMenu>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QStyledItemDelegate>
#include <QtWidgets/QTableView>
#include <QtWidgets/QToolButton>
#include <QtWidgets/QVBoxLayout>
