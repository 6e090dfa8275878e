import { call } from "../common/bridge.js";

const form = document.querySelector("form");
const show = (id, text) => (document.getElementById(id).textContent = text);

const { product, hasAccount, lastUser, owner } = await call("getState");

/** The forms of this page, by the message that each sends. */
const forms = {
    createAccount: {
        title: `Welcome to ${product}`,
        hint: "Make your account. It stays on this computer.",
        go: "Create Account",
    },
    signIn: {
        title: `Sign in to ${product}`,
        hint: "Your projects and designs are waiting.",
        go: "Sign In",
        other: "Forgot your password?",
    },
    replacePassword: {
        title: "Choose a new password",
        hint:
            `The projects on this computer belong to ${owner || "you"}. The account is kept here only, and is as safe as its ` +
            "files are: whoever can use them can also choose a new password. Projects and designs stay as they are.",
        go: "Set Password and Sign In",
        other: hasAccount && "Back",
    },
};
let message;

function turnInto(next) {
    message = next;
    for (const id of ["title", "hint", "go", "other"]) show(id, forms[message][id] ?? "");
    for (const part of form.querySelectorAll("[data-for]")) part.hidden = part.dataset.for !== message;
    document.getElementById("other").hidden = !forms[message].other;
    show("error", "");
    focusField();
}

/** Selects the first field with invalid input. If there is none, selects the password, the most likely mistake. */
function focusField() {
    const wrong = [...form.querySelectorAll("input:invalid")].find((input) => input.offsetParent);
    (wrong ?? form.elements.password).select();
}

form.elements.name.value = lastUser;
form.hidden = false;
// After a backup from another computer was put back, its owner has no password here yet.
turnInto(hasAccount ? "signIn" : owner ? "replacePassword" : "createAccount");

// The error message disappears when the user changes the input.
form.addEventListener("input", () => show("error", ""));

document.getElementById("other").addEventListener("click", () => {
    form.elements.password.value = "";
    turnInto(message === "signIn" ? "replacePassword" : "signIn");
});

form.addEventListener("submit", async (event) => {
    event.preventDefault();
    const button = document.getElementById("go");
    button.disabled = true;
    show("error", "");
    const { error } = await call(message, Object.fromEntries(new FormData(form)));
    button.disabled = false;
    if (!error) return;
    show("error", error);
    focusField();
});
