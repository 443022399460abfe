export { BotPanel } from './BotPanel.tsx';
export { EditedElsewhere } from './Detail.tsx';
export { fileSize } from './Files.tsx';
export { openPanel } from './panel-state.ts';
