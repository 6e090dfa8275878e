import { on } from "../common/bridge.js";
import { confirm } from "../common/dialog.js";
import { iconButton, make, put } from "../common/dom.js";
import { notify } from "../common/notice.js";
import { cover } from "../common/state.js";
import { exactly } from "../common/texts.js";
import { askService, idOf, isLocal, isUnfinished, progressOf, request, sizeOf, statusOf, tell, viewOf } from "./raas.js";

/** The "jobId" of the picture, and the ids of its neighbours in the gallery. */
let selection = await request("getContext");
let job;

const close = () => tell("close", { sender: "viewer" });
const navigate = (jobId) => jobId && tell("navigate", { jobId });
const previous = iconButton("back", "Previous", () => navigate(selection.previousJobId));
const next = iconButton("forward", "Next", () => navigate(selection.nextJobId));
const stop = make("button", { onclick: () => request("doStopJob", idOf(job)) }, "Cancel Rendering");
const save = make("button", { className: "main", onclick: saveImage }, "Save...");
const details = make("div", { className: "grow" });
const place = make("div", { className: "place" });
document.body.append(
    place,
    make(
        "footer",
        { className: "bar" },
        previous,
        next,
        details,
        iconButton("info", "Help", () => request("doOpenUrl", "https://help.veltra.local/rendering")),
        selection.canShare && make("button", { onclick: () => tell("sharetoveltra") }, "Share..."),
        make("button", { onclick: remove }, "Delete..."),
        stop,
        save,
    ),
);

const formatOf = (job) => job.ImageParams.RenderImageFormat.split("_")[0];

/** Pictures of the service are downloaded by the browser. The application saves those of this computer. */
async function saveImage() {
    if (isLocal(job)) return request("saveImage", idOf(job));
    const download = `${job.Design.DesignName}.${{ PNG: "png", JPEG: "jpg", TIFF: "tif" }[formatOf(job)]}`;
    try {
        const { Data } = await askService(`image/${idOf(job)}`);
        const file = await (await fetch(`data:application/octet-stream;base64,${Data}`)).blob();
        make("a", { href: URL.createObjectURL(file), download }).click();
    } catch (error) {
        notify(error.message, { level: "error" });
    }
}

async function remove() {
    const { jobId, nextJobId, previousJobId } = selection;
    tell("modalOpen", { width: 460, height: 200 });
    const isWanted = await confirm({
        title: "Delete Rendering",
        text: "The image is deleted for good. Copies that you have saved stay.",
        confirm: "Delete",
        isFinal: true,
    });
    tell("modalClose");
    if (!isWanted) return;
    await request("doDeleteJob", jobId);
    navigate(nextJobId || previousJobId) || close();
}

async function show(shown) {
    job = shown;
    const { Created, RenderTime, Error: reason } = job.JobInfo;
    const isComplete = statusOf(job) === "Complete";
    const facts = [sizeOf(job), formatOf(job), isLocal(job) ? "This computer" : "Cloud", isComplete && `${RenderTime} s`];
    put(
        details,
        make("h2", { className: "clipped" }, [job.Design.DesignName, viewOf(job)].filter(Boolean).join(" · ")),
        make("p", { className: "caption clipped" }, [exactly(Created), ...facts].filter(Boolean).join(" · ")),
    );
    stop.hidden = !isUnfinished(job);
    save.hidden = !isComplete;
    const { Image: src } = isComplete ? await request("getImage", idOf(job)) : {};
    if (job !== shown) return;
    if (src) return void put(place, make("img", { src, className: "checkered", alt: `Rendering of ${viewOf(job)}` }));
    put(place);
    if (isComplete) return cover(place, { icon: "error", title: "The image is missing." });
    cover(place, { icon: isUnfinished(job) ? "image" : "error", title: progressOf(job), text: reason });
}

async function select(chosen) {
    selection = chosen;
    // An open dialog asks about the former picture.
    document.querySelector("dialog")?.close();
    previous.disabled = !chosen.previousJobId;
    next.disabled = !chosen.nextJobId;
    if ((await request("getJobExists", chosen.jobId)) === "False") return close();
    const info = await request("getJobInfo", chosen.jobId);
    if (selection === chosen) show(info);
}

select(selection);
on("boardcast", select);
on("updateJobInfo", (news) => void (idOf(news) === selection.jobId && statusOf(news) !== "Removed" && show(news)));
on("updateTenantId", close);
const keys = { ArrowLeft: () => previous.click(), ArrowRight: () => next.click(), Escape: close };
addEventListener("keydown", ({ key }) => keys[key]?.());
