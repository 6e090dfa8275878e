/*
 * Fills in the two ids that a caller leaves out with separate random UUIDs.
 */
#include "Platform/Base/RequestInfo.h"

#include <QtCore/QUuid>

namespace Ks {

static HString newId() {
    return QUuid::createUuid().toString(QUuid::WithoutBraces).toStdString();
}

NWReqInfo::NWReqInfo(HString workflow, bool) : NWReqInfo(std::move(workflow), newId(), newId()) {}

}  // namespace Ks
