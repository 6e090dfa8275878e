// The pages that the application shows by itself while the team picker loads, or when it doesn't.

import { call } from "../common/bridge.js";
import { make, put } from "../common/dom.js";
import { emptyState } from "../common/state.js";

// These texts are HTML. Only their words and links are taken over.
const nodes = (html) =>
    [...new DOMParser().parseFromString(html, "text/html").body.childNodes].map((node) =>
        node.href ? make("a", { href: node.href }, node.textContent) : node.textContent,
    );

/** In the corner: a cross, or words. */
function exitButton(html, message) {
    const look = html.startsWith("&") && { className: "plain square", "aria-label": "Close" };
    return make("button", { id: "exit", ...look, onclick: () => call(message) }, nodes(html));
}

async function loading(title) {
    const { table, lang } = await call("getLocalizeStringsForLoadingPage");
    document.documentElement.lang = lang;
    return [emptyState({ icon: "spinner", text: table[title] }), exitButton(table.Exit, "ExitForLoadingPage")];
}

async function failure() {
    const { table, lang } = await call("getLocalizeStringsForErrorPage");
    document.documentElement.lang = lang;
    const state = emptyState({
        icon: "error",
        title: table.TeamPicker_ErrorTitle,
        text: table.TeamPicker_ErrorMessage,
        action: { title: table.Retry, run: () => call("retryForErrorPage") },
    });
    state.append(make("p", { className: "caption" }, nodes(table.TeamPicker_ForumHelp)));
    return [state, exitButton(table.Exit, "ExitForErrorPage")];
}

const { title } = document.body.dataset;
put(document.body, await (title ? loading(title) : failure()));
document.querySelector("button:not(#exit)")?.focus();
