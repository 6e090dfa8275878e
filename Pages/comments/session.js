// Data from the application, and the user's drafts of comments.

import { call, on, ticket } from "../common/bridge.js";
import { notify } from "../common/notice.js";
import { text, textsLoaded } from "../common/panel-texts.js";

/** `draft` is the id of the draft for a new comment: each earlier version of a design has its own. */
export const app = { user: "", design: "", draft: "", canView: true, canLink: true };

/**
 * The drafts by the id of the design or comment, as `[text, { link, picture, design }]`. `design` is the one in whose
 * comments the user has begun a reply. They are stored with the user's preferences.
 */
const stored = new Map();

export const ready = Promise.all([
    call("Comments.getUser"),
    call("Comments.getVersion"),
    call("Comments.isObjectPointLinkSupported"),
    ticket("page_option", { name: "CommentDrafts" }).catch(() => ({})),
    textsLoaded,
]).then(([{ userId }, { commentVersion }, { isObjectPointLinkSupported }, { value }]) => {
    Object.assign(app, { user: userId, canView: commentVersion >= 2, canLink: isObjectPointLinkSupported });
    for (const [id, ...content] of JSON.parse(value || "[]")) stored.set(id, content);
});

/** Like `on`, but events are handled only after the page is ready. They keep their order. */
export const listen = (name, handler) => on(name, (data) => void ready.then(() => handler(data)));

export const run = (id, args) => call("run", { id, arguments: args });

// ---- drafts

const drafts = new Map();

/** The key contains the user, so that nobody gets the drafts of another user. */
const keyOf = (id) => `${app.user} ${id}`;

function kept(id) {
    const [text = "", about] = stored.get(id) ?? [];
    return JSON.parse(sessionStorage.getItem(keyOf(id))) ?? { text, ...about };
}

/**
 * Stores the drafts at once, since the program may end at any time. Only the last 300 are kept, since some are never
 * removed.
 */
function keepDrafts() {
    const all = [...stored].map(([id, content]) => [id, ...content]);
    ticket("page_option", { name: "CommentDrafts", value: JSON.stringify(all.slice(-300)) });
}

/** Returns the ids of the comments on this design to which the user has begun a reply. */
export const repliedIn = (design) => [...stored].filter(([, [, about]]) => about?.design === design).map(([id]) => id);

/**
 * Returns the draft for a design or comment: `{ text, picture, link, status, failure }`. `link` is the object or point
 * that the user has selected for the comment. `status` is the message while the comment is being posted, and `failure`
 * says why that has failed. Everything that the user has made is kept when the page is replaced because he works
 * offline, and after the program ends.
 */
export function draftFor(id) {
    if (!drafts.has(id)) {
        const draft = { id, text: "", design: id.startsWith("urn:") ? undefined : app.design, ...kept(id) };
        drafts.set(id, draft);
        if (draft.token) follow(draft);
    }
    return drafts.get(id);
}

const isEmpty = ({ text, picture, link }) => !text && !picture && !link;
export const hasDraft = (id) => !isEmpty(drafts.get(id) ?? kept(id));

/** The picture is in a file, so its preview isn't stored. */
const withoutPreview = (picture) => picture && { ...picture, imageData: undefined };

export function write(draft, values) {
    const { id, text, link, token, design } = Object.assign(draft, values);
    const picture = withoutPreview(draft.picture);
    if (isEmpty(draft)) sessionStorage.removeItem(keyOf(id));
    else sessionStorage.setItem(keyOf(id), JSON.stringify({ text, picture, link, token, design }));
    const about = link || picture || design ? [{ link, picture, design }] : [];
    const content = isEmpty(draft) ? undefined : [text, ...about];
    if (JSON.stringify(content) === JSON.stringify(stored.get(id))) return;
    stored.delete(id);
    if (content) stored.set(id, content);
    keepDrafts();
}

/**
 * Brings back the preview of a draft's picture, and takes the object or point off if the design doesn't have it in the
 * version that is open now, or has another shape there.
 */
export async function renew(draft) {
    const { link, picture } = draft;
    if (!link && !picture) return;
    const known = await call("Comments.renewDraft", { lineageUri: app.design, link, picture: withoutPreview(picture) });
    // The user has changed the draft meanwhile, or he looks at another design.
    if (!known || draft.id !== app.draft || draft.link !== link || draft.picture !== picture) return;
    if (link && !known.link)
        notify(text("What you have selected for your comment has changed or is missing in this version of the design."), { level: "warning" });
    if (picture && !known.picture) notify(text("The picture can't be read."), { level: "error" });
    write(draft, { link: known.link, picture: known.picture });
    draft.changed?.();
}

export const discard = (draft) =>
    write(draft, { text: "", picture: undefined, link: undefined, token: undefined, failure: undefined });

/**
 * Moves a draft into the one for a new comment, as if the user had written it there, and calls `moved`. If one of them
 * is being posted, this waits for the end, since a posted draft is discarded whole. A comment has only one object or
 * point and one picture. If both drafts have some, those of the one that the user sees are kept; `isShown` says that it
 * is the moved one.
 */
export function moveDraft(id, { isShown, moved } = {}) {
    if (!hasDraft(id)) return;
    const [former, draft] = [draftFor(id), draftFor(app.draft)];
    const posting = [former, draft].find(({ status }) => status);
    if (posting) return void (posting.waiting ??= []).push(() => draft.id === app.draft && moveDraft(id, { isShown, moved }));
    const [shown, other] = isShown ? [former, draft] : [draft, former];
    if ((shown.link && other.link) || (shown.picture && other.picture))
        notify(text("Two of your comments are one now, with only one object or point and one picture. Check it before you post it."), {
            level: "warning",
        });
    const [picture, link, failure] = ["picture", "link", "failure"].map((name) => shown[name] ?? other[name]);
    write(draft, { text: [draft.text, former.text].filter(Boolean).join("\n\n"), picture, link, failure });
    discard(former);
    draft.changed?.();
    moved?.();
}

/** Moves what the user has begun to write about a design into the one that has taken its place. */
export function takeOver(design) {
    moveDraft(design);
    for (const id of repliedIn(design)) write(draftFor(id), { design: app.design });
}

// ---- sending

const requests = new Map();

/**
 * Returns the entry of a request and creates it if necessary, since reports can arrive before the page knows the token.
 */
function request(token) {
    if (!requests.has(token)) {
        const made = {};
        made.end = new Promise((resolve) => (made.finish = resolve));
        requests.set(token, made);
    }
    return requests.get(token);
}

listen("postingStatus", (report) => {
    if (!report.requestToken) return;
    const known = request(report.requestToken);
    if (["Posted", "Failed", "Cancelled"].includes(report.statusType)) return known.finish(report);
    known.message = report.statusMessage;
    known.tell?.(known.message);
});

function tell(draft, status) {
    draft.status = status;
    draft.changed?.();
}

function end(draft, { statusType, reason }) {
    requests.delete(draft.token);
    if (statusType === "Posted") discard(draft);
    else if (statusType === "Cancelled") write(draft, { token: undefined });
    else write(draft, { token: undefined, failure: [text("Post failed"), reason].filter(Boolean).join(": ") });
    tell(draft, undefined);
    if (statusType === "Posted") draft.close?.();
    for (const move of draft.waiting?.splice(0) ?? []) move();
}

/** Waits for the end of a request, which an earlier page may have started. */
async function follow(draft) {
    const own = request(draft.token);
    own.tell = (status) => tell(draft, status);
    if (own.message) own.tell(own.message);
    end(draft, await own.end);
}

/** Posts a draft. Its text is deleted only after the comment was posted. */
export async function send(draft, message, args) {
    draft.failure = undefined;
    tell(draft, text("Posting..."));
    const { requestToken } = await call(message, { comment: draft.text.trim(), lineageUri: app.design, ...args });
    if (!requestToken) return end(draft, { reason: text("Comment cannot be posted") }), renew(draft);
    write(draft, { token: requestToken });
    follow(draft);
}
