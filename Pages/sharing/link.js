// The public link of a file. Each change is sent immediately, except a password, which has its own button. The page
// shows the service's answer.

import { call, ticket } from "../common/bridge.js";
import { iconButton, make, put } from "../common/dom.js";
import { text, textsLoaded } from "../common/panel-texts.js";

const [{ shareAPIURL, shareEncodedUrn, shareUrn, hasDerivedChildren, missing }] = await Promise.all([call("getInformation"), textsLoaded]);

const refusals = {
    ERROR_NO_FULLACCESS:
        "This assembly references files that you don't have permission to share. Request increased access to those files, then try sharing again.",
    MESSAGE_SHARING_NOT_AUTHORISED: "You don't have permissions to share.",
    SHARING_DISABLED: "You cannot share this item because sharing has been disabled by team administrator.",
};

const reason = (message) => text(refusals[message] ?? "%s", message);

const noPassword = "The link has no password until you set one.";

/** The link as the service has returned it; undefined before the first answer. */
let link;
/** How many requests are running or waiting, and the promise of the last one. */
let pending = 0;
let last = Promise.resolve();

function show() {
    retry.hidden = Boolean(link);
    spinner.hidden = true;
    shared.checked = Boolean(link?.shared);
    shared.disabled = !link;
    details.hidden = !shared.checked;
    address.value = link?.url ?? "";
    download.checked = Boolean(link?.downloadEnabled);
    put(obstacle, link?.obstacle && `${text("Visitors can't download this file now.")} ${reason(link.obstacle)}`);
    // If the user has just switched the password on but not entered it yet, the field stays open after other changes.
    const lacksPassword = shared.checked && protect.checked && !link.passwordProtected;
    protect.checked = lacksPassword || Boolean(link?.passwordProtected);
    passwordForm.hidden = !protect.checked;
    password.placeholder = text(link?.passwordProtected ? "New password" : "Password");
    if (lacksPassword && !failure.textContent) put(failure, text(noPassword));
}

/**
 * Sends a request when the earlier ones have ended, since the user can go on changing the link meanwhile. Returns
 * whether it has succeeded.
 */
function ask(workflow, payload, success = "") {
    if (!pending++) {
        put(failure);
        put(news);
    }
    spinner.hidden = false;
    retry.hidden = true;
    return (last = last.then(() => send(workflow, payload, success)));
}

async function send(workflow, payload, success) {
    let isDone = true;
    try {
        link = await ticket(workflow, {
            url: payload ? shareAPIURL : `${shareAPIURL}?versionUrn=${shareEncodedUrn}`,
            payload: payload && { versionUrn: shareUrn, ...payload },
        });
        put(news, link.shared && success);
    } catch ({ message }) {
        isDone = false;
        put(failure, reason(message));
    }
    // Before the last answer, this would undo what the user has changed meanwhile.
    if (!--pending) show();
    return isDone;
}

const readStatus = () => ask("getPublicLinkStatus");
const update = (settings, success) => ask("updatePublicLink", settings, success);

/** The link is only protected after a password was set. Until then, the page says so. */
function onProtect() {
    passwordForm.hidden = !protect.checked;
    if (!protect.checked) return link.passwordProtected || pending ? update({ passwordProtected: false }) : put(failure);
    put(news);
    put(failure, text(noPassword));
    password.focus();
}

async function setPassword(event) {
    event?.preventDefault();
    if (await update({ passwordProtected: true, password: password.value }, text("The password is set."))) password.value = "";
}

async function copyAddress() {
    await call("copy", { text: link.url });
    put(news, text("The link is copied."));
}

/**
 * Closes the dialog when all changes were sent. If one has failed, the user has to know that first. If he has
 * entered a password, but not chosen Set Password, it is set now.
 */
async function close() {
    if (link?.shared && protect.checked && password.value) setPassword();
    if (pending && (await last, failure.textContent)) return;
    call("closeSelf");
}
const checkBox = (name, onchange) => make("input", { type: "checkbox", name, onchange });
const shared = checkBox("shared", () => (shared.checked ? ask("createPublicLink", {}) : ask("expirePublicLink")));
const download = checkBox("download", () => update({ downloadEnabled: download.checked }));
const protect = checkBox("protect", onProtect);
const address = make("input", { className: "grow", name: "address", readOnly: true, "aria-label": text("Share"), onfocus: () => address.select() });
const password = make("input", { className: "grow", type: "password", required: true, maxLength: 200, "aria-label": text("Password") });
const passwordForm = make("form", { className: "bar", onsubmit: setPassword }, password, make("button", {}, text("Set Password")));
const obstacle = make("p", { className: "warning" });
const details = make(
    "fieldset",
    {},
    make("div", { className: "bar" }, address, make("button", { className: "main", onclick: copyAddress }, text("Copy"))),
    make("p", { className: "caption" }, text("The link works on this computer only, and while the application is running.")),
    make("h2", {}, text("Privacy Settings")),
    make("label", {}, download, text("Allow item to be downloaded")),
    obstacle,
    make("label", {}, protect, text("Require a password to access the link")),
    passwordForm,
);
const failure = make("p", { className: "error", role: "alert" });
const news = make("span", { className: "good grow", role: "status" });
const spinner = make("span", { className: "spinner" });
const retry = make("button", { onclick: readStatus, hidden: true }, text("Try again"));
const warning =
    "This design has references to one or more other designs. Sharing this design will also share the referenced designs. " +
    "To avoid sharing referenced designs, clear “Allow item to be downloaded”.";

put(
    document.body,
    make("header", { className: "bar" }, make("h1", { className: "grow" }, text("Share")), spinner, iconButton("close", text("Close"), close)),
    missing && make("p", { className: "warning", id: "missing" }, `${text("Visitors don't see your last work yet.")} ${missing}`),
    hasDerivedChildren === "true" && make("p", { className: "warning" }, text(warning)),
    make("label", {}, shared, text("Share the latest version with anyone using this link:")),
    details,
    failure,
    make("footer", { className: "bar" }, news, retry, make("button", { onclick: close }, text("Close"))),
);
addEventListener("keydown", ({ key }) => key === "Escape" && close());
// The height includes the dialog's frame.
new ResizeObserver(() => call("changeSize", { width: 550, height: document.body.offsetHeight + 3 })).observe(document.body);
show();
await readStatus();
shared.focus();
