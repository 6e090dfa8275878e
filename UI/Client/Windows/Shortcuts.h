#pragma once

#include "UI/Client/Framework/CommandDefinition.h"

#include <QtCore/QObject>

class QShortcut;
class QWidget;

namespace Ku {

/// Runs commands by their keys in one window. Several commands may share keys: the one that can be used runs.
class Shortcuts : public QObject {
    Q_OBJECT
public:
    explicit Shortcuts(QWidget* window);
    /// The command that these keys run now, or null.
    static CommandDefinition* commandFor(const Ks::HString& keys);

private:
    void follow();
    QWidget* const window_;
    std::map<Ks::HString, QShortcut*> keys_;
};

}  // namespace Ku
