// Creates the rows of the history from the versions of a design.

import { ownerOf } from "../common/texts.js";

/** The design that the page shows in its own tests. */
export const sampleHistory = () => ({
    name: "Sample",
    versions: [5, 4, 3, 2, 1].map((number) => ({
        versionUrn: `urn:varn.local:file:vf.sample1?version=${number}`,
        number,
        description: `descsample ${number}`,
        createdBy: "Sample",
        created: Date.UTC(2026, 0, number),
    })),
});

export const timestampOf = ({ created }) => new Date(created).toISOString();

/** Returns the data with which the application identifies an entry. */
export function commitOf(row) {
    const kind = row.category === "revision" ? "RevisionCreated" : row.milestone ? "VersionCreated" : "Saved";
    return {
        fileUri: row.versionUrn,
        fileUrn: row.versionUrn,
        isTip: Boolean(row.isTip),
        timestamp: timestampOf(row),
        historyChangeId: row.id,
        changeType: `${kind}HistoryChange`,
    };
}

/**
 * Returns the rows, the newest first. With `consolidated`, a milestone and its version share a row; otherwise the
 * milestone has its own row before the version. If a user saves again within `interval` milliseconds, only the newest
 * of these versions has a row, with the number of hidden ones in `grouped`. Rows in `ungrouped` don't hide others.
 * Milestones and versions for which `isKept` returns true are never hidden.
 */
export function rowsOf(versions, { consolidated, onlyMilestones, interval, ungrouped, isKept }) {
    const rows = [];
    let head;
    versions.forEach((version, index) => {
        const row = { ...version, id: version.versionUrn, isTip: index === 0, grouped: 0 };
        const name = `V${version.number}`;
        const owner = ownerOf(version);
        if (version.milestone) {
            const own = !consolidated || onlyMilestones;
            const describesMilestone = Boolean(version.milestoneDescription) || !consolidated;
            const shown = describesMilestone ? version.milestoneDescription : version.description;
            rows.push({ ...row, id: own ? `${row.id}:milestone` : row.id, name: `${name} ${version.milestone}${owner}`, shown, describesMilestone, isFlagged: true });
            if (!own) return void (head = undefined);
        }
        if (onlyMilestones) return;
        const newer = versions[index - 1];
        const follows = head && !version.milestone && newer.createdBy === version.createdBy && newer.created - version.created < interval;
        if (follows && !ungrouped.has(head.id) && !isKept(version)) return void ++head.grouped;
        rows.push(Object.assign(row, { name: name + owner, shown: version.description }));
        if (!follows || isKept(version)) head = row;
    });
    return rows;
}
