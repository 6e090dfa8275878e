import { call, on } from "../common/bridge.js";
import { iconButton, make, put } from "../common/dom.js";
import { cover } from "../common/state.js";

const reasons = ["I knew it already", "It has nothing to do with my work", "I don't understand it"];

/** All known tips by their ids. */
const known = new Map();
/** The ids of the tips that fit the user's work, the oldest first. */
const fitting = new Set();
let state = { showsAll: false };

const heading = make("h1", {}, "Tips for your work");
const list = make("main", { className: "place", "aria-live": "polite" });
const counted = make("p", { className: "caption grow" });
const all = make("input", { type: "checkbox", onchange: () => showAll(all.checked) });

const update = (tip, status) =>
    call("updateInsightStatus", { insightId: tip.id, userInsightId: tip.userInsightId, ...status });
const report = (componentName, tip) => call("analyticsEvent", { componentName, stringAttributes: { insightId: tip.id } });

function remove(id) {
    fitting.delete(id);
    draw();
}

function close(tip) {
    update(tip, { submitted: true });
    remove(tip.id);
}

/** Folds the panel if it shows no tip any more. It isn't closed, since product tours point at it. */
function foldIfEmpty() {
    if (!list.querySelector("[data-insight]")) call("foldGuide");
}

function rate(tip, useful) {
    tip.useful = useful;
    update(tip, { useful });
    if (!useful) call("insightFeedbackSurvey", { insightId: tip.id, surveyData: { title: tip.title, reasons } });
    draw();
}

function card(tip) {
    const action = (id, run) => ({ "data-element": id, onclick: () => (report(`GuideInsight_${id}`, tip), run()) });
    const button = (id, text, run, more) => make("button", { ...action(id, run), ...more }, text);
    const small = (id, icon, label, run, more) => iconButton(icon, label, undefined, { ...action(id, run), ...more });
    const rating = (id, text, useful) =>
        button(id, text, () => rate(tip, useful), { className: "plain caption", "aria-pressed": tip.useful === useful });
    const snooze = () => (call("insightSnooze", { insightId: tip.id }), remove(tip.id), foldIfEmpty());
    return make(
        "article",
        { className: tip.isNew ? "card new" : "card", "data-insight": tip.id },
        make(
            "header",
            { className: "bar" },
            make("h2", { className: "grow" }, tip.title),
            fitting.has(tip.id) && !tip.userInsightId && small("snooze", "clock", "Remind me in a week", snooze),
            fitting.has(tip.id) && small("close", "close", "Don't show this tip again", () => (close(tip), foldIfEmpty())),
        ),
        make("p", {}, tip.text),
        make(
            "div",
            { className: "bar" },
            tip.tour
                ? button("tour", "Take a Tour", () => call("startWalkthrough"), { className: "main" })
                : tip.url && button("learnMore", "Learn More", () => call("openUrl", { url: tip.url })),
            make(
                "div",
                { className: "bar rating" },
                make("span", { className: "caption" }, "Useful?"),
                rating("like", "Yes", true),
                rating("unlike", "No", false),
            ),
        ),
    );
}

const elementOf = (insightId, elementId) =>
    list.querySelector(`[data-insight="${CSS.escape(insightId)}"] [data-element="${CSS.escape(elementId)}"]`);

function draw() {
    const focused = document.activeElement;
    const others = [...known.values()].filter((tip) => !fitting.has(tip.id) && (state.showsAll || tip.sample));
    const tips = [...[...fitting].reverse().map((id) => known.get(id)), ...others];
    put(list, tips.map(card));
    if (!tips.length) cover(list, { icon: "info", title: "No tips right now", text: "They appear here as you work." });
    if (focused.dataset.element) elementOf(focused.closest("article").dataset.insight, focused.dataset.element)?.focus({ preventScroll: true });
}

/** Marks the tips as seen if the user can see them. Otherwise the folded panel gets a mark for new tips. */
async function announce() {
    const { guideVisible } = await call("isGuideVisibleForUser");
    const unseen = [...fitting].map((id) => known.get(id)).filter((tip) => !tip.shown);
    if (!guideVisible) return unseen.length && call("newInsight");
    call("resetNewInsight");
    for (const tip of unseen) update(tip, { shown: (tip.shown = true) });
}

async function add(ids) {
    const added = ids.filter((id) => known.has(id));
    added.forEach((id) => fitting.add(id));
    for (const insightId of added) {
        const { useful, shown } = await call("insightStatus", { insightId });
        Object.assign(known.get(insightId), { useful: useful || undefined, shown, isNew: !shown });
    }
    draw();
    announce();
    const { vocabularyCount } = await call("insightsResults");
    counted.title = `${vocabularyCount} commands so far`;
}

/** Adds new tips, which arrive with their texts. For known tips, the application sends only the ids. */
function receive({ insights }) {
    for (const tip of insights) {
        known.set(tip.id, tip);
        update(tip, { matched: true });
        call("insightReceived", { insightId: tip.id, userInsightId: tip.userInsightId });
    }
    add(insights.map((tip) => tip.id));
}

function showAll(value) {
    state.showsAll = value;
    call("storeData", { data: JSON.stringify(state) });
    draw();
}

/** Reads the stored state. The text is in quotes, and "&" precedes each quote and "&" in it. */
async function storedState() {
    try {
        return JSON.parse((await call("loadData")).data.slice(1, -1).replace(/&(.)/g, "$1")) ?? state;
    } catch {
        return state;
    }
}

export async function showTips({ samples }) {
    const { version } = await call("getInsightsVersion");
    put(counted, "Picked from the commands that you use.");
    put(document.body, heading, list, make("footer", {}, make("label", { className: "bar" }, all, "Show all tips"), counted));
    if (!version.startsWith("2.")) return cover(list, { icon: "error", title: "This guide is for another version." });
    const fetchTips = async () => {
        const tips = await call("getInsightsJson", { samples });
        const states = await Promise.all(tips.map(({ id }) => call("insightStatus", { insightId: id })));
        tips.forEach((tip, i) =>
            known.set(tip.id, { ...known.get(tip.id), ...tip, useful: states[i]?.useful || undefined }));
    };
    await fetchTips();
    state = await storedState();
    all.checked = state.showsAll;

    on("insight", ({ insightId, insightIds = [insightId], expire }) => (expire ? insightIds.forEach(remove) : add(insightIds)));
    on("user", ({ firstName }) => firstName && put(heading, `Tips for ${firstName}`));
    on("newInsights", receive);
    on("update", (ids) => fetchTips().then(() => add(ids)));
    on("refreshBearerToken", () => fetchTips().then(draw));
    on("resetInsights", announce);
    on("expireAllInsights", () => (fitting.clear(), draw()));
    on("clickOn", ({ insightId, elementId }) => elementOf(insightId, elementId)?.click());
    on("walkthroughStarted", () => [...fitting].map((id) => known.get(id)).filter((tip) => tip.tour).forEach(close));
    on("walkthroughEnded", foldIfEmpty);
    on("UpdateUiTheme", ({ ThemeName }) => (document.documentElement.style.colorScheme = /dark/i.test(ThemeName) ? "dark" : "light"));
    call("initialized");
}
