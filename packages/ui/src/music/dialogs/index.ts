import './dialogs.css';

export { ExportPathLine } from './ExportPathLine.tsx';
export { FilesField, fileName } from './FilesField.tsx';
export { DialogNumberField, DialogSelectField, DialogTextField } from './fields.tsx';
export { MusicDialog } from './MusicDialog.tsx';
export { MusicDialogRouter } from './MusicDialogRouter.tsx';
export { NumberInput } from './NumberInput.tsx';
export { RangedNumberRow } from './RangedNumberRow.tsx';
export { ToolProgress, useToolRun } from './tool-run.tsx';
