export { corvash, detectShells, useHub } from './store.ts';
export { stateMark } from './texts.ts';
export { NO_TIER, offeredModels, shownChoice, tierChoices, tierLabels } from './tiers.ts';
