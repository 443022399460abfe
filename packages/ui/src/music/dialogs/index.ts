import './dialogs.css';

export { DialogNumberField, DialogSelectField } from './fields.tsx';
export { MusicDialog, type MusicDialogProps } from './MusicDialog.tsx';
export { MusicDialogRouter } from './MusicDialogRouter.tsx';
