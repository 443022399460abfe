export { MixDialogs } from './MixDialogs.tsx';
export { SectionDialog } from './SectionDialog.tsx';
