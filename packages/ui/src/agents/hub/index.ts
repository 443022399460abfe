export { corvash, detectShells, useHub } from './store.ts';
export { stateMark } from './texts.ts';
export { offeredModels, shownChoice, tierChoices, tierLabels } from './tiers.ts';
