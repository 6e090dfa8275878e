import { on } from "../common/bridge.js";
import { make } from "../common/dom.js";
import { askService, request, tell } from "./raas.js";

const largestSide = 8192;
const [context, design, token] = await Promise.all([
    request("getContext"),
    request("getDesignContext", false),
    request("getAuthToken"),
]);
const settings = context.renderSettings;

/** Returns the reason why the service can't render this design now, or a false value. */
const findObstacle = ({ connectionStatus, reservationRestrictions }) =>
    (connectionStatus !== "Online" && "Cloud rendering is not available when working offline.") ||
    (!token && "Sign in to render in the cloud.") ||
    (!design.urn && "Save the design to a project, with Save Here in the data panel, to render it in the cloud.") ||
    reservationRestrictions.cloudRenderingReservationMessage;
let cloudObstacle = findObstacle(context);

const select = (name, choices, chosen) =>
    make(
        "select",
        { name, id: name },
        choices.map(([value, text]) => make("option", { value, selected: value === chosen }, text)),
    );
const choice = (type, name, value, text, checked, disabled) =>
    make("label", { className: "bar" }, make("input", { type, name, value, checked, disabled }), text);
const side = (name, label, value) =>
    // Without the focus, the wheel scrolls the page instead of changing the number.
    make("input", { type: "number", name, value, min: 1, max: largestSide, "aria-label": label, onwheel: ({ target }) => target.blur() });
const slider = (name, label, min, value) => [
    make("input", { type: "range", className: "grow", name, min, max: 100, value, "aria-label": label }),
    make("output", { name: `${name}Shown` }),
];
const row = (label, ...controls) =>
    make(
        "div",
        { className: "row" },
        make("label", { htmlFor: controls[0].id || undefined }, label),
        make("div", { className: "bar", role: "group", "aria-label": label }, ...controls),
    );

const sizes = ["800 × 600", "1024 × 1024", "1280 × 720", "1920 × 1080", "3000 × 2400", "3840 × 2160"];
const obstacle = make("span", { className: "caption" });
const obstacleRow = row("", obstacle);
const advanced = row("", choice("checkbox", "advanced", "on", "Advanced settings", settings.localRenderAdvancedSelected));
const advancedRows = [
    row("Render quality", ...slider("localQuality", "Render quality", 10, settings.localQuality)),
    row(
        "Noise reduction",
        choice("checkbox", "reducesNoise", "on", "On", settings.noisereductionmode === "finalframe"),
        ...slider("noiseReduction", "Noise reduction", 0, settings.noisereductionpercent),
    ),
];
const refusal = make("p", { className: "whole error", role: "alert" });
const start = make("button", { className: "main" }, "Render");
const close = () => request("doClose");
const form = make(
    "form",
    { noValidate: true, oninput: update, onsubmit: submit },
    row("View", select("view", [["", "Current view"], ...(design.views ?? []).map((name) => [name, name])], "")),
    row(
        "Image size",
        select("size", [["", "Custom"], ...sizes.map((size) => [size, size])]),
        side("width", "Width", settings.width),
        "×",
        side("height", "Height", settings.height),
        "px",
    ),
    row(
        "Format",
        select("format", ["PNG", "JPEG", "TIFF"].map((name) => [name, name]), settings.format.split("_")[0]),
        choice("checkbox", "transparent", "on", "Transparent background", settings.format.endsWith("_ALPHA")),
    ),
    row(
        "Render with",
        choice("radio", "renderer", "cloud", "Cloud renderer"),
        choice("radio", "renderer", "local", "This computer"),
    ),
    obstacleRow,
    row("Quality", select("quality", [["standard", "Standard"], ["best", "Final"]], settings.quality)),
    advanced,
    advancedRows,
    refusal,
    make(
        "footer",
        { className: "whole bar" },
        make("button", { type: "button", onclick: () => request("doOpenUrl", "https://help.veltra.local/rendering") }, "Help"),
        make("span", { className: "grow" }),
        make("button", { type: "button", onclick: close }, "Close"),
        start,
    ),
);
const field = form.elements;

const isSize = (input) => input.value !== "" && input.checkValidity();

/** Returns the settings with the names that the application and the jobs use. */
function chosen() {
    const isLocal = field.renderer.value === "local";
    const hasAlpha = field.transparent.checked && !field.transparent.disabled;
    // An incomplete size that the user is still entering isn't stored.
    const side = (input) => (isSize(input) ? input.valueAsNumber : undefined);
    return {
        Render: {
            RenderKernel: isLocal ? "LocalVUR" : "Cloud",
            RenderQuality: field.quality.value,
            LocalRenderAdvancedSelected: isLocal && field.advanced.checked,
            LocalRenderQuality: field.localQuality.valueAsNumber,
            NoiseReductionMode: field.reducesNoise.checked ? "finalframe" : "none",
            NoiseReductionPercent: field.noiseReduction.valueAsNumber,
        },
        ImageParams: {
            RenderResolutionX: side(field.width),
            RenderResolutionY: side(field.height),
            RenderImageFormat: field.format.value + (hasAlpha ? "_ALPHA" : ""),
        },
    };
}

/** Stores the settings. If only this computer can render, the renderer isn't stored, since the user had no choice. */
const store = ({ Render, ImageParams } = chosen()) =>
    request("doStoreState", { ...Render, ...ImageParams, RenderKernel: cloudObstacle ? undefined : Render.RenderKernel });

function update(event) {
    if (event?.target === field.size && field.size.value)
        [field.width.value, field.height.value] = field.size.value.split(" × ");
    const size = `${field.width.value} × ${field.height.value}`;
    if (event?.target !== field.size) field.size.value = sizes.includes(size) ? size : "";
    field.transparent.disabled = field.format.value === "JPEG";
    advanced.hidden = field.renderer.value !== "local";
    const isAdvanced = !advanced.hidden && field.advanced.checked;
    for (const row of advancedRows) row.hidden = !isAdvanced;
    field.quality.disabled = isAdvanced;
    field.noiseReduction.disabled = !field.reducesNoise.checked;
    for (const name of ["localQuality", "noiseReduction"]) field[`${name}Shown`].value = `${field[name].value} %`;
    refusal.hidden = true;
    if (event) store();
}

/** Updates the choice of the renderer. The cloud is disabled if it can't be used. */
function offerRenderers({ renderer }) {
    obstacle.textContent = cloudObstacle || "";
    obstacleRow.hidden = !cloudObstacle;
    form.querySelector('[value="cloud"]').disabled = Boolean(cloudObstacle);
    field.renderer.value = renderer === "cloud" && !cloudObstacle ? "cloud" : "local";
    update();
}

/** Updates the choice after a change of the connection, but not while a job is being started. */
async function followConnection() {
    const now = await request("getContext");
    if (start.ariaBusy === "true") return;
    cloudObstacle = findObstacle(now);
    offerRenderers(now);
}

async function jobFor({ lineage_urn, designname, version }) {
    const camera = await request("getCameraOverride", field.view.value);
    if (!camera) throw new Error("The design is no longer shown.");
    const SourceDesignInfo = {
        DesignId: lineage_urn ?? context.design.designId ?? "",
        DesignName: designname,
        Version: version,
        Wip2: lineage_urn && {},
    };
    const rendering = { ViewName: field.view.value, CameraOverride: camera, ImageInfo: chosen() };
    return { Scenes: [{ SceneInfo: { SourceDesignInfo, Environment: context.sceneEnvironment }, Renderings: [rendering] }] };
}

async function renderHere() {
    const answer = await request("doLocalRender", await jobFor(await request("getDesignContext", false)));
    const reasons = {
        Legacy: "The design has imported materials. Replace them, or use the cloud renderer.",
        SPDConversionError: "The design could not be prepared for rendering. Check that the disk isn't full.",
    };
    if (answer !== "ok") throw new Error(reasons[answer] ?? answer);
}

async function renderInCloud() {
    const saved = await request("getDesignContext", true);
    if (!saved.urn) throw new Error("The cloud renderer needs the design saved and uploaded. Try again, or render on this computer.");
    const { JobId } = await askService("submit", { urn: saved.urn, Job: await jobFor(saved) });
    await request("doCloudRender", { JobId });
}

async function submit(event) {
    event.preventDefault();
    if (start.ariaBusy === "true") return;
    start.ariaBusy = true;
    try {
        // Checked first, so that the design isn't saved for a job that would be refused.
        if (![field.width, field.height].every(isSize))
            throw new Error(`Width and height are whole numbers from 1 to ${largestSide} pixels.`);
        await store();
        await (field.renderer.value === "local" ? renderHere() : renderInCloud());
        await close();
        request("shutDown");
    } catch (error) {
        refusal.textContent = error.message;
        refusal.hidden = start.ariaBusy = false;
    }
}

document.body.append(form);
offerRenderers(context);
start.focus();
new ResizeObserver(() => tell("resize", { width: 516, height: document.body.offsetHeight + 1 })).observe(form);
addEventListener("keydown", ({ key }) => key === "Escape" && close());
on("updateTenantId", close);
on("updateConnection", followConnection);
request("sendLoaded");
