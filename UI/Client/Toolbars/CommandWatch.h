#pragma once

#include <QtCore/QObject>

namespace Ku {

/// Tells toolbars and menus when commands may have become applicable, or look different. However much happens
/// at once, it tells so once, soon after.
class CommandWatch : public QObject {
    Q_OBJECT
public:
    static CommandWatch* get();
    void touch();
    /// Tells now what it would tell soon.
    void tell();

Q_SIGNALS:
    void changed();

private:
    CommandWatch();
    bool waiting_ = false;
};

}  // namespace Ku
