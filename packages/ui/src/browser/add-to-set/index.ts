export { AddPageToSet, AddToSetDialog } from './dialogs.tsx';
