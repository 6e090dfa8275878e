// The panel's texts for items that can't be moved to the trash, by the names that `refusalToDelete` returns.

export const trashRefusals = {
    deleteSingleRefWarning:
        "A version of this design has been referenced by drawings, other designs, or manufacturing-related files and cannot be deleted.",
    deleteMultipleRefWarning:
        "A version of some design has been referenced by drawings, other designs, or manufacturing-related files and cannot be deleted.",
    InUseDeleteSingleFileNotAllowed:
        "Can't move this design to Trash because someone has it open. Please try again later.",
    MultipleInUseDeleteSingleFileNotAllowed:
        "Can't move this design to Trash because one or more people have it open. Please try again later.",
    InUseDeleteSingleFolderNotAllowed:
        "Can't move this folder to Trash because it contains a design that someone has open. Please try again later.",
    MultipleInUseDeleteSingleFolderNotAllowed:
        "Can't move this folder to Trash. It includes designs that are currently open by one or more people. Please try again later.",
    InUseDeleteMultipleFileNotAllowed:
        "Can't move these designs to Trash because someone has one of them open. Please try again later.",
    MultipleInUseDeleteMultipleFileNotAllowed:
        "Can't move these designs to Trash because some of them are open. There could be multiple people working on them. Please try again later.",
    InUseDeleteMultipleFoldersNotAllowed:
        "Can't move these folders to Trash because one of them contains a design that someone has open. Please try again later.",
    MultipleInUseDeleteMultipleFoldersNotAllowed:
        "Can't move these folders to Trash. They include designs that are currently open by one or more people. Please try again later.",
    InUseDeleteMultipleSelectionNotAllowed:
        "Can't move this selection to Trash because it includes a design that someone has open. Please try again later.",
    MultipleInUseDeleteMultipleSelectionNotAllowed:
        "Can't move this selection to Trash. It includes designs that are currently open by one or more people. Please try again later.",
    LocalInUseDeleteSingleFileNotAllowed:
        "Can't move this design to Trash because it's currently open or being referenced by one or more open designs. Close the open designs, then try again.",
    SingleLocalInUseDeleteMultipleFileNotAllowed:
        "Can't move this selection to Trash. It includes a design that's open or being referenced by one or more open designs. Close the open designs, then try again.",
    MultipleLocalInUseDeleteMultipleFileNotAllowed:
        "Can't move this selection to Trash. It includes designs that are open or being referenced by one or more open designs. Close the open designs, then try again.",
};
