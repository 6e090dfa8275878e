// The pages that the application shows while the team picker is loading, or when it can't be loaded.

import { call } from "../common/bridge.js";
import { make, put } from "../common/dom.js";
import { emptyState } from "../common/state.js";

// Converts a translated text with HTML to nodes. Only texts and links are used.
const nodes = (html) =>
    [...new DOMParser().parseFromString(html, "text/html").body.childNodes].map((node) =>
        node.href ? make("a", { href: node.href }, node.textContent) : node.textContent,
    );

/** Creates the button in the corner, with a cross or a text. */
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
