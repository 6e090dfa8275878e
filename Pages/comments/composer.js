// The fields in which comments and replies are written.

import { call } from "../common/bridge.js";
import { iconButton, make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { showMenu } from "../common/menu.js";
import { notify } from "../common/notice.js";
import { text } from "../common/panel-texts.js";
import { app, discard, draftFor, listen, run, send, write } from "./session.js";

/**
 * Creates the form for writing a draft. `message(draft)` returns the name and the arguments of the message that posts
 * it. `extras` and `tools` return the elements below the buttons and beside them. `close` is called after the draft was
 * posted or cancelled. `draft.changed()` updates the form, and `draft.focus()` lets the user go on writing.
 */
function editor(draft, { placeholder, message, extras = () => [], tools = () => [], close = () => {} }) {
    const post = (event) => {
        event.preventDefault();
        if (draft.status || !draft.text.trim()) return;
        // The clicked button is disabled until the comment is posted, so the field gets the focus.
        field.focus();
        send(draft, ...message(draft));
    };
    const cancel = () => {
        discard(draft);
        close();
        draft.changed();
    };
    const field = make("textarea", {
        placeholder,
        "aria-label": placeholder,
        rows: 3,
        maxLength: 10000,
        oninput: () => (write(draft, { text: field.value }), enable()),
        onkeydown: (event) => void (event.key === "Enter" && event.ctrlKey && post(event)),
    });
    const main = make("button", { className: "main", title: "Ctrl+Enter" }, text("Post"));
    const leave = make("button", { type: "button", onclick: cancel }, text("Cancel"));
    const [more, toolbar] = [make("div", { className: "extras" }), make("div", { className: "tools grow" })];
    const state = make("p", { className: "status bar", role: "status" });
    const enable = () => {
        main.disabled = Boolean(draft.status) || !draft.text.trim();
        leave.disabled = field.readOnly = Boolean(draft.status);
    };
    draft.close = close;
    draft.focus = () => field.focus();
    draft.changed = () => {
        if (field.value !== draft.text) field.value = draft.text;
        const focused = [...toolbar.children].indexOf(document.activeElement);
        put(more, extras(draft));
        put(toolbar, tools(draft));
        toolbar.children[focused]?.focus();
        put(state, draft.status && make("span", { className: "spinner" }), draft.status ?? draft.failure);
        state.classList.toggle("error", Boolean(draft.failure));
        enable();
    };
    draft.changed();
    // What comes and goes stands below the buttons, so that the user clicks what he has aimed at.
    return make("form", { className: "editor", onsubmit: post }, field, make("div", { className: "bar" }, toolbar, leave, main), state, more);
}

export const replyEditor = (parentId, close) =>
    editor(draftFor(parentId), { placeholder: text("Reply..."), message: () => ["Comments.replyText", { parentId }], close });

// ---- a new comment

/** "object" or "point" while the user selects one on the canvas, otherwise empty. */
let picking = "";

const stopPicking = () => picking && call("Comments.cancelCommentInteractiveCmd");
addEventListener("keydown", ({ key }) => key === "Escape" && stopPicking());

function change(values) {
    if (!app.design) return;
    const draft = draftFor(app.draft);
    write(draft, values);
    draft.changed?.();
}

async function attach(message) {
    const draft = draftFor(app.draft);
    const picture = await call(message);
    if (picture.imageData) (write(draft, { picture }), draft.changed());
    // An empty object means that the user has chosen no picture.
    else if (!picture) notify(text("The picture can't be read."), { level: "error" });
}

const pictureMenu = ({ currentTarget }) =>
    showMenu(currentTarget, [
        [
            { title: text("Add Screenshot"), run: () => attach("Comments.takeScreenshot") },
            {
                title: `${text("Capture an image")}...`,
                run: () => call("Comments.SaveAsImageCommand", { GetImageDataOnly: 1, SendBase64Image: 1 }),
            },
            { title: `${text("Attach an image")}...`, run: () => attach("Comments.chooseImage") },
        ],
    ]);

const kinds = {
    object: {
        icon: "design",
        title: "Comment on an object",
        unavailable: "Object commenting is not available",
        prompt: "Click an object of the design.",
        attached: "This comment is attached to an object",
    },
    point: {
        icon: "point",
        title: "Comment on a point",
        unavailable: "Point commenting is not available",
        prompt: "Click a point on the design.",
        attached: "This comment is attached to a point",
    },
};
export const kindOfLink = (hasPoint) => kinds[hasPoint ? "point" : "object"];

function tools({ status }) {
    const pick = ([cmdContext, { icon, title, unavailable }]) =>
        iconButton(
            icon,
            text(app.canLink ? title : unavailable),
            () => (picking === cmdContext ? stopPicking() : run("CommentInteractiveCmd", { cmdContext })),
            { disabled: Boolean(status) || !app.canLink, "aria-pressed": picking === cmdContext, name: cmdContext },
        );
    return [
        iconButton("image", text("Add a picture"), pictureMenu, { disabled: Boolean(status), "aria-haspopup": "menu", name: "picture" }),
        ...(app.canView ? Object.entries(kinds).map(pick) : []),
    ];
}

function extras({ picture, link, status }) {
    const remove = (undo) => iconButton("close", text("Remove"), undo, { disabled: Boolean(status) });
    const kind = link ? kindOfLink(link.associatedPointOffset) : kinds[picking];
    return [
        kind &&
            make(
                "div",
                { className: "bar link" },
                icon(kind.icon),
                make("span", { className: "grow" }, text(link ? kind.attached : kind.prompt)),
                remove(() => (stopPicking(), change({ link: undefined }))),
            ),
        picture &&
            make(
                "div",
                { className: "bar preview" },
                make("img", { src: picture.imageData, alt: "" }),
                picture.isOld && make("span", { className: "caption grow" }, text("The picture shows an earlier version of the design.")),
                remove(() => change({ picture: undefined })),
            ),
    ];
}

export const commentEditor = () =>
    editor(draftFor(app.draft), {
        placeholder: text("Comment here..."),
        message: ({ picture, link }) => [
            picture ? "Comments.postImage" : "Comments.postText",
            { localFilePath: picture?.localFilePath, camera: picture?.camera, ...link },
        ],
        extras,
        tools,
        close: stopPicking,
    });

listen("captureThumbnail", (picture) => picture.imageData && change({ picture }));
listen("startCommentInteractiveCmd", ({ cmdContext }) => {
    picking = cmdContext;
    change({ link: undefined });
});
listen("endCommentInteractiveCmd", () => {
    picking = "";
    change({});
});
for (const event of ["setAssociatedBody", "setAssociatedPoint"])
    listen(event, (link) => {
        change({ link: link.externalEntityId ? link : undefined });
        // The link is also removed when its object was deleted. The user may be writing a reply then.
        if (link.externalEntityId) draftFor(app.draft).focus?.();
    });
