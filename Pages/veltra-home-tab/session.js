// What the application tells the page: texts, schemas, the team and the connection.

import { call, on } from "../common/bridge.js";
import { words, writeTimesAs } from "../common/texts.js";

/** `panel` is "side" or "content" where each half of the home tab has a browser of its own. */
export const app = { panel: document.documentElement.dataset.panel };

const listeners = new Map();

/** Listens to the page's own news, such as "online", "hub" and "configuration". */
export function listen(name, listener) {
    listeners.set(name, [...(listeners.get(name) ?? []), listener]);
}

export function announce(name, ...details) {
    for (const listener of listeners.get(name) ?? []) listener(...details);
}

/** Documents travel as JSON text inside JSON. */
export function parsed(text, otherwise = {}) {
    try {
        return JSON.parse(text) ?? otherwise;
    } catch {
        return otherwise;
    }
}

/** The start data of the one-page form comes in these sections; that of the panels is flat. */
const sections = ["localisedStringsData", "userAccessData", "schemaData", "sidePanelData", "userSupportedActions", "appStateInfo", "miscellaneusData"];

/** The side panel is told of its team in other words. */
const hubOf = (input) => input.rootNavigationDatum ?? { id: input.lookUp?.value || undefined, name: input.defaultSelectedScopeName };

async function configure() {
    const { inputData, commonConfig = {}, featureConfig = {} } = await call("getCDEConfig");
    const { "short-date-format": date, "short-time-format": clock } = commonConfig;
    if (date) writeTimesAs(`${date} ${clock}`);
    const input = Object.assign({}, inputData, ...sections.map((name) => inputData[name]));
    const { viewTypes = {}, globalSearchHistory, projectsLocation } = input.persistedUIOptions ?? {};
    const hub = hubOf(input);
    const isOtherHub = app.hub?.id !== hub.id;
    Object.assign(app, {
        texts: parsed(input.homeTabLocalizedStrings ?? input.contentPanelLocalizedStrings),
        milestoneNames: parsed(input.milestoneLocalizedStrings),
        invitationTexts: parsed(input.multiSeatDialogLocalizedStrings),
        projectColumns: parsed(input.getSamplesProjectSchema),
        fileColumns: parsed(input.filesFolderOfflineSchema),
        sampleColumns: parsed(input.filesSampleFolderOfflineSchema),
        pivots: parsed(input.sidePanelPivots),
        links: parsed(input.sidePanelLinks),
        firstPivot: input.selectedPivot ?? input.appLayout ?? input.defaultSelectedPivot?.split("_").at(-1) ?? "Recents",
        menus: parsed(input.menuConditions ?? input.contextMenus),
        panelMenus: input.menuConditions && parsed(input.contextMenus),
        toolbars: parsed(input.toolbarButtons),
        teamMenu: parsed(input.contextMenuOptions),
        newDocuments: parsed(input.primaryActionsData),
        viewTypes: Object.fromEntries(
            Object.values(pivots).map(({ view }) => [view, viewTypes[view] ?? viewTypes[view?.toLowerCase()]]),
        ),
        searchHistory: parsed(globalSearchHistory),
        savedLocation: projectsLocation?.projects,
        commands: new Set(input.commands?.map(({ id }) => id)),
        hub,
        isAdmin: input.isUserAdmin,
        canCreateProjects: input.canCreateControlledProject,
        hasFolderPermissions: input.folderPermissionsEnabled,
        migration: input.hubMigrationStatus,
        online: input.workingOnline,
        isOptedIn: input.isBrightwaterEnabled,
        sharesUsage: input.dapEnabled === "true",
        logsTimes: input.enablePerformanceLogs,
        logLevel: input.cdeLogLevel,
        isOn: (feature) => String(featureConfig[feature]) === "true",
    });
    if (app.panel !== "side") Object.assign(words, { loading: app.texts.loading, close: app.texts.focusPanelStrings.close });
    announce("configuration");
    if (isOtherHub) announce("hub");
}

const milestoneKinds = {
    standard_latest: "MILESTONE",
    standard_old: "HISTORICAL_MILESTONE",
    revision_latest: "REVISION_MILESTONE",
    revision_old: "HISTORICAL_REVISION_MILESTONE",
};
/** What a file's newest milestone is called: it may belong to an earlier version. */
export const milestoneKind = (status) => app.milestoneNames[milestoneKinds[status] ?? "MILESTONE"];

/** Runs one of the commands that the application offers the page. */
export const run = (id, args = {}) => call("run", { id, arguments: args });

export function log(message) {
    if (!["WARN", "ERROR", "FATAL"].includes(app.logLevel)) call("logInformationMessage", { message });
}

export function logTime(workflowName) {
    if (app.logsTimes) call("logPerfTime", { workflowName, timeStarted: new Date().toISOString() });
}

/**
 * Returns a function that sends a message whose answer comes as an event, and promises that answer. Events don't
 * say which request they answer: `fits(data, args)` decides, and `unasked(data)` gets those that nobody waits for.
 * With `oneByOne` the oldest request is answered, else all that fit.
 */
export function answeredBy(message, event, { fits = () => true, oneByOne = false, unasked = () => {} } = {}) {
    let waiting = [];
    on(event, (data, { complete, failed }) => {
        if (!complete && !failed) return;
        const answered = waiting.filter(({ args }) => fits(data ?? {}, args)).slice(0, oneByOne ? 1 : undefined);
        waiting = waiting.filter((request) => !answered.includes(request));
        for (const { resolve, reject } of answered) failed ? reject(new Error(data?.error_reason ?? "")) : resolve(data);
        if (!failed && !answered.length) unasked(data);
    });
    return (args = {}) =>
        new Promise((resolve, reject) => {
            waiting.push({ args, resolve, reject });
            call(message, args).catch(reject);
        });
}

/** One of the states among the texts, as `emptyState` takes it. */
export function stateOf({ mainMsg, secondaryMsg, handlerTitle }, icon, run) {
    return { icon, title: mainMsg, text: secondaryMsg, action: run && { title: handlerTitle, run } };
}

const view = (inPage, inPanel) => (app.panel ? inPanel : inPage);
/** The names that the application and the schemas have for each part of the page. */
export const pivots = {
    Recents: { key: "SidePanel_Pivot_Recents", message: "HomeTabRecentData", view: view("NavItemRecentData", "Recent"), icon: "clock" },
    Projects: { key: "SidePanel_Pivot_Projects", message: "HomeTabProjects", view: view("NavItemWorkspaces", "Projects"), icon: "project" },
    MyVeltra: { key: "SidePanel_Pivot_MyVeltra", message: "HomeTabMyVeltra", icon: "person" },
    Samples: { key: "SidePanel_Pivot_Samples", message: "HomeTabSamples", view: view("SamplesData", "Samples"), icon: "samples" },
};
export const pivotSchema = (name) => app.pivots.find(({ key }) => key === pivots[name].key);
/** The choice is the side panel's; a content panel in a browser of its own asks it. */
export const selectPivot = (name) => (app.panel === "content" ? call("changePivot", { pivot: name }) : call(pivots[name].message));

/** New: the kind of document that was chosen, or the application's own question about it. */
export function newDocument(choice, source = "fromHomeTabNew") {
    const { assetType } = (choice ?? app.newDocuments.defaultNewDocument).document;
    return run("NewDocumentCommand", { assetType, delayExecution: 1, [source]: 1 });
}

on("WorkingOnline", (online) => {
    if (online === app.online) return;
    app.online = online;
    announce("online");
});
on("ScopeChanged", async ({ reload, scopeObject }) => {
    if (app.panel === "side") return configure();
    if (reload || scopeObject?.id !== app.hub?.id) return configure();
    // The same team again: only what its service decides may have changed.
    const [{ brightwaterEnabled }, names] = await Promise.all([call("getPIMProperties"), call("getMilestoneStrings")]);
    Object.assign(app, { isOptedIn: brightwaterEnabled, milestoneNames: names });
});
for (const event of ["FeatureConfigUpdated", "HubDataChangedEvent"]) on(event, configure);
on("FolderPermissionsUpdated", async () => {
    await configure();
    announce("permissions");
});
on("UpdateNewDocumentMenu", (choices) => {
    app.newDocuments = choices;
    announce("configuration");
});
on("DapEnabled", (isOn) => void (app.sharesUsage = isOn));
on("LogApphomePerformance", ({ enablePerformanceLogs }) => void (app.logsTimes = enablePerformanceLogs === "ON"));
on("cdeLogLevelUpdated", ({ cdeLogLevel }) => void (app.logLevel = cdeLogLevel));

await configure();
