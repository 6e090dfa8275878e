import { make } from "../common/dom.js";

// The page asks the service itself, and tells the application the outcome by the address that it goes to.

const service = "/login/v2/hubs";
const main = document.querySelector("main");
const form = document.querySelector("form");
const error = document.getElementById("error");

async function ask(address, content) {
    const response = await fetch(address, content && { method: "POST", body: JSON.stringify(content) });
    const answer = await response.json().catch(() => ({}));
    if (response.ok && answer.success) return answer.success.body;
    throw new Error(answer.errors?.error?.message ?? "The service doesn't answer. Try again in a moment.");
}

function leave(action, team) {
    const data = JSON.stringify({ status: "ok", targeturl: team ?? "" });
    location.search = new URLSearchParams({ "vt.action": action, "vt.action.data": data });
}

/** Waits for the team that comes out of `work`, and goes on with it. */
async function choose(action, work) {
    const buttons = [...document.querySelectorAll("button")];
    error.textContent = "";
    for (const button of buttons) button.disabled = true;
    try {
        leave(action, (await work).links.link.href);
    } catch ({ message }) {
        error.textContent = message;
        for (const button of buttons) button.disabled = false;
    }
}

const invitation = ({ name, owner, invitationId }) =>
    make(
        "li",
        {},
        make("div", {}, name, make("div", { className: "caption" }, owner?.emailAddress ?? "")),
        make("button", { onclick: () => choose("jointeam", ask(`/login/v2/invitations/${invitationId}`, {})) }, "Join"),
    );

form.addEventListener("submit", (event) => {
    event.preventDefault();
    choose("createteam", ask(service, { name: form.elements.name.value.trim(), edition: "business" }));
});
document.getElementById("signOut").addEventListener("click", () => leave("signout"));

try {
    const { objects } = await ask(`${service}/recommendations`);
    document.querySelector("section").hidden = objects.length === 0;
    document.querySelector("ul").replaceChildren(...objects.map(invitation));
} catch ({ message }) {
    error.textContent = message;
}
main.hidden = false;
form.elements.name.focus();
