#pragma once

// Headers that nearly every source file needs and that seldom change.

#include "Platform/Base/Event.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Object.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/Ref.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/UniqueString.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <sstream>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <variant>
#include <vector>

#include <QtCore/QCoreApplication>
#include <QtCore/QCryptographicHash>
#include <QtCore/QDateTime>
#include <QtCore/QDir>
#include <QtCore/QElapsedTimer>
#include <QtCore/QEventLoop>
#include <QtCore/QFileInfo>
#include <QtCore/QJsonArray>
#include <QtCore/QJsonDocument>
#include <QtCore/QJsonObject>
#include <QtCore/QPointer>
#include <QtCore/QProcess>
#include <QtCore/QRegularExpression>
#include <QtCore/QStandardPaths>
#include <QtCore/QTemporaryDir>
#include <QtCore/QThread>
#include <QtCore/QTimer>
#include <QtCore/QUrlQuery>
#include <QtCore/QUuid>

#include <QtGui/QPainter>
