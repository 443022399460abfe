export { createBotRuns } from './runs.ts';
export type * from './types.ts';
