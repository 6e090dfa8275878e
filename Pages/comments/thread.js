// One comment with its replies.

import { call } from "../common/bridge.js";
import { confirm } from "../common/dialog.js";
import { iconButton, make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { text } from "../common/panel-texts.js";
import { exactly, onNewDay, when } from "../common/texts.js";
import { kindOfLink, replyEditor } from "./composer.js";
import { app, hasDraft, listen, run } from "./session.js";

const elementOf = (id) => document.getElementById(`comment-${id}`);
const linkButton = (title, onclick, className = "") => make("button", { className: `text ${className}`, onclick }, title);
/** A configured design also has the comments on its configurations, which have versions of their own. */
const versionOf = ({ parent }) => parent.version && [`v${parent.version}`, parent.configuration].filter(Boolean).join(" · ");
const withVersion = (time, comment) => [time, versionOf(comment)].filter(Boolean).join(" · ");
const timeAndVersion = (comment) => withVersion(when(comment.published), comment);

onNewDay(() => document.querySelectorAll("time").forEach((time) => put(time, timeAndVersion(time.comment))));

// ---- pictures

const pictures = new Map();

function showPicture({ id, imageData }) {
    if (!imageData) return;
    pictures.set(id, imageData);
    const frame = elementOf(id)?.querySelector(".picture");
    if (frame) put(frame, make("img", { src: imageData, alt: "" }));
}
listen("ossImageDownloaded", showPicture);

const inSight = new IntersectionObserver((entries) => {
    for (const { target } of entries.filter((entry) => entry.isIntersecting)) {
        inSight.unobserve(target);
        call("Comments.downloadOssImage", target.image).then(showPicture);
    }
});

function picture(comment) {
    const image = { id: comment.id, ...comment.image };
    const about = { author: comment.actor.name, versionStr: versionOf(comment), creationTime: exactly(comment.published) };
    const known = pictures.get(comment.id);
    const frame = make(
        "button",
        { className: "picture", title: text("Click to view"), image, onclick: () => call("Comments.ViewScreenshot", { ...image, ...about }) },
        known ? make("img", { src: known, alt: "" }) : icon("image"),
    );
    if (!known) inSight.observe(frame);
    return frame;
}

// ---- the view of a comment: the application shows the design as the author of the comment saw it

let wanted = "";
let viewed = "";

function markViewed(id) {
    elementOf(viewed)?.removeAttribute("aria-current");
    elementOf((viewed = id))?.setAttribute("aria-current", true);
}
listen("enterViewComment", () => markViewed(wanted));
listen("exitViewComment", () => markViewed(""));
const stopViewing = () => viewed && call("Comments.cancelActiveViewCommentCmd");
listen("deleteComment", ({ id }) => id === viewed && stopViewing());
/** Ends the view of a comment that is no longer in the list. */
export const keepViewIn = (comments) => comments.some(({ id }) => id === viewed) || stopViewing();

function show(id, action) {
    wanted = id;
    return run("ViewCommentCmd", { id, action });
}

async function openVersion(id, { documentUri, lineageUri }) {
    wanted = id;
    await call("Comments.ViewCommentAfterOpenVersion", { id, action: "switchWorkspace" });
    run("CyclonOpenAttachmentCommand", { fileUri: documentUri, extUrn: lineageUri });
}

/** Shows the view of a comment. If the comment belongs to another version or workspace, adds a link that opens it. */
async function view({ id }, hint) {
    if (viewed === id) return stopViewing();
    const origin = await call("Comments.getWorkspaceAndVersion", { id });
    // Another user has deleted the comment meanwhile.
    if (!origin) return call("Comments.refresh");
    const { workspace, versionComparison, bLatestVersion, isVersionDeleted } = origin;
    const version = bLatestVersion
        ? "This comment is from the latest version. Click to open in a new tab"
        : `This comment is from ${versionComparison < 0 ? "an older" : "a newer"} version. Click to open in read-only tab`;
    if (isVersionDeleted) put(hint, text("The version of this comment was deleted"));
    else if (versionComparison) put(hint, linkButton(text(version), () => openVersion(id, origin)));
    else if (workspace) {
        const words = text("This comment is from the ") + workspace + text(" workspace. Click to switch workspaces and view");
        put(hint, linkButton(words, () => (put(hint), show(id, "switchWorkspace"))));
    } else put(hint);
    show(id, "view");
}

addEventListener("keydown", ({ key }) => key === "Escape" && stopViewing());

// ---- the elements

const allReplies = ({ comment = [] }) => comment.flatMap((reply) => [reply, ...allReplies(reply)]);

async function remove(comment, isReply) {
    const lineageUri = app.design;
    const replies = allReplies(comment);
    // If there are others by now, or a changed one, the application deletes nothing and sends the list again.
    const seenReplies = Object.fromEntries(replies.map(({ id, updated }) => [id, updated]));
    const whole = replies.length ? "Delete this comment with all its replies?" : "Delete this comment?";
    const question = text(isReply ? "Delete this reply?" : whole);
    if (await confirm({ title: text("Delete"), text: question, confirm: text("Delete"), cancel: text("Cancel"), isFinal: true }))
        call(isReply ? "Comments.deleteReply" : "Comments.deleteComment", { id: comment.id, lineageUri, seenReplies });
}

const header = (comment, isReply) =>
    make(
        "header",
        { className: "bar" },
        make("h2", { className: "clipped" }, comment.actor.name),
        make(
            "time",
            { className: "caption clipped", title: withVersion(exactly(comment.published), comment), comment },
            timeAndVersion(comment),
        ),
        comment.actor.id === app.user && iconButton("trash", text("Delete"), () => remove(comment, isReply), { name: "delete" }),
    );

function body({ body: words }) {
    const isLong = words.length > 400 || words.split("\n").length > 7;
    const paragraph = make("p", { className: isLong ? "body folded" : "body", dir: "auto" }, words);
    const toggle = ({ target }) => put(target, text(paragraph.classList.toggle("folded") ? "See More" : "See Less"));
    return [paragraph, isLong && linkButton(text("See More"), toggle)];
}

/** The elements with open reply editors, by the id of the comment. They are used again when the thread is redrawn. */
const openReplies = new Map();

export function thread(comment) {
    const hint = make("div", { className: "hint" });
    const canView = app.canView && Boolean(comment.camera || comment.links);
    const kind = comment.links && kindOfLink(comment.links[0].point);
    const replying = openReplies.get(comment.id) ?? make("div");
    const close = () => {
        if (replying.contains(document.activeElement)) replying.previousElementSibling.querySelector("button").focus();
        openReplies.delete(comment.id);
        put(replying);
    };
    const reply = () => {
        openReplies.set(comment.id, replying);
        return put(replying, replyEditor(comment.id, close));
    };
    if (hasDraft(comment.id) && !openReplies.has(comment.id)) reply();
    // Clicks on controls are ignored, and also the end of selecting text.
    const onclick = ({ target }) => {
        if (canView && !target.closest("button, form") && getSelection().isCollapsed) view(comment, hint);
    };
    return make(
        "article",
        { id: `comment-${comment.id}`, className: canView ? "viewable" : "", "aria-current": viewed === comment.id || undefined, onclick },
        header(comment, false),
        body(comment),
        hint,
        comment.image && picture(comment),
        allReplies(comment).map((each) => make("section", { className: "reply" }, header(each, true), body(each))),
        make(
            "div",
            { className: "bar" },
            linkButton(text("Reply"), () => {
                reply().querySelector("textarea").focus();
                // Scrolls to the buttons below the text, since the panel may show only a few lines.
                replying.scrollIntoView({ block: "nearest" });
            }),
            canView && linkButton(text("Click to view"), () => view(comment, hint), "view"),
            kind && icon(kind.icon, text(kind.attached)),
        ),
        replying,
    );
}
