/*
 * Passes the user's identifier from `BaseAuth` on to `VDPWrapper`.
 */
#include "UI/Client/Support/AnalyticsMgr.h"

#include "Platform/Base/VDPWrapper.h"
#include "Platform/Data/Session/BaseAuth.h"

namespace Ku {

void AnalyticsMgr::updateUserId() {
    Ks::IString user;
    Ks::BaseAuth::globalInstance()->getUserId(user);
    Ks::VDPWrapper::get()->zephyroId(user);
}

}  // namespace Ku
