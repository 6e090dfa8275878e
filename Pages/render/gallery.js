import { on } from "../common/bridge.js";
import { field } from "../common/dialog.js";
import { make, put, refocus } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { cover } from "../common/state.js";
import { when } from "../common/texts.js";
import { idOf, isUnfinished, progressOf, request, sizeOf, statusOf, tell, viewOf } from "./raas.js";

const groupings = {
    views: { label: "View", groupOf: viewOf },
    versions: { label: "Version", groupOf: ({ Design }) => (Design.Version ? `Version ${Design.Version}` : "Not saved") },
};
const grouping = make(
    "select",
    { onchange: show },
    Object.entries(groupings).map(([value, { label }]) => make("option", { value }, label)),
);
const strip = make("div", { className: "groups" });
const place = make("div", { className: "place" }, strip);
const tools = field("Group by", grouping);
document.body.append(place, tools);

/** The newest job comes first. */
let jobs = [];
let selected = "";

/** Returns the jobs by the titles of their groups. */
function groups() {
    const all = new Map();
    for (const job of jobs) {
        const title = groupings[grouping.value].groupOf(job);
        all.set(title, [...(all.get(title) ?? []), job]);
    }
    return all;
}

function open(jobId, event) {
    const order = [...groups().values()].flat().map(idOf);
    const at = order.indexOf((selected = jobId));
    for (const tile of strip.querySelectorAll(".tile")) tile.ariaPressed = tile.dataset.job === jobId;
    strip.querySelector('[aria-pressed="true"]')?.scrollIntoView({ inline: "nearest" });
    // The job may belong to a design that was active before. Then it isn't in the gallery and has no neighbours.
    const neighbour = (step) => (at >= 0 && order[at + step]) || "";
    tell(event, { jobId, previousJobId: neighbour(-1), nextJobId: neighbour(1), groupBy: grouping.value });
}

function contentOf(job) {
    const { Thumbnail, Created, Progress } = job.JobInfo;
    const isComplete = statusOf(job) === "Complete";
    const picture = isComplete
        ? make("img", { src: Thumbnail, alt: "", loading: "lazy" })
        : isUnfinished(job)
          ? make("progress", { max: 100, value: Progress ?? 0 })
          : icon(statusOf(job) === "Failed" ? "error" : "close");
    const caption = isComplete ? `${when(Created)} · ${sizeOf(job)}` : progressOf(job);
    return [make("span", { className: "picture" }, picture), make("span", { className: "caption clipped" }, caption)];
}

function tileOf(job) {
    const id = idOf(job);
    const properties = { id: `job-${id}`, className: "tile", "data-job": id, "aria-pressed": id === selected, title: job.JobInfo.Error };
    return make("button", { ...properties, onclick: () => open(id, "preview") }, contentOf(job));
}

function show() {
    const section = ([title, members]) =>
        make("section", {}, make("h2", { className: "clipped" }, title), make("div", { className: "bar" }, members.map(tileOf)));
    const focused = document.activeElement;
    put(strip, [...groups()].map(section));
    refocus(focused);
    tools.hidden = jobs.length === 0;
    cover(place, tools.hidden && { icon: "image", text: "No renderings of this design yet. Choose Render to make one." });
}

function update(job) {
    const at = jobs.findIndex((known) => idOf(known) === idOf(job));
    if (statusOf(job) === "Removed") {
        jobs = jobs.filter((_, index) => index !== at);
    } else if (at < 0) {
        jobs.unshift(job);
    } else {
        // Updates the existing element, so that a click or the keyboard focus isn't lost when the progress changes.
        const tile = strip.querySelector(`[data-job="${CSS.escape(idOf(job))}"]`);
        tile.title = job.JobInfo.Error ?? "";
        return put(tile, contentOf((jobs[at] = job)));
    }
    show();
}

await request("sendLoaded");
const context = await request("getContext");
jobs = await request("getJobList", context.design.designId ?? "");
show();
on("updateJobInfo", (job) => void update(job));
on("boardcast", ({ event, jobId }) => event === "navigate" && open(jobId, "selectionchange"));
on("updateTenantId", () => location.reload());
if (context.connectionStatus === "Online") request("createGallery");
