// Dialogs for inviting people, changing their roles, and joining projects.

import { call, ticket } from "../common/bridge.js";
import { field, showDialog } from "../common/dialog.js";
import { make, put } from "../common/dom.js";
import { notify } from "../common/notice.js";
import { load } from "../common/state.js";
import { answeredBy, app, parsed } from "./session.js";

const roles = { ADMIN: "Administrator", EDITOR: "Editor", VIEWER: "Viewer", READER: "Reader", "": "No access" };

export const avatar = (name) =>
    make("span", { className: "avatar", "aria-hidden": true }, ([...name.trim()][0] ?? "").toUpperCase());

const roleChoice = (offered, chosen, properties) =>
    make("select", properties, offered.map((value) => make("option", { value, selected: value === chosen }, roles[value])));

const sendInvitations = answeredBy("handleSentEmailToMembers", "EmailEventCallback", { oneByOne: true });

export async function invite(accessPoint) {
    const texts = app.invitationTexts;
    const addresses = make("textarea", { rows: 3, required: true, spellcheck: false, placeholder: "name@example.com" });
    const role = roleChoice(["EDITOR", "VIEWER", "ADMIN"], "EDITOR", {});
    const work = async () => {
        const emails = addresses.value.split(/[\s,;]+/).filter(Boolean);
        const { responseData: response } = await sendInvitations({ emails, role: role.value });
        const { invited = [], failed = [] } = parsed(response.responseData);
        if (invited.length)
            notify(`${texts.multiSeatDialogInvitationSent}: ${invited.join(", ")}`, { level: "good" });
        if (invited.length && !failed.length) return;
        // Only the addresses without a sent invitation stay in the field.
        addresses.value = emails.filter((email) => !invited.includes(email)).join("\n");
        const reasons = failed.map(({ email, message }) => `${email}: ${message}`);
        throw new Error(
            failed.length
                ? [texts.multiSeatDialogEmailNotSentTo, ...reasons].join("\n")
                : `${texts.multiSeatErrorHead} ${response.status || texts.multiSeatErrorBody}`,
        );
    };
    const sent = await showDialog({
        title: texts.multiSeatDialogHeading,
        content: [
            make("p", { className: "quiet" }, texts.multiSeatDialogBody),
            field(texts.multiSeatDialogEmail, addresses),
            field("Role", role),
        ],
        confirm: texts.multiSeatDialogRightCTA,
        cancel: texts.multiSeatDialogLeftCTA,
        work,
    });
    if (app.sharesUsage) call("handleMultiSeatEvents", { accessPoint, clickEvent: sent ? "Invite" : "Cancel" });
}

/** Creates a list for a dialog, with an area for the spinner or an error message. */
function listInDialog() {
    const list = make("ul", { className: "people" });
    return [list, make("div", { className: "place short" }, list)];
}

/** Shows the members of a team or project. Its administrators can change the roles of the others. */
export async function showMembers(title, placeId, introduction) {
    const [list, place] = listInDialog();
    const changes = new Map();
    const row = (canChange) => (member) => {
        const onchange = ({ target }) => changes.set(member.id, target.value);
        const name = make("span", { className: "grow" }, make("div", { className: "clipped" }, member.name));
        name.append(make("div", { className: "caption clipped" }, member.isInvited ? "Invited" : member.email));
        const role =
            canChange && !member.isFixed
                ? roleChoice(Object.keys(roles), member.role, { "aria-label": `Role of ${member.name}`, onchange })
                : make("span", { className: "quiet" }, roles[member.role]);
        return (canChange || Boolean(member.role)) && make("li", { className: "bar" }, avatar(member.name), name, role);
    };
    const work = async () => {
        for (const [userId, role] of changes) {
            await ticket("set_member", { id: placeId, userId, role });
            changes.delete(userId);
        }
    };
    const content = [introduction, place];
    const answer = showDialog({ title, content, confirm: "Done", work });
    load(
        place,
        () => ticket("get_members", { id: placeId }),
        ({ members, canChange }) => void put(list, members.map(row(canChange && app.online))),
    );
    return answer;
}

/** Lets the user join a project. Returns a promise that tells whether he has joined one. */
export function joinProject(title) {
    const [list, place] = listInDialog();
    const row = ({ id, name }, index) =>
        make("li", {}, make("label", { className: "bar" }, make("input", { type: "radio", name: "project", value: id, checked: !index }), name));
    const work = () => {
        const chosen = list.querySelector(":checked");
        // The list may still be loading, so nothing is selected.
        if (!chosen) throw new Error("Choose a project first.");
        return ticket("join_project", { id: chosen.value });
    };
    const answer = showDialog({ title, content: place, confirm: "Join", work });
    load(
        place,
        () => ticket("get_joinable_projects"),
        ({ projects }) => {
            put(list, projects.map(row));
            place.closest("dialog").querySelector(".main").disabled = !projects.length;
            if (!projects.length) return { icon: "project", text: "There is no open project that you are not in yet." };
        },
    );
    return answer;
}
