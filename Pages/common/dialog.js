import { make, newId, refocus } from "./dom.js";
import { notify } from "./notice.js";
import { words } from "./texts.js";

/**
 * Moves the focus from the last control to the first one. Otherwise Tab would leave the page, and Escape wouldn't close
 * the dialog any more.
 */
function keepKeyboard(event) {
    if (event.key !== "Tab") return;
    const isReached = (control) => control.matches(":enabled:not([type=radio]:not(:checked))") && control.getClientRects().length;
    const controls = [...event.currentTarget.querySelector("form").elements].filter(isReached);
    if (event.shiftKey) controls.reverse();
    if (event.target !== controls.at(-1)) return;
    event.preventDefault();
    controls[0].focus();
}

/**
 * Shows a modal dialog and returns a promise that tells whether the user has confirmed it. `work` runs after the
 * confirmation. If it throws an error, the dialog stays open and shows it. `confirm` is the text of the main button;
 * without it, the dialog can only be closed. With `isFinal`, the action can't be undone, so Cancel is preselected.
 */
export function showDialog({ title, content, confirm, cancel = confirm ? words.cancel : words.close, isFinal, work }) {
    const heading = make("h1", { id: newId() }, title);
    const refusal = make("p", { className: "error", role: "alert" });
    const main = confirm && make("button", { className: "main" }, confirm);
    const leave = make("button", { type: "button", onclick: () => dialog.close() }, cancel);
    let isWorking = false;
    // The work has begun with the present input, so that can't change now.
    const setWorking = (value) => {
        main.setAttribute("aria-busy", (isWorking = value));
        for (const input of dialog.querySelectorAll("input, textarea")) input.readOnly = value;
        for (const choice of dialog.querySelectorAll("select")) choice.disabled = value;
    };
    const onsubmit = async (event) => {
        event.preventDefault();
        if (isWorking || !main) return;
        setWorking(true);
        refusal.textContent = "";
        try {
            await work?.();
            if (!dialog.open) notify(`${title}: it was too late to cancel.`);
            dialog.close("confirmed");
        } catch (error) {
            // The user may have closed the dialog before `work` has ended.
            if (!dialog.open) notify(`${title}: ${error.message}`, { level: "error" });
            refusal.textContent = error.message;
            dialog.querySelector("input, textarea")?.select();
        }
        setWorking(false);
    };
    const onkeydown = (event) => {
        event.stopPropagation();
        keepKeyboard(event);
    };
    const dialog = make(
        "dialog",
        { className: "dialog", "aria-labelledby": heading.id, onkeydown },
        make("form", { onsubmit }, heading, content, refusal, make("div", { className: "bar" }, leave, main)),
    );
    const opener = document.activeElement;
    document.body.append(dialog);
    dialog.showModal();
    (dialog.querySelector("input, textarea") ?? (isFinal ? leave : main || leave)).focus();
    return new Promise((resolve) => {
        dialog.onclose = () => {
            dialog.remove();
            // The element that had the focus was redrawn, so the browser can't restore the focus.
            if (!opener.isConnected) refocus(opener);
            resolve(dialog.returnValue === "confirmed");
        };
    });
}

/** Creates a label with a control below it. */
export const field = (label, control) => make("label", { className: "field" }, make("span", {}, label), control);

/** Asks the user for a name and passes it to `work`. */
export function askName({ title, label = title, name = "", confirm, work }) {
    const input = make("input", { value: name, required: true, maxLength: 200, spellcheck: false });
    const answer = showDialog({ title, content: field(label, input), confirm, work: () => work(input.value.trim()) });
    input.select();
    return answer;
}

/** Asks a question: `{ title, text, confirm, cancel, isFinal }`. Returns a promise that tells whether the user has confirmed. */
export const confirm = ({ text, ...rest }) => showDialog({ content: make("p", {}, text), ...rest });
