/** What the runtime's own dialogs say; the application gives it in the interface's language. */
export interface DialogTexts {
  open: string;
  save: string;
  cancel: string;
  name: string;
  newFolder: string;
  allFiles: string;
  emptyFolder: string;
  replace: string;
}

let texts: DialogTexts = {
  open: 'Open',
  save: 'Save',
  cancel: 'Cancel',
  name: 'Name',
  newFolder: 'New folder',
  allFiles: 'All files',
  emptyFolder: 'Nothing to choose here',
  replace: 'Replace the existing file',
};

export function setDialogTexts(chosen: Partial<DialogTexts>): void {
  texts = { ...texts, ...chosen };
}

export const dialogTexts = (): DialogTexts => texts;
