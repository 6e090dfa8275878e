// Lets the user choose a team. The page sends its requests directly to the service. It tells the application the result
// by changing its own address.

import { make, put } from "../common/dom.js";
import { date } from "../common/texts.js";

const query = new URLSearchParams(location.search);
const [, site, path] = location.pathname.match(/^\/site\/([^/]+)(.*)/);
const controls = document.querySelector("fieldset");
const error = make("p", { id: "error", className: "error grow", role: "alert" });

// ---- communication with the service and the application

async function ask(address, content) {
    const response = await fetch(`/login/v2/${address}`, content && { method: "POST", body: JSON.stringify(content) }).catch(() => null);
    if (response?.status === 401) goTo("/site/accounts/Authentication/LogOn", { ReturnUrl: "teampicker" });
    const answer = await response?.json().catch(() => null);
    if (response?.ok && answer?.success) return answer.success.body;
    throw new Error(answer?.errors?.error?.message ?? "The service doesn't answer. Try again in a moment.");
}

const goTo = (address, variables = {}) => history.pushState(null, "", `${address}?${new URLSearchParams(variables)}`);
const tellEvent = (id, variables) => goTo("/site/teams/g", { "vt.event_id": id, ...variables });
const tellAction = (action, team) =>
    goTo("/site/teams/g", { "vt.action": action, "vt.action.data": JSON.stringify({ status: "ok", targeturl: team?.url ?? "" }) });

const teamOf = ({ hubId, name, siteUrl }, isNew) => ({ id: hubId, name, url: siteUrl, isNew });
const create = async (name) => teamOf(await ask("hubs", { name, edition: "business" }), true);
const join = async ({ invitationId }) => teamOf(await ask(`invitations/${invitationId}`, {}), false);
const invitations = async () => (await ask("hubs/recommendations")).objects;

// ---- the workflows

const close = { title: "Close", run: () => tellEvent(error.textContent ? "close_with_error" : "close") };
const later = { title: "Remind Me Later", run: () => ask("onboarding/postpone", {}).finally(() => tellEvent("remind_me")) };

/**
 * `offers` lists the ways to choose a team. In workflows with an `event`, the user also chooses projects before the
 * event is sent.
 */
const workflows = {
    new_user_to_team: {
        title: "Choose your team",
        text: "Projects and designs belong to a team.",
        offers: ["invitations", "new"],
        leave: { title: "Sign Out", run: () => tellAction("signout") },
        finish: (team) => tellAction(team.isNew ? "createteam" : "jointeam", team),
    },
    join_team: {
        title: "Create or join a team",
        text: "Projects and designs belong to a team. You can work in several.",
        offers: ["invitations", "new"],
        leave: close,
        finish: ({ id, isNew }) =>
            isNew ? tellEvent("create_team", { "vt.team_id": id }) : goTo(`/site/${id}/g/all_projects`, { theme: query.get("theme") }),
    },
    old_user_to_team: {
        title: "Work in a team",
        text: "Choose a team. You can take the projects of your personal hub along.",
        offers: ["teams", "invitations", "new"],
        leave: later,
        event: (team) => (team.isNew ? "create_team" : "join_team"),
    },
    old_user_to_team_from_invite: {
        title: "Join a team",
        text: "You can take the projects of your personal hub along.",
        offers: ["invitations", "teams"],
        leave: close,
        event: () => "join_team",
    },
    transfer_project: {
        title: "Transfer projects",
        text: "Choose the team that takes the projects of your personal hub.",
        offers: ["teams", "new"],
        leave: close,
        event: () => "project_transfer",
    },
    personal_hub_retirement: {
        title: "Your personal hub is being retired",
        text: "Choose a team for your projects.",
        offers: ["teams", "invitations", "new"],
        leave: later,
        event: () => "personal_hub_retirement",
    },
};
const workflow = workflows[query.get("workflow")] ?? { title: "Join a team", leave: close };

// ---- display

/** Returns an event handler that disables all controls while `work` runs, and shows its error if it fails. */
const guarded = (work) => async (event) => {
    event?.preventDefault();
    controls.disabled = true;
    try {
        await work();
    } catch ({ message }) {
        error.textContent = message;
    }
    controls.disabled = false;
    // In the list of projects, this focuses the first check box and not Continue. Otherwise a user who presses Enter
    // twice would move projects unintentionally.
    controls.querySelector("input, .main")?.focus();
};

const button = ({ title, run, ...more }) => make("button", { type: "button", onclick: guarded(run), ...more }, title);

function show(title, text, contents, buttons = []) {
    error.textContent = "";
    const header = make("header", {}, make("h1", {}, title), make("p", { className: "quiet" }, text));
    put(controls, header, contents, make("footer", { className: "bar" }, error, [{ ...workflow.leave, id: "leave" }, ...buttons].map(button)));
    document.querySelector("main").hidden = false;
}

function teamList(title, teams, action, work) {
    const row = (team) =>
        make(
            "li",
            { className: "bar" },
            make("div", { className: "grow clipped" }, team.name, make("div", { className: "caption" }, team.owner?.emailAddress)),
            button({ title: action, "aria-label": `${action} ${team.name}`, run: async () => goOnWith(await work(team)) }),
        );
    return teams.length > 0 && make("section", {}, make("h2", {}, title), make("ul", {}, teams.map(row)));
}

function newTeamForm() {
    const oninput = () => (error.textContent = "");
    const name = make("input", { id: "name", name: "name", className: "grow", placeholder: "Name of the team", maxLength: 80, autocomplete: "off", oninput });
    return make(
        "form",
        { onsubmit: guarded(async () => goOnWith(await create(name.value.trim()))) },
        make("h2", {}, make("label", { htmlFor: "name" }, "Start a new team")),
        make("div", { className: "bar" }, name, make("button", { className: "main" }, "Create Team")),
    );
}

let choices;

async function showTeams() {
    const [invited, known] = await Promise.all([invitations(), ask("onboarding")]);
    choices = known;
    const offers = {
        teams: () => teamList("Your teams", choices.teams, "Choose", (team) => team),
        invitations: () => teamList("Join a team that has invited you", invited, "Join", join),
        new: newTeamForm,
    };
    const contents = workflow.offers.map((offer) => offers[offer]()).filter(Boolean);
    const end = workflow.event && choices.retirementDate ? ` Retirement date: ${date.format(choices.retirementDate)}.` : "";
    show(workflow.title, workflow.text + end, contents.length ? contents : make("p", {}, "No team has invited you."));
}

function goOnWith(team) {
    if (workflow.finish) return workflow.finish(team);
    const finish = async (projects) => {
        if (projects.length) await ask("onboarding/transfers", { hubId: team.id, projects });
        tellEvent(workflow.event(team), { "vt.team_id": team.id, "vt.has_project_transfer": projects.length > 0 });
    };
    if (choices.projects.length === 0) return finish([]);

    const row = ({ id, name }) =>
        make("li", {}, make("label", { className: "bar" }, make("input", { type: "checkbox", value: id, checked: true }), make("span", { className: "clipped" }, name)));
    const chosen = () => [...controls.querySelectorAll("input:checked")].map(({ value }) => value);
    const end = choices.retirementDate
        ? ` Projects that you don't select stay in your personal hub. Retirement date: ${date.format(choices.retirementDate)}.`
        : "";
    show(
        `Take projects to ${team.name}`,
        `They move with all their versions and comments, and can't be moved back. People who aren't in the team lose access to them.${end}`,
        make("ul", { className: "long" }, choices.projects.map(row)),
        [
            { title: "Back", run: showTeams },
            { title: "Continue", className: "main", run: () => finish(chosen()) },
        ],
    );
}

/** The page was opened from an invitation, which contains the address of the hub. Accepts this invitation. */
async function followInvitation() {
    const invitation = (await invitations()).find(({ id }) => id === site);
    if (!invitation) throw new Error("This invitation is no longer open.");
    await join(invitation);
    goTo(`/site/${site}/g/`);
}

document.body.classList.toggle("framed", query.get("border") !== "false");
document.documentElement.style.colorScheme = query.get("theme")?.includes("dark") ? "dark" : "";
const begin = path.startsWith("/teampicker") ? showTeams : path === "" ? followInvitation : () => {};
guarded(async () => {
    try {
        await begin();
    } catch (failure) {
        show(workflow.title, "", [], [{ title: "Try Again", className: "main", run: begin }]);
        throw failure;
    }
})();
