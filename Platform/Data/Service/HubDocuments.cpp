/*
 * Turns the hubs and invitations that LocalService knows into JSON texts, and creates a hub from
 * JSON. The two list functions gather one node for each entry, have `writeLinks` add the address
 * in the form that the caller needs, and pass the nodes to `document`, which wraps them with their
 * count. Nothing is kept between calls.
 */
#include "Platform/Data/Service/HubDocuments.h"

#include "Platform/Base/Json.h"

namespace Ks::Store {

namespace {

// The same address is written in two shapes: appended to a list with "rel" for the gateway,
// otherwise as a single object. Clients of one form can't read the other.
void writeLinks(const JSONRef& place, const HString& address, bool gateway) {
    JSONNode link;
    if (gateway)
        link["rel"] = "self";
    link["href"] = address;
    if (gateway)
        place["links"]["link"].push_back(link);
    else
        place["links"]["link"] = link;
}

HString document(const std::vector<JSONNode>& objects) {
    JSONNode document;
    const JSONRef body = document["success"]["body"];
    body["count"] = int(objects.size());
    // Makes "objects" an array even if there is nothing to list, so that clients get [] beside a
    // count of 0.
    body["objects"].makeEmptyArray();
    for (const JSONNode& object : objects)
        body["objects"].push_back(object);
    return document.stringify();
}

}  // namespace

HString roleName(Role role) {
    static constexpr const char* names[] = {"", "READER", "VIEWER", "EDITOR", "ADMIN"};
    // The role is the index, so the values of `Role` must stay in this order: 3 gives "EDITOR",
    // and 0 gives the empty name.
    return names[int(role)];
}

HString hubsDocument(const LocalService& service, bool gateway) {
    std::vector<JSONNode> objects;
    for (const Hub& hub : service.hubs()) {
        JSONNode object;
        object["hubId"] = hub.id;
        object["name"] = hub.name;
        object["edition"] = hub.edition;
        object["product"] = hub.product;
        object["region"] = hub.region;
        // Clients expect that a read-only personal hub is active too. "phrOutcome" tells them that it is
        // read-only.
        object["status"] = hub.status == "READ_ONLY" ? "Active" : hub.status;
        object["role"] = roleName(service.role(hub.id));
        object["creationTime"] = std::to_string(hub.created);
        object["creator"]["guid"] = hub.ownerId;
        object["udaHubMigrationStatus"] = hub.migrated ? "PROJECT_MIGRATED" : "NOT_STARTED";
        object["phrOutcome"] = hub.status == "READ_ONLY" ? "READ_ONLY" : "";
        writeLinks(object, hub.url(), gateway);
        objects.push_back(object);
    }
    return document(objects);
}

HString invitationsDocument(const LocalService& service, bool gateway) {
    std::vector<JSONNode> objects;
    for (const Invitation& invitation : service.invitations()) {
        const auto hub = service.hub(invitation.hubId);
        // An invitation to a hub that isn't found is left out, and the count leaves it out too.
        if (!hub)
            continue;
        JSONNode object;
        object["id"] = hub->id;
        object["name"] = hub->name;
        if (const auto owner = service.user(hub->ownerId))
            object["owner"]["emailAddress"] = owner->email;
        object["invitationId"] = invitation.id;
        writeLinks(object, hub->url(), gateway);
        objects.push_back(object);
    }
    return document(objects);
}

Status createHub(const JSONRef& wanted, Hub& created) {
    // A request without an edition and a name gives a business hub called "My First Team".
    const HString edition = wanted["edition"].asHString("business");
    return LocalService::get()->createFilledHub(
        wanted["name"].asHString(edition == "personal" ? "Personal" : "My First Team"), edition,
        {"My First Project"}, created);
}

HString createdHubDocument(const Hub& hub) {
    JSONNode document;
    const JSONRef body = document["success"]["body"];
    body["@type"] = "hub";
    body["hubId"] = hub.id;
    body["name"] = hub.name;
    body["siteUrl"] = hub.url();
    body["links"]["link"]["href"] = hub.url();
    return document.stringify();
}

}  // namespace Ks::Store
