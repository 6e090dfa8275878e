// Why things can't go to the trash now.

/**
 * The name of the text that says so, which follows what was to be deleted. Who or what is using the items is answered
 * by the ticket "delete_items" with "unlessInUse".
 */
export function refusalToDelete(items, { here, elsewhere, referenced }) {
    const [{ type }] = items;
    const isOne = items.length === 1;
    const several = items.some((item) => item.type !== type) ? "MultipleSelection" : type === "File" ? "MultipleFile" : "MultipleFolders";
    if (elsewhere) return `${elsewhere > 1 ? "Multiple" : ""}InUseDelete${isOne ? `Single${type}` : several}NotAllowed`;
    if (referenced) return isOne ? "deleteSingleRefWarning" : "deleteMultipleRefWarning";
    if (isOne && type === "File") return "LocalInUseDeleteSingleFileNotAllowed";
    return `${here > 1 ? "Multiple" : "Single"}LocalInUseDeleteMultipleFileNotAllowed`;
}
