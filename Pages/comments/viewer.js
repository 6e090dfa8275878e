// Shows the picture of a comment in a window of its own.

import { call, on } from "../common/bridge.js";
import { make, put } from "../common/dom.js";
import { notify } from "../common/notice.js";
import { text, textsLoaded } from "../common/panel-texts.js";
import { load } from "../common/state.js";

const [{ data: info }] = await Promise.all([call("Comments.Snapshot.queryActiveInfo"), textsLoaded]);
const image = { commentId: info.commentId, imageUrn: info.originalUrn };

const download = () =>
    new Promise((resolve, reject) => {
        const stop = on("Comments.Snapshot.downloadImage.asyncReturn", ({ ret, data }) => {
            // Ignores the answer for a picture that the window has shown before.
            if (data.imageUrn !== image.imageUrn) return;
            stop();
            ret ? resolve(data.imageData) : reject(new Error(text("The picture can't be read.")));
        });
        call("Comments.Snapshot.downloadImage", image);
    });

async function saveImage() {
    const { ret } = await call("Comments.Snapshot.saveImage", image);
    if (!ret) notify(text("Snapshot save failed"), { level: "error" });
}

const close = () => call("closeSelf");
const place = make("main", { className: "place full" });
const leave = make("button", { onclick: close }, text("Close"));
const save = make("button", { className: "main", disabled: true, onclick: saveImage }, text("Save As..."));
document.body.append(
    place,
    make(
        "footer",
        { className: "bar" },
        make("h2", { className: "clipped" }, info.author),
        make("span", { className: "quiet grow clipped" }, [info.versionStr, info.creationTime].filter(Boolean).join(" · ")),
        leave,
        save,
    ),
);
leave.focus();
addEventListener("keydown", ({ key }) => key === "Escape" && close());
load(place, download, (src) => {
    put(place, make("img", { src, alt: document.title }));
    save.disabled = false;
});
