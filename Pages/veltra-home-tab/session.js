// Data from the application: texts, schemas, the team and the connection.

import { call, on } from "../common/bridge.js";
import { dismiss } from "../common/notice.js";
import { words, writeTimesAs } from "../common/texts.js";

/** `panel` is "side" or "content" if the two panels of the home tab have their own browsers, otherwise undefined. */
export const app = { panel: document.documentElement.dataset.panel };

const listeners = new Map();

/** Adds a listener for an event of the page itself, such as "online", "hub" or "configuration". */
export function listen(name, listener) {
    listeners.set(name, [...(listeners.get(name) ?? []), listener]);
}

export function announce(name, ...details) {
    for (const listener of listeners.get(name) ?? []) listener(...details);
}

/** Reads a JSON text. The application passes many values as such texts inside its JSON data. */
export function parsed(text, otherwise = {}) {
    try {
        return JSON.parse(text) ?? otherwise;
    } catch {
        return otherwise;
    }
}

/**
 * If the home tab is one page, its initial data are divided into these sections. The separate panels get them without
 * sections.
 */
const sections = ["localisedStringsData", "userAccessData", "schemaData", "sidePanelData", "userSupportedActions", "appStateInfo", "miscellaneusData"];

/** The initial data of the side panel use other names for the team. */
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
/**
 * Returns the name for a kind of milestone. `status` also tells whether the milestone belongs to the newest version.
 */
export const milestoneKind = (status) => app.milestoneNames[milestoneKinds[status] ?? "MILESTONE"];

/** Runs a command of the application. */
export const run = (id, args = {}) => call("run", { id, arguments: args });

export function log(message) {
    if (!["WARN", "ERROR", "FATAL"].includes(app.logLevel)) call("logInformationMessage", { message });
}

export function logTime(workflowName) {
    if (app.logsTimes) call("logPerfTime", { workflowName, timeStarted: new Date().toISOString() });
}

/**
 * Returns a function that sends a message and returns a promise of the event that answers it. Events don't contain
 * their request, so `fits(data, args)` checks whether an event belongs to one. `unasked(data)` is called for events
 * without a request. With `oneByOne` an event answers only the oldest matching request, otherwise all matching ones.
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

/** Converts a message from the translated texts to the parameter of `emptyState`. */
export function stateOf({ mainMsg, secondaryMsg, handlerTitle }, icon, run) {
    return { icon, title: mainMsg, text: secondaryMsg, action: run && { title: handlerTitle, run } };
}

const view = (inPage, inPanel) => (app.panel ? inPanel : inPage);
/**
 * The pivots, which are the main entries of the side panel. `key` is the pivot's name in the schemas. `message` asks the
 * application to show the pivot. `view` is the name under which the application stores whether the user wants a grid or
 * a list there. Without it, his choice isn't stored.
 */
export const pivots = {
    Recents: { key: "SidePanel_Pivot_Recents", message: "HomeTabRecentData", view: view("NavItemRecentData", "Recent"), icon: "clock" },
    Projects: { key: "SidePanel_Pivot_Projects", message: "HomeTabProjects", view: view("NavItemWorkspaces", "Projects"), icon: "project" },
    MyVeltra: { key: "SidePanel_Pivot_MyVeltra", message: "HomeTabMyVeltra", icon: "person" },
    Samples: { key: "SidePanel_Pivot_Samples", message: "HomeTabSamples", view: view("SamplesData", "Samples"), icon: "samples" },
};
export const pivotSchema = (name) => app.pivots.find(({ key }) => key === pivots[name].key);
/** Selects a pivot. The side panel does this, so a content panel in its own browser has to ask it. */
export const selectPivot = (name) => (app.panel === "content" ? call("changePivot", { pivot: name }) : call(pivots[name].message));

/** Creates a document of the chosen kind. Without a choice it is a design, and the application may ask for its kind. */
export function newDocument(choice, source = "fromHomeTabNew") {
    const { assetType } = (choice ?? app.newDocuments.defaultNewDocument).document;
    return run("NewDocumentCommand", { assetType, delayExecution: 1, [source]: 1 });
}

on("WorkingOnline", (online) => {
    if (online === app.online) return;
    app.online = online;
    if (online) dismiss("offline");
    announce("online");
});
on("ScopeChanged", async ({ reload, scopeObject }) => {
    if (app.panel === "side") return configure();
    if (reload || scopeObject?.id !== app.hub?.id) return configure();
    // The team is the same, but it may have switched to the newer form of versions, which has other names.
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
