// What the panel knows of the application, and what the user has begun to write.

import { call, on, ticket } from "../common/bridge.js";
import { batched } from "../common/dom.js";
import { text, textsLoaded } from "../common/panel-texts.js";

export const app = { user: "", design: "", versionUrn: "", canView: true, canLink: true };

/** The texts of the drafts, by design or comment. They are kept with the user's preferences. */
const texts = new Map();

export const ready = Promise.all([
    call("Comments.getUser"),
    call("Comments.getVersion"),
    call("Comments.isObjectPointLinkSupported"),
    ticket("page_option", { name: "CommentDrafts" }).catch(() => ({})),
    textsLoaded,
]).then(([{ userId }, { commentVersion }, { isObjectPointLinkSupported }, { value }]) => {
    Object.assign(app, { user: userId, canView: commentVersion >= 2, canLink: isObjectPointLinkSupported });
    for (const [id, text] of JSON.parse(value || "[]")) texts.set(id, text);
});

/** Like `on`, but not before the page is ready. Events keep their order. */
export const listen = (name, handler) => on(name, (data) => void ready.then(() => handler(data)));

export const run = (id, args) => call("run", { id, arguments: args });

// ---- drafts

const drafts = new Map();

/** The page's storage outlasts a change of person. */
const keyOf = (id) => `${app.user} ${id}`;

const kept = (id) => JSON.parse(sessionStorage.getItem(keyOf(id))) ?? { text: texts.get(id) ?? "" };

/** Only the last ones are kept: nobody sends or cancels a reply to a comment that is gone. */
const keepTexts = batched(
    () => ticket("page_option", { name: "CommentDrafts", value: JSON.stringify([...texts].slice(-20)) }),
    500,
);

/**
 * What the user is writing to a design or a comment: `{ text, picture, link, status, failure }`. Text and picture
 * outlast the page, which is replaced while the user is offline, and the text the program, too.
 */
export function draftFor(id) {
    if (!drafts.has(id)) drafts.set(id, { id, text: "", ...kept(id) });
    return drafts.get(id);
}

export const hasDraft = (id) => Boolean((drafts.get(id) ?? kept(id)).text);

export function write(draft, values) {
    const { id, text, picture } = Object.assign(draft, values);
    sessionStorage.removeItem(keyOf(id));
    try {
        if (text || picture) sessionStorage.setItem(keyOf(id), JSON.stringify({ text, picture }));
    } catch {
        // There is no room for another picture: only the text outlasts the page.
    }
    texts.delete(id);
    if (text) texts.set(id, text);
    keepTexts();
}

export const discard = (draft) => write(draft, { text: "", picture: undefined, link: undefined, failure: undefined });

// ---- sending

const requests = new Map();

/** News of a request can come before its token does. */
function request(token) {
    if (!requests.has(token)) {
        const made = {};
        made.end = new Promise((resolve) => (made.finish = resolve));
        requests.set(token, made);
    }
    return requests.get(token);
}

listen("notifyNewComment", ({ requestToken }) => requestToken && request(requestToken).finish({ statusType: "Posted" }));
listen("postingStatus", (report) => {
    if (!report.requestToken) return;
    const known = request(report.requestToken);
    if (["Posted", "Failed"].includes(report.statusType)) return known.finish(report);
    known.message = report.statusMessage;
    known.tell?.(known.message);
});

/** Sends a draft, which is emptied only when it has arrived. `changed` is called whenever its status changes. */
export async function send(draft, message, args, changed) {
    const tell = (status) => {
        draft.status = status;
        changed();
    };
    draft.failure = undefined;
    tell(text("Posting..."));
    const { requestToken } = await call(message, { comment: draft.text.trim(), lineageUri: app.design, ...args });
    let report = { reason: text("Comment cannot be posted") };
    if (requestToken) {
        const own = Object.assign(request(requestToken), { tell });
        if (own.message) tell(own.message);
        report = await own.end;
        requests.delete(requestToken);
    }
    if (report.statusType === "Posted") discard(draft);
    else draft.failure = [text("Post failed"), report.reason].filter(Boolean).join(": ");
    tell(undefined);
}
