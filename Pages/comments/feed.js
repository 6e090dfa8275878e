// The list of comments on the active design.

import { call } from "../common/bridge.js";
import { iconButton, make, put, refocus } from "../common/dom.js";
import { dismissAll, notify } from "../common/notice.js";
import { text } from "../common/panel-texts.js";
import { abandon, cover, load } from "../common/state.js";
import { commentEditor } from "./composer.js";
import { app, draftFor, listen, moveDraft, ready, renew, repliedIn, takeOver } from "./session.js";
import { keepViewIn, thread } from "./thread.js";

/**
 * The number of comments that are added when the user scrolls near the end. Comments differ in height, so the list
 * can't calculate which ones are visible.
 */
const step = 20;

/** The newest comment comes first. Undefined until the comments are loaded. */
let comments;
/** The functions that settle the promise for the comments. */
let asking;

const writing = make("div", { className: "writing" });
const heading = make("div", { className: "bar heading" });
const list = make("div", { role: "feed" });
const end = make("div", { className: "end" });
const scroller = make("div", { className: "scroller" }, list, end);
const place = make("main", { className: "place" }, scroller);
document.body.append(writing, heading, place);

const nearEnd = new IntersectionObserver(
    (entries) => entries.at(-1).isIntersecting && comments?.length > list.childElementCount && showMore(step),
    { root: scroller, rootMargin: "400px" },
);

function showMore(count) {
    const shown = list.childElementCount;
    list.append(...comments.slice(shown, shown + count).map(thread));
    // Starting the observer again makes it report whether the end is still visible.
    nearEnd.disconnect();
    nearEnd.observe(end);
}

const refreshButton = () => heading.querySelector("button");

function refresh() {
    refreshButton().setAttribute("aria-busy", true);
    call("Comments.refresh");
}

const emptiness = () =>
    comments.length ? undefined : { icon: "comment", title: text("No comments yet"), text: text("A comment remembers how you look at the design.") };

function showCount() {
    heading.firstChild.textContent = `${text("Activity")} (${comments.length})`;
    cover(place, emptiness());
}

/** Keeps the reply that the user has begun to a comment which was deleted, maybe while another design was shown. */
const rescue = ({ id }) => {
    const moved = () => notify(text("The comment was deleted. Your reply is now in the field for new comments."), { level: "warning" });
    moveDraft(id, { moved });
};

function setComments(all) {
    // Ignores the comments of a design that was active before. Their parent is the design, except for a reply whose
    // comment was deleted meanwhile.
    if (!app.design || all.some(({ parent }) => parent.id.startsWith("urn:") && parent.id !== app.design)) return;
    const { scrollTop } = scroller;
    const focused = document.activeElement;
    const count = Math.max(step, list.childElementCount);
    comments = all;
    for (const id of repliedIn(app.design)) all.some((each) => each.id === id) || rescue({ id });
    keepViewIn(all);
    put(list);
    showMore(count);
    refocus(focused);
    scroller.scrollTop = scrollTop;
    showCount();
    asking?.resolve();
}

function getComments() {
    const request = () =>
        new Promise((resolve, reject) => {
            asking = { resolve, reject };
            call("Comments.getComments");
        });
    load(place, request, emptiness, { failure: () => ({ title: text("The comments can't be loaded now.") }) });
}

function clear() {
    app.design = app.draft = "";
    comments = asking = undefined;
    document.querySelector("dialog")?.close();
    dismissAll();
    for (const part of [writing, heading, list]) put(part);
    abandon(place);
    cover(place);
}

const showSaving = () => cover(place, { icon: "spinner", text: text("Save in progress...") });

/** The panel gets the keyboard when the user opens it to write a comment. */
const beginWriting = () => document.activeElement === document.body && writing.querySelector("textarea")?.focus();

function showDesign(
    {whileSaving, documentInfo: {documentUri, lineageUri, isEarlierVersion, formerDesigns = []}}) {
    const draft = isEarlierVersion ? documentUri : lineageUri;
    if (documentUri && draft === app.draft) {
        formerDesigns.forEach(takeOver);
        return void renew(draftFor(draft));
    }
    // Save As Latest makes the earlier version in the tab the latest one, and the user goes on writing.
    const former = app.design === lineageUri && app.draft;
    clear();
    if (!documentUri && whileSaving) return showSaving();
    if (!documentUri) return cover(place, { icon: "comment", text: text("Save this document to add comments, screenshots, and attachments.") });
    app.design = lineageUri;
    app.draft = draft;
    if (former) moveDraft(former, { isShown: true });
    formerDesigns.forEach(takeOver);
    put(writing, commentEditor());
    renew(draftFor(draft));
    if (document.hasFocus()) beginWriting();
    put(heading, make("h2", { className: "grow" }, text("Activity")), iconButton("refresh", text("Refresh"), refresh));
    getComments();
}

// ---- single changes

/** Calls `edit(siblings, index)` for the comment with this id, and draws its thread again. */
function change(id, edit) {
    const inside = (siblings) => {
        const index = siblings.findIndex((each) => each.id === id);
        return index >= 0 ? (edit(siblings, index), true) : siblings.some(({ comment }) => inside(comment));
    };
    const top = comments?.find((each) => each.id === id || inside(each.comment));
    if (!top) return;
    const index = comments.indexOf(top);
    const count = comments.length;
    const focused = document.activeElement;
    if (top.id === id) edit(comments, index);
    if (comments.length < count) list.children[index]?.remove();
    else list.children[index]?.replaceWith(thread(comments[index]));
    refocus(focused);
    showCount();
}

function add(comment) {
    const isNew = (siblings) => !siblings.some(({ id }) => id === comment.id);
    if (comment.parent.id !== app.design)
        return change(comment.parent.id, (siblings, index) => isNew(siblings[index].comment) && siblings[index].comment.push(comment));
    if (!comments) return getComments();
    if (!isNew(comments)) return;
    comments.unshift(comment);
    list.prepend(thread(comment));
    scroller.scrollTop = 0;
    showCount();
}

listen("preDocumentSwitch", clear);
listen("DocumentSwitched", showDesign);
listen("ActivityFeedRefresh", showDesign);
listen("SavingDocument", () => app.design || showSaving());
listen("setComments", setComments);
listen("notifyNewComment", add);
listen("updateComment", (comment) => change(comment.id, (siblings, index) => (siblings[index] = comment)));
listen("deleteComment", ({ id }) => change(id, (siblings, index) => siblings.splice(index, 1).forEach(rescue)));
listen("refreshStatus", ({ statusType, reason }) => {
    refreshButton()?.removeAttribute("aria-busy");
    if (statusType === "Failed") notify(`${text("The comments can't be loaded now.")} ${reason}`, { level: "warning" });
});
// Reports about posting and refreshing have a token, those about loading the list have none.
listen("postingStatus", ({ requestToken, reason }) => requestToken || asking?.reject(new Error(reason)));
listen("waitCursor", ({ show }) => (document.body.style.cursor = show ? "wait" : ""));
// While a new design is being saved, the page says "Save in progress...". It isn't told if that fails. So without a
// saved design, it asks for the state again whenever it gets the focus.
addEventListener("focus", () => (app.design ? beginWriting() : call("ActivityFeedRefresh")));
// While the panel is hidden, other people may have written comments.
document.addEventListener("visibilitychange", () => comments && !document.hidden && refresh());
ready.then(() => call("DashboardReady"));
