#include "UI/Client/Sessions/SessionMgr.h"

namespace Ku {

SessionMgr* SessionMgr::get(int, bool) {
    static auto* instance = new SessionMgr;
    return instance;
}

}  // namespace Ku
