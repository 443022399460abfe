export { createLocalHub, type HubOptions } from './hub.ts';
export { cancelled, DEFAULT_IDLE_MIN, IDLE_CHOICES, isCancellation, LocalKeeper, TICK_MS } from './keeper.ts';
export { isProjector, shardsOf } from './names.ts';
export { type ModelsFolder, scanModels } from './scan.ts';
export { type DownloadPlan, downloadPlan, fitOf, formatOf, type PlanFile } from './variants.ts';
