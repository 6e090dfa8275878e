// The tests of the panel, which the text command Dashboard.RunUnitTests starts. They use the page like a user, and only
// change projects that they have created.

import { runSteps } from "../common/automation.js";
import { call, ticket, watchers } from "../common/bridge.js";
import { goTo } from "./list.js";
import { place } from "./places.js";

function expect(condition, complaint) {
    if (!condition) throw new Error(complaint);
}

const projects = async () => (await ticket("get_projects_list")).projects;

/**
 * Each test receives `steps`, which runs Gherkin, and a name for a project that it may create. At the start the list of
 * projects is shown.
 */
const dataViewOnline = {
    async listsAllProjects({ steps }) {
        const shown = await steps("When I list the items");
        for (const { name } of await projects()) expect(shown.includes(name), `${name} is not among ${shown}`);
    },
    async tellsTheApplicationWhereItIs({ steps, project }) {
        await ticket("create_project", { name: project });
        await steps(`When I double-click "${project}"; Then I should see "(empty)"`);
        const [{ name } = {}] = await call("getCurrentFolderPath");
        expect(name === project, `The application would save into ${name}`);
    },
    makesAndRenamesFolders: ({ steps, project }) =>
        steps(`When I click "new-project-button"; And I type "${project}" into "dialog-field"; And I press "Enter"
            And I double-click "${project}"
            And I click "new-folder-button"; And I type "Shafts" into "dialog-field"; And I click "Create"
            And I right-click "Shafts"; And I click "Rename"; And I type "Gears" into "dialog-field"; And I press "Enter"
            Then the items should be "Gears"`),
    async narrowsTheListBySearching({ steps, project }) {
        await ticket("create_project", { name: project });
        await steps(`When I type "${project}" into "search-field"; Then the items should be "${project}"
            When I type "${project} too" into "search-field"; Then the items should be ""`);
    },
};

const dataViewOffline = {
    saysThatItIsOffline: ({ steps }) => steps(`Then "#status" should contain "Offline Mode"`),
    offersNoNewProject: ({ steps }) => steps(`Then "new-project-button" should be disabled`),
    listsAllProjects: dataViewOnline.listsAllProjects,
};

const inviteFromOtherAccount = {
    async listsAProjectThatAColleagueShares({ steps, project }) {
        const refusal = await call("executeTextCommandWithoutOutput", `Store.Colleague share "${project}"`);
        expect(!refusal, refusal);
        await steps(`When I double-click "${project}"; Then "new-folder-button" should not be disabled`);
    },
};

const suites = {
    dataViewOnline: ["DataViewTestSuite", dataViewOnline],
    dataViewOffline: ["DataViewTestSuite", dataViewOffline],
    inviteFromOtherAccountEntryPoint: ["InviteFromOtherAccountTestSuite", inviteFromOtherAccount],
};

const report = (type, message, more) => call("storeTestResults", { type, message, ...more });

async function runTest(test, work, project) {
    const start = performance.now();
    await report("TestSuite", "startTest", { test });
    const steps = (gherkin) => runSteps(gherkin, { onStep: (info) => report("Test", "changedState", { test, info }) });
    const fail = ({ message }) => report("Test", "failed", { test, info: message });
    try {
        document.querySelector("dialog")?.close();
        await goTo([]);
        await work({ steps, project });
    } catch (error) {
        await fail(error);
    }
    await archive(project).catch(fail);
    await report("Test", "end", { test, time: (performance.now() - start) / 1000 });
}

async function archive(name) {
    const made = (await projects()).find((project) => project.name === name);
    if (made) await goTo([]).then(() => ticket("deactivate_project", { id: made.id }));
}

/** Counts how often each line of the page's scripts takes part in sending a message to the application. */
function measureCoverage() {
    const hits = new Map();
    const count = () => {
        for (const [, file, line] of new Error().stack.matchAll(/(\/[\w-]+\/[\w-]+\.js):(\d+)/g))
            hits.set(`${file}#${line}`, (hits.get(`${file}#${line}`) ?? 0) + 1);
    };
    watchers.add(count);
    return () => {
        watchers.delete(count);
        return JSON.stringify([...hits].filter(([id]) => !id.includes("suites.js")).map(([id, hit]) => ({ id, hit })));
    };
}

/** Runs the tests that `context` names, or all if it names none. */
export async function runSuite(entryPoint, context, startTime) {
    const [name, all] = suites[entryPoint];
    const named = Object.keys(all).filter((testName) => context.includes(testName));
    const tests = named.length ? named : Object.keys(all);
    const formerPath = place.path;
    const { lastUsedProject } = await ticket("last_used_project").catch(() => ({}));
    await call("setSidePanelTestAreRunning", { value: true });
    await report("TestSuite", "start", { count: tests.length });
    const coverage = measureCoverage();
    for (const testName of tests) {
        const project = `Test ${startTime} ${Math.random().toString(36).slice(2, 8)}`;
        await runTest({ className: `korvane.dashboard.tests.${name}`, testName }, all[testName], project);
    }
    await goTo(formerPath);
    if (lastUsedProject) await ticket("last_used_project", { op: "store", lastUsedProject }).catch(() => {});
    await call("setSidePanelTestAreRunning", { value: false });
    await report("TestSuite", "end", { coverage: coverage() });
}
