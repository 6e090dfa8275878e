import { call } from "../common/bridge.js";

const form = document.querySelector("form");
const show = (id, text) => (document.getElementById(id).textContent = text);

const { product, hasAccount, lastUser } = await call("getState");
const message = hasAccount ? "signIn" : "createAccount";
show("title", hasAccount ? `Sign in to ${product}` : `Welcome to ${product}`);
show("hint", hasAccount ? "Your projects and designs are waiting." : "Make your account. It stays on this computer.");
show("go", hasAccount ? "Sign In" : "Create Account");
for (const part of form.querySelectorAll("[data-for]")) part.hidden = (part.dataset.for === "known") !== hasAccount;
form.elements.name.value = lastUser;
form.hidden = false;

/** To the first field that needs something; when none does, the password was wrong. */
function focusField() {
    const wrong = [...form.querySelectorAll("input:invalid")].find((input) => input.offsetParent);
    (wrong ?? form.elements.password).select();
}
focusField();

// What was wrong is being mended.
form.addEventListener("input", () => show("error", ""));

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
