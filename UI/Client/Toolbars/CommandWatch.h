#pragma once

#include <QtCore/QObject>

namespace Ku {

/// Emits a signal when commands may have changed their state or appearance, so that toolbars and menus update
/// them. Several changes cause one signal, shortly afterwards.
class CommandWatch : public QObject {
    Q_OBJECT
public:
    static CommandWatch* get();
    void touch();
    /// If a signal is still to come, emits it now.
    void tell();

Q_SIGNALS:
    void changed();

private:
    CommandWatch();
    bool waiting_ = false;
};

}  // namespace Ku
