// The drop-down list with the user's hubs and invitations.

import { call, on } from "../common/bridge.js";
import { make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";

const roles = { ADMIN: "Administrator", EDITOR: "Editor", VIEWER: "Viewer", READER: "Reader" };
const states = { READ_ONLY: "Read only", Inactive: "Expired", Setup: "Being set up", Failed: "Not available" };

function row(picture, name, caption, end, properties) {
    const texts = [make("div", { className: "clipped" }, name), make("div", { className: "caption clipped" }, caption)];
    return make("button", { className: "plain hub", title: name, ...properties }, icon(picture), make("div", { className: "grow" }, texts), end);
}

const section = (title, rows) => (rows.length ? [make("h2", { className: "caption" }, title), ...rows] : []);

async function draw() {
    const [{ teamItems, currentHubId }, { invitedTeamItems }] = await Promise.all([call("getTeamList"), call("getInvitedTeamList")]);
    const hub = ({ hubId, name, edition, role, status, hubOwnerEmail }) => {
        const isCurrent = hubId === currentHubId;
        const caption = [states[status], roles[role], hubOwnerEmail].filter(Boolean).join(" · ");
        return row(edition === "business" ? "people" : "person", name, caption, isCurrent && icon("check"), {
            "aria-current": isCurrent,
            onclick: () => (isCurrent ? call("closeCDEUI") : call("switchTeam", { hubId })),
        });
    };
    const invitation = ({ id, name, hubOwnerEmail }) =>
        row("mail", name, hubOwnerEmail, make("span", { className: "join" }, "Join"), { onclick: () => call("joinTeam", { hubId: id }) });
    const hubs = (wanted) => teamItems.filter(({ edition }) => edition === wanted).map(hub);
    put(
        document.querySelector("main"),
        section("Teams", hubs("business")),
        section("Invitations", invitedTeamItems.map(invitation)),
        section("Personal", hubs("personal")),
    );
    document.querySelector('[aria-current="true"]')?.focus();
    call("CDEDataLoadFinished");
}

addEventListener("keydown", ({ key }) => {
    if (key === "Escape") call("closeCDEUI");
    const buttons = [...document.querySelectorAll("button")];
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    if (step) buttons.at((buttons.indexOf(document.activeElement) + step) % buttons.length).focus();
});

const { featureConfig } = await call("getCDEConfig");
put(document.getElementById("createOrJoin"), icon("add"), "Create or join team").onclick = () => call("createOrJoinTeam");
document.querySelector("footer").hidden = featureConfig["show-create-join-team"] !== "true";
if (featureConfig["get-data-from-veltra"] === "true") {
    on("CDERefresh", draw);
    draw();
}
