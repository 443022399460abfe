export { BotPanel } from './BotPanel.tsx';
export { openPanel } from './panel-state.ts';
