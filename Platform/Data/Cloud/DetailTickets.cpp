#include "Platform/Data/Cloud/DetailTickets.h"

#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Service/LocalService.h"

#include <QtCore/QFile>

namespace Ks::CloudBrowser {

namespace {

LocalService& service() {
    return *LocalService::get();
}

/// {"ids": […]}: versions, or designs that wait for their upload. Those without a picture are left out.
Status thumbnails(const JSONRef& args, const JSONRef& answer) {
    for (const JSONRef& each : args["ids"].children()) {
        const HString id = each.asHString();
        QFile picture(Store::isVersionId(id) ? service().thumbnail(id)
                                             : CloudService::CloudFileStore::get()->thumbnail(id));
        if (!picture.fileName().isEmpty() && picture.open(QFile::ReadOnly))
            answer[id] = "data:image/png;base64," + picture.readAll().toBase64().toStdString();
    }
    return {};
}

}  // namespace

void registerDetailTickets(Aggregator& aggregator) {
    aggregator.registerTicket("get_thumbnails", thumbnails);
}

}  // namespace Ks::CloudBrowser
