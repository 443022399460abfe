export { MixDialogs } from './MixDialogs.tsx';
export { findReverbBlock } from './reverb-block.ts';
export { SectionDialog } from './SectionDialog.tsx';
