export { isCut, isMute } from './history.ts';
export { createBotRuns } from './runs.ts';
export type * from './types.ts';
